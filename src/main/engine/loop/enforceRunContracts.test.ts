/*
 * Runs an agent that stages records but never calls `finalize_records`, and checks what the engine
 * publishes in its place. The agent puts two titles through the unseen filter and into staging,
 * `finishedRun` carries such a run to its end, and two small readers fetch the cards and the seen
 * streams from the database. Before each test a pack is stored as installed with the playbook
 * `scan`, so a run of that playbook falls back on the pack when its plan declares nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { feedItems, getDb, INSTALLED_PACKS_KEY, runSteps, seenItems, upsertSetting } from '#main/db/index.ts';
import { builtInTools, runStaging } from '#main/tools/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createExecutionEngine } from '../createExecutionEngine.ts';
import {
  createScriptedRuntime,
  provideScriptedAgents,
  storeQueuedRun,
  type AgentScript,
} from '../engine.fixture.ts';
import { readRun } from '../runs.ts';

useTestDatabase();

/** Gathers and scores, and never finalizes. */
const forgetful: AgentScript = async ({ task }) => {
  // The plan's steps below ask for at least 70, so 95 gets through and 10 does not.
  const scores = { good: 95, weak: 10 };
  const filter = builtInTools({}).find(({ name }) => name === 'filter_unseen');
  for (const [title, score] of Object.entries(scores)) {
    await filter?.execute({ stream: 'bids', keyField: 'title', items: [{ title }] }, toolContext(task));
    runStaging.stageRecord(task, 'opportunities', title, { title, score, verified: true });
  }
  return 'I found two opportunities and scored both of them.';
};

let stop: (() => unknown)[] = [];
beforeEach(() => {
  stop = [
    provideScriptedAgents(forgetful),
    provide(
      executionEngine,
      createExecutionEngine({ createRuntime: () => createScriptedRuntime(forgetful) }),
    ),
  ];
  // Listing `scan` here is what ties the playbook to the pack; the playbook `own` further down is
  // in no list.
  const createdEntityIds = {
    agentIds: [],
    playbookIds: ['scan'],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  const installed = { packId: 'federal-rfp', installedAt: '', landingPlaybookId: null, createdEntityIds };
  upsertSetting('default', INSTALLED_PACKS_KEY, JSON.stringify({ 'federal-rfp': installed }));
});
afterEach(async () => {
  await executionEngine.shutdown();
  for (const withdraw of stop) withdraw();
});

const emitAs = { packId: 'federal-rfp', recordType: 'rfp_opportunity' };
/**
 * `inputs` is spread last, so a test can spoil or replace a single field of an otherwise sound
 * step.
 */
const emitStep = (id: string, inputs: object = {}) => ({
  id,
  toolName: 'finalize_records',
  staticInputs: { collection: 'opportunities', minScore: 70, promoteToSeenStream: 'bids', emitAs, ...inputs },
});

async function finishedRun(snapshot: object, fields: Parameters<typeof storeQueuedRun>[0] = {}) {
  const playbookSnapshot = { name: 'Scan', ...snapshot };
  // `fields` comes last, so a case can put another playbook or mode in place of the defaults.
  const runId = storeQueuedRun({ playbookId: 'scan', playbookSnapshot, ...fields });
  executionEngine.startRun(runId);
  // Publishing comes before the run is finished, so once there is an end time the tables can be
  // read.
  await vi.waitFor(() => expect(readRun(runId)?.endTime).toBeTruthy());
  return readRun(runId);
}

/**
 * Cards without a key are dropped. The key of a published record is its title here.
 */
const cards = () =>
  getDb()
    .select()
    .from(feedItems)
    .all()
    .flatMap(({ dedupKey }) => dedupKey ?? []);
const seenStreams = () =>
  getDb()
    .select()
    .from(seenItems)
    .all()
    .map(({ stream }) => stream);

it('publishes by the plan what the agent forgot, whatever becomes of its other steps', async () => {
  // One step has a template token that nothing fills in, one a malformed path, and the last is
  // sound. It stands at the end to show that the failures before it do not stop it.
  const steps = [
    emitStep('token', { promoteToSeenStream: '{{stream}}' }),
    emitStep('broken', { scoreField: '[' }),
    emitStep('emit'),
  ];
  const run = await finishedRun({ planData: { steps } });
  // Each call of the filter brings one new title, and the run counts both.
  expect(run).toMatchObject({ status: 'completed', runMetrics: { unseenCount: 2 } });
  expect([cards(), seenStreams()]).toEqual([['good'], ['bids']]);
  // Matching an array also compares its length, so the log holds these three events, in the order
  // of the plan's steps.
  expect(getDb().select().from(runSteps).get()?.eventLog).toMatchObject([
    { type: 'contract_enforced', executed: false, error: 'unresolved template tokens in declared inputs' },
    { executed: false, error: expect.stringContaining('path') as string },
    { executed: true, finalized: 1, emitted: 1, promoted: 1, skipped: 0 },
  ]);
});

it('goes by the pack when the plan publishes nothing', async () => {
  await finishedRun({});
  // The stream now comes from the pack's own declaration and not from `bids`, which only the
  // plan's steps name.
  expect([cards(), seenStreams()]).toEqual([['good'], ['rfp:federal']]);
});

// The second column goes into the playbook's snapshot and the third into the run's row. The first
// two cases are refused before any contract is looked up; the last has neither a plan nor a pack
// to go by.
it.each([
  ['a rehearsal', {}, { mode: 'rehearsal' as const }],
  ['a playbook that forbids the tool', { forbiddenTools: ['finalize_records'] }, {}],
  ['a playbook of no pack', {}, { playbookId: 'own' }],
])('publishes nothing for %s', async (_, snapshot, fields) => {
  await finishedRun(snapshot, fields);
  expect([cards(), seenStreams()]).toEqual([[], []]);
});
