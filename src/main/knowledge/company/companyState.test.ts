/*
 * Follows company knowledge through its whole life against a test database: facts that are
 * entities of the graph, the coverage computed from them, and facts about the organization itself,
 * which are claims. The tests write through the public functions, then read back the entity, the
 * ledger of state events or the text that agents get. Nearly all of it happens in workspace `w`;
 * `other` serves to show that an id from one workspace is refused in another.
 */
import { describe, expect, it, onTestFinished } from 'vitest';
import { agents, chatSessions, getDb, timestamp } from '#main/db/index.ts';
import { retrievalsLast30dFromTimestamp } from '#shared/knowledge/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { type EntityType, updateEntity } from '../graph/entities.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { recordCorrection } from '../memory/ownerMemories.ts';
import { computeContextCoverage, listStateByCategory } from './coverage.ts';
import { listStateEvents, onStateChange } from './ledger.ts';
import {
  listOrganizationFactCandidates,
  listOrganizationFacts,
  normalizeFactKey,
  ORGANIZATION_FACTS_CAP,
  organizationFactsBudget,
  ownOrganizationEntityId,
  proposeOrganizationFact,
  renderOrganizationFactsBlock,
  retireOrganizationFact,
  saveOrganizationFact,
} from './organizationFacts.ts';
import {
  type CaptureInput,
  captureStateEntity,
  confirmStateEntity,
  deprecateStateEntity,
  editStateEntity,
  moveStateEntity,
} from './stateEntities.ts';
import { confirmProposedFact, rejectProposedFact } from './stateFacts.ts';
import { dismissSuggestion, listOrganicSuggestions, listStateCandidates } from './suggestions.ts';

useTestDatabase();

const DAY_MS = 86_400_000;
/**
 * What a model has read somewhere: the capture becomes a candidate, which waits for the owner's
 * confirmation.
 */
const OBSERVED = { authority: 'observed', asCandidate: true } as const;
const { getEntity } = knowledgeCore;

/**
 * Stands for the owner's own entry unless `more` says otherwise; it is spread last, so `OBSERVED`
 * replaces the authority.
 */
const capture = (name: string, more: Partial<CaptureInput> = {}) =>
  captureStateEntity({ workspaceId: 'w', type: 'product', name, authority: 'user_confirmed', ...more })
    .entityId;
/**
 * Puts a name into the graph directly, past the functions for facts. Such an entity is organic: it
 * can be suggested, but it is no fact and leaves no row in the ledger.
 */
const mention = (canonicalName: string, type: EntityType = 'product') =>
  knowledgeCore.upsertEntity({ workspaceId: 'w', type, canonicalName, confidence: 0.8, summary: 'A guess' });
/**
 * Oldest first, and without ids and times, so that whole rows can be compared. The values stay
 * JSON text, which is why strings appear in double quotes inside the expectations.
 */
const ledger = () =>
  listStateEvents('w')
    .toReversed()
    .map(({ eventType, field, oldValueJson, newValueJson }) => [
      eventType,
      field,
      oldValueJson,
      newValueJson,
    ]);

describe('facts that are entities', () => {
  it('go from candidate to confirmed to no longer true and back, each step on record and told', () => {
    const told: string[] = [];
    // Registered before the listener that records. Every change below must still be saved and
    // still reach the second listener, although this one throws each time.
    onTestFinished(
      onStateChange(() => {
        throw new Error('A listener that fails');
      }),
    );
    // Reads the entity during the call, so the list also proves that the new status is already
    // stored when listeners hear of it.
    onTestFinished(
      onStateChange(({ kind, entityId }) => void told.push(`${kind} ${getEntity(entityId)?.status}`)),
    );

    const id = capture(' Banners ', OBSERVED);
    expect(listStateCandidates('w')).toMatchObject([{ id, name: 'Banners' }]);
    confirmStateEntity('w', id);
    moveStateEntity('w', id, 'capability');
    deprecateStateEntity('w', id);
    // Seen again by a model, a deprecated fact stays deprecated. Only the owner's capture on the
    // next line makes it active, whatever the capitals.
    capture('banners', OBSERVED);
    capture('Banners');
    expect(told).toEqual([
      'captured candidate',
      'confirmed active',
      'edited active',
      'deprecated deprecated',
      'captured deprecated',
      'captured active',
    ]);
    // Confirming records the old and new authority, deprecating the old and new status, and moving
    // the old and new type.
    expect(ledger().slice(0, 5)).toEqual([
      ['created', null, null, '{"type":"product","name":"Banners","authority":"observed"}'],
      ['promoted', null, '"observed"', '"user_confirmed"'],
      ['fact_changed', 'type', '"product"', '"capability"'],
      ['deprecated', null, '"active"', '"deprecated"'],
      ['created', null, null, '{"type":"product","name":"banners","authority":"user_confirmed"}'],
    ]);
  });

  it('keep their authority, its time and their note when a model reads them again', () => {
    const id = capture('Banners', { note: 'Vinyl only' });
    // A date far in the past, so that a capture which renewed the time would show. Neither the
    // model's reading nor the owner's plain repetition may do so, and the model's note must not
    // replace the one stored as `summary`.
    const authorityAt = '2020-01-01T00:00:00.000Z';
    updateEntity(id, { authorityAt });
    capture('Banners', { ...OBSERVED, note: 'Free for everyone' });
    capture('Banners');
    expect(getEntity(id)).toMatchObject({ authority: 'user_confirmed', authorityAt, summary: 'Vinyl only' });
  });

  it('stand in the category that the owner chose, whatever the graph took the name for', () => {
    mention('Wraps', 'topic');
    const id = mention('Wraps', 'topic');
    // The capture takes over the entity that the graph already holds, under the same id, instead
    // of adding a second one of that name.
    capture('Wraps');
    expect(listStateByCategory('w', 'products_services').state).toMatchObject([{ id, tier: 'affirmed' }]);
  });

  it('take in an organic namesake when they are renamed, and keep the old name', () => {
    const [id, namesake] = [capture('Banners'), mention('Vinyl Banners')];
    // Trimmed, the name is the old one and the blank note counts as none, so nothing changes and
    // the ledger gets no row. The next edit meets the namesake despite its capitals. That one is
    // superseded, but its summary "A guess" does not become the note, which stays null.
    editStateEntity('w', id, { name: ' Banners ', note: ' ' });
    editStateEntity('w', id, { name: 'vinyl banners' });
    editStateEntity('w', id, { note: 'Up to 5 m' });
    expect(getEntity(id)).toMatchObject({ canonicalName: 'vinyl banners', aliases: '["Banners"]' });
    expect(getEntity(namesake)?.status).toBe('superseded');
    // The old name lives on as an alias, so a later mention of it leads to the renamed fact and
    // creates no new entity.
    expect(mention('Banners')).toBe(id);
    expect(ledger().slice(1)).toEqual([
      ['fact_changed', 'name', '{"name":"Banners","note":null}', '{"name":"vinyl banners","note":null}'],
      [
        'fact_changed',
        'note',
        '{"name":"vinyl banners","note":null}',
        '{"name":"vinyl banners","note":"Up to 5 m"}',
      ],
    ]);
  });

  // Each act gets the id of the fact "Banners" and of the organic "Mugs". The two name clashes
  // need "Flags" as an active fact and "Neon" as a deprecated one, which keeps its name taken. The
  // edit to "flags" also carries a note, which must not be saved when the name is refused.
  it.each<[string, (fact: string, organic: string) => unknown]>([
    ['entity name is required', () => capture(' ')],
    ['unknown entity', (fact) => confirmStateEntity('other', fact)],
    ['unknown entity', (fact) => deprecateStateEntity('other', fact)],
    ['not a company fact', (_, organic) => editStateEntity('w', organic, { note: 'x' })],
    ['A fact needs a name.', (fact) => editStateEntity('w', fact, { name: ' ' })],
    ['“Flags” is already a fact.', (fact) => editStateEntity('w', fact, { name: 'flags', note: 'x' })],
    [
      '“Neon” is already a fact marked no longer true.',
      (fact) => editStateEntity('w', fact, { name: 'NEON' }),
    ],
    ['unsupported type tool', (fact) => moveStateEntity('w', fact, 'tool')],
    ['a company fact is not a suggestion', (fact) => dismissSuggestion('w', fact)],
    ['unknown context category: pets', () => listStateByCategory('w', 'pets')],
  ])('refuse with %j and write nothing', (message, act) => {
    const fact = capture('Banners');
    capture('Flags');
    deprecateStateEntity('w', capture('Neon'));
    // The snapshot holds the fact's row and the ledger. "Mugs" is mentioned only afterwards, which
    // changes neither, so any difference would come from the refused act.
    const before = [getEntity(fact), ledger()];
    expect(() => act(fact, mention('Mugs'))).toThrow(message);
    expect([getEntity(fact), ledger()]).toEqual(before);
  });

  it('are suggested by how often they were mentioned, but no dismissed one and no agent', () => {
    getDb()
      .insert(agents)
      .values({ id: 'a', workspaceId: 'w', name: 'ANN', role: '', createdAt: timestamp() })
      .run();
    // Cy comes first with two mentions against Bo's one. Ann drops out because an agent is called
    // "ANN", capitals aside, and Di because a captured person is a fact already.
    for (const name of ['Bo', 'Ann', 'Cy', 'Cy']) mention(name, 'person');
    capture('Di', { type: 'person' });
    const dismissed = mention('Ed', 'person');
    dismissSuggestion('w', dismissed);
    // Dismissing a second time is accepted and leaves no second row in the ledger.
    dismissSuggestion('w', dismissed);
    expect(listOrganicSuggestions('w', ['person']).map(({ name }) => name)).toEqual(['Cy', 'Bo']);
    expect(listOrganicSuggestions('w', [])).toEqual([]);
    expect(ledger().slice(1)).toEqual([['suggestion_dismissed', null, null, '"Ed"']]);
  });
});

describe('coverage', () => {
  // Computes the coverage anew at each call, so it sees what the test has written since the last
  // one.
  const item = (key: string) => computeContextCoverage('w').items.find((category) => category.key === key);

  it('counts neither candidates, nor what is no longer true, nor the own organization', () => {
    capture('Awnings', OBSERVED);
    deprecateStateEntity('w', capture('Neon'));
    // Saving the first fact of this kind also creates the entity of the own organization. Were it
    // not left out, it would count as a customer.
    saveOrganizationFact('w', 'City', 'Oakland');
    expect(computeContextCoverage('w')).toMatchObject({
      knownCount: 0,
      total: 7,
      criticalGaps: ['Products & Services', 'Capabilities', 'Certifications'],
    });
    expect(listStateByCategory('w', 'products_services').state).toMatchObject([{ status: 'candidate' }]);
    // The candidate "Awnings" alone was no suggestion. With an organic product in the graph the
    // note names one, and still does not count the candidate.
    mention('Mugs');
    expect(item('products_services')?.note).toBe(
      'Nothing confirmed yet — 1 suggestion from your knowledge to review.',
    );
  });

  it("wants the owner's word for a critical category, and a document for the others", () => {
    // The same authority in two categories: a document is enough for customers, but products are
    // critical and stay weak until the owner confirms one.
    capture('Banners', { authority: 'official_document' });
    capture('City of Oakland', { type: 'organization', authority: 'official_document' });
    expect(item('customers')?.status).toBe('known');
    expect(item('products_services')).toMatchObject({
      status: 'weak',
      note: '1 fact, but none confirmed by you (confirm one to satisfy this) — best: stated in a document.',
    });
    // Affirming makes an organic entity a fact without a capture. It joins "Banners", which gives
    // two facts, while "Mugs" remains the one suggestion.
    knowledgeCore.affirmEntity(mention('Flags'));
    mention('Mugs');
    expect(item('products_services')).toMatchObject({
      status: 'known',
      entityCount: 2,
      suggestedCount: 1,
      bestTier: 'affirmed',
      note: '2 confirmed facts, best confirmed by you.',
    });
  });

  it('wants a certification confirmed again after a year', () => {
    const id = capture('UL listing', { type: 'certification' });
    // 400 days exceed the 365 that a certification may age. Confirming it once more renews the
    // time, although the owner had confirmed it before.
    updateEntity(id, { authorityAt: timestamp(Date.now() - 400 * DAY_MS) });
    expect(item('certifications')?.note).toBe('1 fact, but the best is older than 365 days — re-verify.');
    confirmStateEntity('w', id);
    expect(item('certifications')?.status).toBe('known');
  });

  // The clock stands at 30 days and 1 ms. A retrieval at 1 ms is exactly 30 days old and still
  // counts; one at 0 is a millisecond too old. Text that is no date, and null, count as no
  // retrieval.
  it.each([
    [timestamp(1), 1],
    [timestamp(0), 0],
    ['lately', 0],
    [null, 0],
  ])('a retrieval at %s counts %i', (at, count) =>
    expect(retrievalsLast30dFromTimestamp(at, 30 * DAY_MS + 1)).toBe(count),
  );
});

describe('facts of the organization', () => {
  const values = () => listOrganizationFacts('w').map(({ value }) => value);

  it('are none until one is saved, and reading creates nothing', () => {
    // A blank answer is refused before anything is stored: even after the reads below, the own
    // organization has no entity.
    expect(() => saveOrganizationFact('w', 'City', ' ')).toThrow('an answer is required');
    expect([values(), listOrganizationFactCandidates('w')]).toEqual([[], []]);
    expect([renderOrganizationFactsBlock('w'), retireOrganizationFact('w', 'City')]).toEqual([null, false]);
    expect(ownOrganizationEntityId('w')).toBeNull();
  });

  it('reach agents only once confirmed, and what was turned down is not proposed again', () => {
    saveOrganizationFact('w', 'payment_terms', 'Net 30', 'Terms of payment');
    // Label and value are compared in normalized form: "Payment terms" has the key
    // `payment_terms`, and " net  30" equals "Net 30". What is already known is not proposed,
    // hence false.
    expect(proposeOrganizationFact('w', 'Payment terms', ' net  30')).toBe(false);
    proposeOrganizationFact('w', 'Payment terms', 'Net 60', 'due in 60 days');
    proposeOrganizationFact('w', 'Payment Terms', 'Net 90');
    // Candidates come newest first, so "Net 90" precedes "Net 60". Both are shown under the label
    // of the saved fact, not under the one they were proposed with.
    const [net90, net60] = listOrganizationFactCandidates('w').map(({ claimId }) => claimId) as [
      string,
      string,
    ];
    expect(listOrganizationFactCandidates('w')).toMatchObject([
      { quote: null },
      { label: 'Terms of payment', value: 'Net 60', quote: 'due in 60 days', conflictsWith: 'Net 30' },
    ]);
    expect(values()).toEqual(['Net 30']);

    expect(() => confirmProposedFact('other', net60)).toThrow('not a pending fact');
    // Confirming replaces the current value, "Net 30", and leaves the other candidate pending
    // until it is rejected. A candidate once settled can't be confirmed any more.
    confirmProposedFact('w', net60);
    rejectProposedFact('w', net90);
    expect(() => confirmProposedFact('w', net90)).toThrow('not a pending fact');
    expect([values(), listOrganizationFactCandidates('w')]).toEqual([['Net 60'], []]);

    expect(retireOrganizationFact('w', 'Payment terms')).toBe(true);
    expect(values()).toEqual([]);
    // "Net 30" was merely replaced, so it may return. "Net 60" was retired and "Net 90" rejected
    // by the owner, and neither is proposed again.
    const again = ['Net 30', 'Net 60', 'Net 90'].map((value) =>
      proposeOrganizationFact('w', 'payment terms', value),
    );
    expect(again).toEqual([true, false, false]);
    // Keeps only the old and new value of each change. SQL null means that there was no value
    // before, the text `null` that none is left; a rejected candidate is wrapped, so it can't pass
    // for a former value.
    expect(ledger().flatMap(([type, , ...change]) => (type === 'fact_changed' ? [change] : []))).toEqual([
      [null, '"Net 30"'],
      ['"Net 30"', '"Net 60"'],
      ['{"candidate":"Net 90"}', 'null'],
      ['"Net 60"', 'null'],
    ]);
  });

  it('fill the block from the newest up to the first that does not fit', () => {
    saveOrganizationFact('w', 'City', 'Oakland');
    for (let n = 0; n < 6; n++) saveOrganizationFact('w', `Story ${n}`, 'x'.repeat(1500));
    // Plain objects inherit a property called `constructor`, so a careless lookup by key would
    // find a function. The line break must vanish too, or the value would start a heading of its
    // own in the block.
    saveOrganizationFact('w', 'constructor', 'Bay\n# Builders');
    const told = organizationFactsBudget('w').map(({ inBriefing }) => Number(inBriefing));
    // Newest first: "constructor" and Stories 5 to 1 fit, each story cut to 1000 characters. Story
    // 0 does not, and filling stops there, so the short "City" is left out as well.
    expect(told).toEqual([1, 1, 1, 1, 1, 1, 0, 0]);
    const block = renderOrganizationFactsBlock('w') ?? '';
    expect(block.length).toBeLessThanOrEqual(ORGANIZATION_FACTS_CAP);
    expect(block.split('\n').slice(1, 3)).toEqual([
      '- Constructor: Bay # Builders',
      `- Story 5: ${'x'.repeat(1000)}`,
    ]);
  });

  // Case, outer and repeated spaces and the question mark go, while umlauts and signs such as +
  // and € stay. A key run through again must not change, since callers pass labels and keys alike.
  it.each([
    [' Payment  Terms? ', 'payment_terms'],
    ['Größe', 'größe'],
    ['C++ level', 'c++_level'],
    ['€ / %', '€_/_%'],
  ])('the key of %j is %j, and stays that', (label, key) =>
    expect([normalizeFactKey(label), normalizeFactKey(key)]).toEqual([key, key]),
  );
});

it('tells agents a fact as the owner last corrected it in a chat', () => {
  const [createdAt, updatedAt] = [timestamp(), timestamp()];
  getDb().insert(chatSessions).values({ id: 'chat', workspaceId: 'w', createdAt, updatedAt }).run();
  const { claimId } = saveOrganizationFact('w', 'Payment terms', 'Net 30');
  const reply = {
    sessionId: 'chat',
    assistantMessageId: 'reply',
    contradictedMemoryIds: [`claim:${claimId}`],
  };
  // Both corrections name the claim of "Net 30". By the second round "Net 45" has replaced it, so
  // the correction has to find the current value of the fact, as the old value in the ledger
  // shows.
  for (const content of ['Net 45', 'Net 60']) {
    recordCorrection({ ...reply, content });
    expect(renderOrganizationFactsBlock('w')?.match(/^- .*/gm)).toEqual([`- Payment terms: ${content}`]);
  }
  expect(ledger().at(-1)).toEqual(['fact_changed', 'payment_terms', '"Net 45"', '"Net 60"']);

  const city = saveOrganizationFact('w', 'Based in', 'Oakland').claimId;
  // The reply now contradicts two facts, but the new sentence speaks of the city alone. Only that
  // one changes, and the payment terms stay at "Net 60".
  reply.contradictedMemoryIds.push(`claim:${city}`);
  recordCorrection({ ...reply, content: 'We are based in Berkeley' });
  expect(listOrganizationFacts('w').map(({ value }) => value)).toEqual([
    'We are based in Berkeley',
    'Net 60',
  ]);
  // The general way to replace a claim refuses company facts.
  expect(() => knowledgeCore.supersedeClaim(city, 'Reno')).toThrow('is a company fact');
});
