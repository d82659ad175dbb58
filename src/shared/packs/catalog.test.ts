/*
 * Holds the catalog of packs to rules that its types cannot express: references by index, id or
 * name must resolve, schedules must start off, and plans must agree with their instructions. Many
 * of the checks run over `SOLUTION_PACKS`, so a new pack comes under them with no edit here.
 * Others pin exact names, keys and results, and have to change together with the packs. The last
 * cases feed sample traces and missions through the criteria and the keyword search.
 */
import { describe, expect, it } from 'vitest';
import {
  criterionExpression,
  normalizeCriterion,
  type SuccessCriterion,
} from '../schemas/successCriterion.ts';
import {
  cardPack,
  getSolutionPack,
  matchSolutionPacksByMission,
  packCard,
  requiredConnectionIdsForMission,
  SOLUTION_PACKS,
} from './catalog.ts';
import { FEDERAL_RFP_PACK, SLED_RFP_PACK } from './definitions/rfpPacks.ts';
import { getPackRecordType } from './records/recordTypes.ts';
import { INBOX_TRIAGE_SUCCESS_CRITERIA } from './seeds/inboxSeeds.ts';
import { FEDERAL_RFP_SEMANTIC_PLAN, SLED_DISCOVERY_SUCCESS_CRITERIA } from './seeds/rfpSeeds.ts';
import { toScheduledPlan } from './seeds/seedBuilders.ts';
import { SolutionPackSchema } from './solutionPack.ts';

const playbooks = SOLUTION_PACKS.flatMap((pack) => pack.playbooks);

describe.each(SOLUTION_PACKS)('$id', (pack) => {
  it('is whole, and refers only to what exists', () => {
    // Comparing with the input also shows that the parse dropped, filled in or altered nothing;
    // without it the test would only show that the pack is accepted.
    expect(SolutionPackSchema.parse(pack)).toEqual(pack);
    expect(pack.playbooks.filter(({ isLanding }) => isLanding)).toHaveLength(1);
    // The owner tells them apart by it.
    const descriptions = pack.playbooks.map(({ description }) => description);
    expect(descriptions).toEqual([...new Set(descriptions)]);
    // Bundling has to be mutual: 'federal-rfp' names 'sled-rfp', which must name it back. An id
    // that no pack has fails here too.
    for (const id of pack.bundleWith ?? []) expect(getSolutionPack(id)?.bundleWith).toContain(pack.id);
    for (const index of pack.playbookSources.flatMap(({ playbookIndices }) => playbookIndices)) {
      // Shows only that the index exists. After playbooks are reordered, an index can pass and yet
      // point at a different one.
      expect(pack.playbooks[index]).toBeDefined();
    }
    for (const { inputs = [] } of pack.playbooks) {
      // A set-up value is passed on by input name, so every playbook of the pack needs an input of
      // that name. One with no inputs at all fails as soon as the pack has a set-up input.
      for (const { inputName } of pack.setupInputs ?? [])
        expect(inputs.map(({ name }) => name)).toContain(inputName);
    }
  });

  it('publishes to the same place whether it runs on its plan or on its instructions', () => {
    for (const { semanticPlan, requirements, instructions } of pack.playbooks) {
      const emit = semanticPlan?.operations.find(({ type }) => type === 'emit_records');
      // Playbooks whose plan emits no records, or that have no plan, have nothing to compare.
      if (!emit) continue;
      const { type = '', dedupStream, identityHint } = requirements?.entity ?? {};
      expect(emit.toolArgs).toMatchObject({ packId: pack.id, recordType: type });
      expect(getPackRecordType(type)?.contributingPackIds).toContain(pack.id);
      expect(instructions).toContain(`"${pack.id}"`);
      // The stream and the key must stand on one line of the instructions, in this order, because
      // `.` does not match a line break.
      expect(instructions).toMatch(new RegExp(`stream "${dedupStream}",.* keyField "${identityHint}"`));
    }
  });
});

it('gives no two templates one name, by which they are found in a workspace', () => {
  // Names are compared within a kind but across all packs, so an agent may share its name with a
  // playbook, though not with another pack's agent.
  for (const kind of ['agents', 'playbooks', 'guidelines', 'skills'] as const) {
    const names = SOLUTION_PACKS.flatMap((pack) => pack[kind].map(({ name }) => name));
    expect(names).toEqual([...new Set(names)]);
  }
});

it('keeps the keys under which earlier runs have stored what they saw', () => {
  const keys = playbooks.flatMap(({ requirements }) =>
    requirements?.entity ? `${requirements.entity.collectionName} ${requirements.entity.dedupStream}` : [],
  );
  // Follows the order of the catalog. Playbooks that share a stream give one entry, as the two
  // federal ones do, and so the daily run skips what a run by hand has already seen.
  expect([...new Set(keys)]).toEqual([
    'opportunities rfp:federal',
    'opportunities rfp:sled',
    'emails email:triage',
  ]);
});

it.each([FEDERAL_RFP_PACK, SLED_RFP_PACK])(
  'keeps the rules of $id out of reach of the profile',
  ({ guidelines }) => {
    // The default lets a pack without guidelines fail on the name below, not on destructuring
    // undefined.
    const [{ name, rule } = { name: '', rule: '' }] = guidelines;
    expect(name).toMatch(/scoring/i);
    // Takes the first line of each section between the rulers, so a section that is added, renamed
    // or moved fails.
    expect(rule.split('\n\n---\n\n').map((section) => section.split('\n', 1)[0])).toEqual([
      '## Your products / services',
      '## Bid preferences',
      '## Scoring rules',
    ]);
  },
);

describe('a scheduled playbook', () => {
  it.each(playbooks.filter(({ trigger }) => trigger))('$name starts off, and needs nobody', (playbook) => {
    expect(playbook.trigger?.enabled).toBe(false);
    // A scheduled playbook must have a list of inputs, even an empty one: undefined does not equal
    // [].
    expect(playbook.inputs?.filter(({ required }) => required)).toEqual([]);
    const goals = playbook.semanticPlan?.operations.map(({ goal }) => goal).join('\n');
    // The plan may not tell the agent to ask the owner or to read the products from the form.
    // "ask" counts only as a whole word, so "task" passes, as do the two phrases in the lookahead.
    expect(goals).not.toMatch(/\bask\b(?! can hide| or consequence)|run input "products"/);
  });

  it('is rewritten only where the manual plan speaks of the form, which stays as it was', () => {
    // A copy goes in, so that a change made to the argument would show against the untouched
    // constant.
    const manual = structuredClone(FEDERAL_RFP_SEMANTIC_PLAN);
    const { plan, rewrittenOpIds } = toScheduledPlan(manual, { title: 'Daily' });
    expect(rewrittenOpIds).toEqual(['op_search', 'op_score']);
    expect(manual).toEqual(FEDERAL_RFP_SEMANTIC_PLAN);
    // A second pass finds nothing left to rewrite and changes only the title.
    expect(toScheduledPlan(plan, { title: 'Again' })).toEqual({
      plan: { ...plan, title: 'Again' },
      rewrittenOpIds: [],
    });
  });
});

// Each set of criteria has a failing row as well as a passing one: with no blocking criteria,
// `every` would be true for any trace.
it.each<[string, readonly SuccessCriterion[], string, boolean]>([
  ['a quiet tick', INBOX_TRIAGE_SUCCESS_CRITERIA, 'tool:filter_unseen\n{"unseen":[],"seenCount":3}', true],
  ['mail that needs nobody', INBOX_TRIAGE_SUCCESS_CRITERIA, 'tool:mcp_g_gmail_read\ntool:mark_seen', true],
  ['mail left unread', INBOX_TRIAGE_SUCCESS_CRITERIA, '{"unseen":[{}]}\ntool:mark_seen', false],
  ['mail not marked', INBOX_TRIAGE_SUCCESS_CRITERIA, '{"unseen":[{}]}\ntool:mcp_g_gmail_read', false],
  ['both searches', SLED_DISCOVERY_SUCCESS_CRITERIA, 'tool:mcp_r_search_rfps\ntool:web_search', true],
  ['no search of the web', SLED_DISCOVERY_SUCCESS_CRITERIA, 'tool:mcp_r_search_rfps', false],
])('judges %s', (_, criteria, trace, passes) => {
  const blocking = criteria.map(normalizeCriterion).filter((criterion) => criterion.blocking);
  // `(?!)` matches nothing, so a pattern that yields no expression counts as not met.
  const isMet = (pattern: string) => new RegExp(criterionExpression(pattern)?.source ?? '(?!)').test(trace);
  expect(blocking.every(({ pattern }) => isMet(pattern))).toBe(passes);
});

it('shows the two RFP packs on one card', () => {
  // The state and local pack is listed with the federal one, so it gets that pack's card; taken by
  // itself, it shows its own name.
  expect(packCard(cardPack(SLED_RFP_PACK)).name).toBe('Government RFP Scout');
  expect(packCard(SLED_RFP_PACK).name).toBe(SLED_RFP_PACK.name);
  expect(cardPack({ ...SLED_RFP_PACK, listedWith: 'gone' }).id).toBe('sled-rfp');
});

// Results follow the catalog, not the mission: "EMAILS" comes first in the text, yet the RFP packs
// lead. Both of those need the same connection, which is listed once.
it.each([
  [undefined, [], []],
  ['  ', [], []],
  ['Keep my shelves in stock', [], []],
  [
    'Sort my EMAILS and find RFPs',
    ['federal-rfp', 'sled-rfp', 'email-triage'],
    ['tavrin-rfp-apis', 'google-workspace'],
  ],
])('finds the packs and connections for the mission %j', (mission, packIds, connectionIds) => {
  expect(matchSolutionPacksByMission(mission).map(({ id }) => id)).toEqual(packIds);
  expect(requiredConnectionIdsForMission(mission)).toEqual(connectionIds);
});
