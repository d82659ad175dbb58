/*
 * Tests the way from an owner's words to a room: the model's draft and its repair, the fallback
 * without a model, the services offered, the plan and the configuration of a new agent. Model
 * answers are queued with models.reply and the code under test consumes them, so no real model is
 * called. Usage rows in the test database show which model calls were recorded.
 */
import { expect, it } from 'vitest';
import { getDb, knowledgeDocs, llmUsage } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { programRoomOperationalPlanSchema, programRoomProposalSchema } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { buildAgentConfiguration } from './buildAgentConfiguration.ts';
import { buildOperationalPlan, withSingleExistingLead } from './buildOperationalPlan.ts';
import { draftProposalWithModel } from './draftProposal.ts';
import { fallbackProposalFields } from './fallbackProposal.ts';
import { deriveCapabilityNotes, proposalCapabilityOptions } from './intentServices.ts';
import { addAccount } from '../setup.fixture.ts';
import { proposalOf, proposedJob } from './proposal.fixture.ts';
import { clipText } from './salvageProposal.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

const MODEL = 'claude-haiku-4-5';
/**
 * Carries both access and required, so the same helper can stand for a capability or a source.
 */
const need = (key: string, label: string, integrationId: string | null = null, rationale = '') => ({
  key,
  label,
  integrationId,
  rationale,
  access: 'read' as const,
  required: true,
});
const usageTypes = () =>
  getDb()
    .select()
    .from(llmUsage)
    .all()
    .map(({ usageType }) => usageType);

it('makes a plan whose needs the room can check, with hand-offs as room work', () => {
  // "Web lookup" names an integration that does not exist and falls back to its wording, "Search"
  // fits the same built-in capability and gets a number, and "Fax" fits none. The agent is written
  // in lower case to show that names match regardless of case.
  const finding = proposedJob({
    accountableAgent: 'sam',
    requiredCapabilities: [need('a', 'Web lookup', 'invented'), need('b', 'Search'), need('fax', 'Fax')],
    sourceRequirements: [need('mail', 'Mail', 'google-workspace'), need('x', 'Documents')],
  });
  // Both sources are really results of the other job: "Leads" because its rationale quotes the
  // title, "Collected grant list" because it shares two stems with the title and purpose. "Nobody"
  // is not on the team, so the job is expected to go to the lead.
  const scoring = proposedJob({
    title: 'Room health',
    purpose: 'Rate them',
    accountableAgent: 'Nobody',
    sourceRequirements: [need('in', 'Leads', null, 'From Find grants'), need('list', 'Collected grant list')],
  });
  const roster = ['Sam', 'Mara'].map((name) => ({ id: `id-${name}`, name, role: '', description: '' }));
  const { plan, suggestedExistingAgentIds } = buildOperationalPlan(
    proposalOf({ existingAgents: ['mara', 'Sam', 'Ghost'], responsibilities: [finding, scoring] }),
    roster,
  );

  // Ghost is not on the roster and drops out. Sam comes first although the proposal names mara
  // before him.
  expect(suggestedExistingAgentIds).toEqual(['id-Sam', 'id-Mara']);
  expect(plan.team.map(({ key, isLead }) => [key, isLead])).toEqual([
    ['existing-id-sam', true],
    ['existing-id-mara', false],
  ]);
  // toMatchObject compares only the fields given here but insists on the length of each array, so
  // an extra requirement would fail the test. The third source of the first job is the optional
  // web source that its search capability brings along.
  expect(plan.responsibilities).toMatchObject([
    {
      requiredCapabilities: [
        { key: 'open-web-search', kind: 'builtin', integrationId: null },
        { key: 'open-web-search-2' },
        { key: 'unsupported-fax', kind: 'unsupported' },
      ],
      sourceRequirements: [
        { key: 'source-google-workspace', kind: 'integration' },
        { kind: 'unsupported' },
        { kind: 'public_web', required: false },
      ],
    },
    {
      key: 'room-health-2',
      accountableAgentKey: 'existing-id-sam',
      sourceRequirements: [],
      requiredCapabilities: [
        { key: 'room-work-items', rationale: 'Reads what "Find grants" saves in this room.' },
      ],
    },
    { kind: 'stewardship', accountableAgentKey: 'existing-id-sam' },
  ]);

  // The key is made from the agent's id in slug form, and a role of blanks is replaced by a
  // default.
  const alone = withSingleExistingLead(plan, { id: 'A_1', name: 'Ada', role: ' ' });
  expect(alone.team).toMatchObject([{ key: 'existing-a-1', role: 'leads this room', isLead: true }]);

  const [lead] = plan.team;
  const [job] = plan.responsibilities;
  // Repeats the lead and then the job, the latter with an accountable key that no team member has.
  // The schema has to report every fault with its own path, not stop at the first.
  const broken = {
    ...plan,
    team: [lead, lead],
    responsibilities: [job, { ...job, accountableAgentKey: 'x' }],
  };
  expect(
    programRoomOperationalPlanSchema.safeParse(broken).error?.issues.map(({ path }) => path.join('.')),
  ).toEqual(['team', 'team', 'responsibilities.1.accountableAgentKey', 'responsibilities.1.key']);
});

// Covers no words at all, punctuation only, a script without spaces between words, a single word
// of 4000 letters and one word repeated 500 times. The title shows only the first twenty
// characters of each.
it.each(['', '?!', '请关注新的补助金项目', 'Sort my receipts', 'x'.repeat(4000), 'grants '.repeat(500)])(
  'has a valid room for any words without a model: %.20s',
  (intent) => {
    // The parse is itself a check, since it throws when the fallback fields break a limit of the
    // schema. With an empty roster the one team member has to come from the proposal.
    const proposal = programRoomProposalSchema.parse(fallbackProposalFields(intent));
    expect(buildOperationalPlan(proposal, []).plan.team).toHaveLength(1);
  },
);

// The three cases are a cut at the end of a sentence, a cut between words where the first sentence
// ends very early, and a hard cut where there is no break to use.
it.each([
  ['One two three. Four five six', 20, 'One two three.'],
  ['One. Two three four five six', 20, 'One. Two three four'],
  ['x'.repeat(30), 5, 'xxxxx'],
])('clips %j to %i', (text, max, clipped) => expect(clipText(text, max)).toBe(clipped));

// "Receipts" forces the mailbox to the top with at least 100 points though no account exists. For
// the same reason it is a gap, and web search is not offered in its place.
it('points at the mailbox for receipts', () => {
  expect(proposalCapabilityOptions('Sort my receipts')[0]?.id).toBe('google-workspace');
  expect(deriveCapabilityNotes('w', 'Sort my receipts')).toMatchObject({
    workFrom: [],
    gaps: [{ integrationId: 'google-workspace' }],
  });
});

it('offers what is connected whatever the owner writes', () => {
  addAccount('mail', 'google-workspace');
  // The revoked account is not usable and the sentence has no bookkeeping word, so quickbooks
  // scores nothing and is missing from the options. The mailbox gets in by its connection alone.
  addAccount('books', 'quickbooks', { revoked: 1 });
  const options = proposalCapabilityOptions('Look after my supplier prices');
  expect(options[0]).toMatchObject({ id: 'google-workspace', isConnected: true });
  expect(options.some(({ id }) => id === 'quickbooks')).toBe(false);
});

it('repairs a draft that is too long instead of dropping it', async () => {
  // Each part breaks a limit in its own way. The handle is put in lower case and cut at a hyphen,
  // the second guardrail of 2250 characters is dropped as a whole line, four crew members become
  // three and nine jobs become eight.
  const draft = proposalOf({
    roomHandle: '#Grant-Watch-For-Seattle-And-Beyond',
    guardrailsText: `Ask first.\n${'Do not pay unless asked. '.repeat(90)}`,
    crew: ['Al', 'Bo', 'Cy', 'Di'].map((name) => ({
      name,
      role: 'reads '.repeat(30),
      goal: 'g',
      rationale: '',
    })),
    responsibilities: Array.from({ length: 9 }, () => proposedJob()),
  });
  // A code fence around the JSON is accepted, while the next test shows that introductory words
  // are not.
  models.reply(`\`\`\`json\n${JSON.stringify(draft)}\n\`\`\``);
  const proposal = await draftProposalWithModel('w', MODEL, 'Grants', []);
  expect(proposal).toMatchObject({ roomHandle: '#grant-watch-for-seattle', guardrailsText: 'Ask first.' });
  expect([proposal?.crew.length, proposal?.responsibilities.length]).toEqual([3, 8]);
  // A single usage row shows that the repair needs no second model call.
  expect(usageTypes()).toEqual(['program_proposal']);
});

// One answer has text before the JSON, the other a handle with a blank in it. Both give null,
// which prepareOperationalProposal answers with the fallback.
it.each([`Here: ${JSON.stringify(proposalOf())}`, JSON.stringify(proposalOf({ roomHandle: '#Has Blanks' }))])(
  'refuses an answer from which no room could be created: %.20s',
  async (answer) => {
    models.reply(answer);
    expect(await draftProposalWithModel('w', MODEL, 'Grants', [])).toBeNull();
  },
);

it('ends the model’s work at the time-out', async () => {
  // The answer stalls in the middle for 600,000 milliseconds, far longer than the test may take,
  // so only the abort can end it.
  models.reply('{"name":', { pause: 600_000 }, '"late"}');
  const timeout = new AbortController();
  const drafting = draftProposalWithModel('w', MODEL, 'Grants', [], timeout.signal);
  // Waits until the request has reached the model, so that the abort interrupts running work and
  // not a call that has yet to start.
  await expect.poll(() => models.requests.length).toBe(1);
  timeout.abort();
  // An abort gives null like any other failed draft and does not reject.
  expect(await drafting).toBeNull();
});

it('gives a new agent only what was offered to the model', async () => {
  const times = { createdAt: '2026-01-01T00:00:00.000Z', updatedAt: '2026-01-01T00:00:00.000Z' };
  // The second document belongs to another workspace. Its id is in the model's answer below and
  // must not end up in the agent's configuration.
  getDb()
    .insert(knowledgeDocs)
    .values([
      { id: 'ours', workspaceId: 'w', title: 'Tone', ...times },
      { id: 'theirs', workspaceId: 'other', title: 'Salaries', ...times },
    ])
    .run();
  // The answers are used in the order they are queued: the profile first, then the capabilities.
  // That makes two model calls, as the usage rows confirm at the end.
  models.reply(
    JSON.stringify({ name: 'A', role: 'B', description: 'C', writingStyle: 'D', riskTolerance: 'low' }),
  );
  // Mixes one valid tool, one valid guideline and valid settings with values that were not on
  // offer. The valid ones survive, unknown ids are dropped, the invented model becomes null and
  // the permissions come out as read_artifacts alone.
  models.reply(
    JSON.stringify({
      tools: ['web_search', 'mcp_1_gmail_send', 'custom_x'],
      permissions: ['admin'],
      preferredModel: 'invented',
      linkedGuidelines: ['ours', 'theirs'],
      linkedContextFiles: ['theirs'],
      linkedMemoryItems: ['m'],
      planApproval: 'auto',
      outputLength: 'concise',
      citationPolicy: 'never',
    }),
  );
  const request = { workspaceId: 'w', intent: 'Find grants', allowFallback: false };
  expect((await buildAgentConfiguration(request)).capabilities).toMatchObject({
    tools: ['web_search'],
    permissions: ['read_artifacts'],
    preferredModel: null,
    linkedGuidelines: ['ours'],
    linkedContextFiles: [],
    linkedMemoryItems: [],
  });
  expect(usageTypes()).toEqual(['agent_generate', 'agent_generate']);

  // With allowFallback off a missing key reaches the caller as an error. The design step in
  // newCrew.ts passes true instead and also catches what is still thrown.
  credentials.keys = {};
  await expect(buildAgentConfiguration(request)).rejects.toThrow('No LLM API key configured');
});
