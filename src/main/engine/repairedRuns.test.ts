/*
 * Runs the real engine against scripted model replies and checks how it repairs tools that fail.
 * Replies are used up in the order they were queued, so a test queues its tool calls first, and
 * `run` adds the closing reply before it starts the run and waits for its end. The tests then
 * compare the stored chain of repair events, the last request that the model got, and what the
 * workspace has learned from earlier runs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getDb, runSteps } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import {
  listRepairEventsForRun,
  loadRepairLearnings,
  projectExplainProgress,
} from '#main/oversight/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { fetchWeb } from '#main/tools/web/fetchWeb.ts';
import { patience } from '#tests/support/patience.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { storeQueuedRun } from './engine.fixture.ts';
import { startRealEngine } from './realEngine.fixture.ts';
import { runStatus } from './stateMachine.ts';

useTestDatabase();
useWebStandIn();
const { models } = useModelStandIns();

let started: ReturnType<typeof startRealEngine>;
beforeEach(() => void (started = startRealEngine()));
afterEach(() => started.stop());

/**
 * Queues one reply for each name, so the calls come in separate turns and each result reaches the
 * model before the next call.
 */
function call(...names: string[]): void {
  for (const name of names) models.reply({ calls: [{ name, input: {} }] });
}
/**
 * The body is JSON text, so a line break in a message appears here as a backslash and an n.
 */
const lastTold = () => JSON.stringify(models.requests.at(-1)?.body);
/**
 * Gives one line for each event, such as `1 retry tool_contract fixed`: attempt, strategy, where
 * the strategy came from, and outcome.
 */
const chainOf = (runId: string) =>
  listRepairEventsForRun(runId).map(
    (event) => `${event.attemptNumber} ${event.strategy} ${event.strategySource} ${event.outcome}`,
  );
const ended = (runId: string, status: string) =>
  vi.waitFor(() => expect(runStatus(runId)).toBe(status), patience(25_000));

async function run(status = 'completed'): Promise<string> {
  // The last reply decides the end: an answer completes the run, while a model failure ends it
  // after its tool calls have been made.
  if (status === 'completed') models.reply('Here is what I found.');
  else models.reply({ fail: 'contextTooLong' });
  const runId = storeQueuedRun({ model: 'claude-sonnet-4-6' });
  started.engine.startRun(runId);
  await ended(runId, status);
  return runId;
}

/** Fails with each of the errors in turn, and works after them. */
function useFlakyTool(errors: string[], definition: Partial<Parameters<typeof useTool>[0]> = {}): void {
  useTool({
    name: 'read_bids',
    reliability: 'idempotent_read',
    failureModes: [{ code: 'busy', description: '', retryable: true }],
    repairStrategies: [
      { failureMode: 'busy', failureClass: 'api', mode: 'auto', strategy: 'retry', maxAttempts: 1 },
    ],
    // `shift` empties the caller's own array. A test that pushes more errors later makes the same
    // tool fail again.
    execute: async () => (errors.length > 0 ? { error: errors.shift() } : { bids: 3 }),
    ...definition,
  });
}

it('waits for a tool that keeps failing, and shows the step as repaired once it works', async () => {
  useTool(fetchWeb);
  const input = { url: 'https://riverton.example/busy' };
  // A single failure starts no repair, as the table below shows, so the same call has to come
  // several times.
  for (let calls = 0; calls < 3; calls++) models.reply({ calls: [{ name: 'fetch_web', input }] });
  const runId = await run();
  expect(lastTold()).toContain('Waited 1000ms. Retry the same call');
  expect(chainOf(runId)).toEqual(['1 retry_with_backoff taxonomy_default fixed']);
  expect(getDb().select().from(runSteps).all()).toMatchObject([{ status: 'repaired' }]);
  expect(JSON.stringify(projectExplainProgress({ runId }))).toContain('retry_with_backoff');
});

it.each([
  ['a single failure', ['busy'], {}, []],
  ['a mistake in the arguments', ['url is required', 'url is required'], {}, []],
  [
    'a write that timed out',
    ['timed out', 'timed out'],
    { reliability: 'non_idempotent', sideEffects: 'internal_write' },
    ['1 escalate_to_user taxonomy_default escalated'],
  ],
] as const)('never asks for the same call again after %s', async (_, errors, definition, chain) => {
  // Copied, because the tool takes errors out of the array. There is one call for each error and a
  // last one that works.
  useFlakyTool([...errors], definition);
  call(...errors.map(() => 'read_bids'), 'read_bids');
  expect(chainOf(await run())).toEqual(chain);
  expect(lastTold()).not.toContain('Retry the same call');
});

// `maxAttempts` is 1, so after the tool's own retry has failed the default strategy takes over.
// The retried run counts on from 3 and may use the tool's strategy once more.
it('tries the tool’s own strategy no more often than it allows, and learns once from a run that is retried', async () => {
  const errors = ['busy here', 'busy there', 'busy and timed out'];
  useFlakyTool(errors);
  call('read_bids', 'read_bids', 'read_bids');
  const runId = await run('failed');
  // The first three calls have used up the array. Now two calls fail and the third works.
  errors.push('busy', 'busy');
  call('read_bids', 'read_bids', 'read_bids');
  models.reply('Here is what I found.');
  started.engine.resumeFromStep(runId, '', 'retry');
  await ended(runId, 'completed');

  expect(chainOf(runId)).toEqual([
    '1 retry tool_contract still_failing',
    '2 retry_with_backoff taxonomy_default still_failing',
    '3 retry tool_contract fixed',
  ]);
  // `retry` stands in the chain twice, as attempts 1 and 3, and only the latter helped. The run
  // ended twice, yet attempt 1 is counted once.
  expect(loadRepairLearnings({ workspaceId: 'default' })).toMatchObject([
    { strategy: 'retry', successCount: 1, sampleCount: 2 },
    { strategy: 'retry_with_backoff', sampleCount: 1 },
  ]);
});

it('finds another way round a dead tool, and takes it sooner once it has helped in five runs', async () => {
  // With the hyphens that the tools of connections have in their names.
  useTool({ name: 'read-portal', execute: async () => ({ error: 'No records' }) });
  useFlakyTool([]);
  // Answers the engine's request for advice, not the agent's turn. It has to be queued between the
  // last failing call and the call that follows the advice.
  const advise = () => models.reply('{"recommendation":"Read the list.","suggestedTool":"read_bids"}');
  for (let runs = 0; runs < 5; runs++) {
    call('read-portal', 'read-portal', 'read-portal');
    advise();
    call('read_bids');
    expect(chainOf(await run())).toEqual([
      '1 ask_user_for_dataset taxonomy_default escalated',
      '2 replan_step taxonomy_default fixed',
    ]);
  }

  // Two failures are enough now. In the five runs before, the second one led to asking the user,
  // and only the third to the new plan.
  call('read-portal', 'read-portal');
  advise();
  call('read_bids');
  expect(chainOf(await run())).toEqual(['1 replan_step workspace_learning fixed']);
  expect(lastTold()).toContain('Read the list.\\nTry calling: `read_bids` next.');
});
