/*
 * Takes repair through its stages: naming the class of a failure, selecting a strategy, executing
 * and storing an attempt, and telling the model within a turn. The first tables question the
 * engine directly. The engine tests pass in small strategy handlers and read the database back.
 * The tests of a turn collect the notices, and those of the back-off also record the waits instead
 * of sleeping.
 */
import { describe, expect, test, vi } from 'vitest';
import { getDb, repairEvents, timestamp, workflowRuns } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { buildAgentLoopStrategies, errorHeadline } from './agentLoopStrategies.ts';
import type { FailureSignal, RepairContract } from './classifyFailure.ts';
import { repairEngine, type RepairAttempt } from './RepairEngine.ts';
import { listRepairEventsForRun, updateRepairOutcome } from './repairEventStore.ts';
import type { StrategyQuery } from './selectStrategy.ts';
import { TurnRepairs } from './TurnRepairs.ts';

useTestDatabase();

const backOff = { mode: 'auto', strategy: 'retry_with_backoff' } as const;
const reprompt = { mode: 'auto', strategy: 'reprompt' } as const;
const replan = { mode: 'replan', strategy: 'replan_step' } as const;
const escalate = { mode: 'escalate', strategy: 'escalate_to_user' } as const;

/**
 * A call that must not simply be repeated. Its own retry for rate_limited is automatic and so is
 * refused for a tool that is not idempotent, while the new plan for syntax_error is not automatic
 * and is accepted.
 */
const send: RepairContract = {
  isIdempotent: false,
  sideEffects: 'external_send',
  failureModes: ['rate_limited', 'syntax_error'].map((code) => ({ code, description: '', retryable: true })),
  repairStrategies: [
    { ...backOff, failureMode: 'rate_limited', failureClass: 'rate_limit', backoffMs: 5000 },
    { ...replan, failureMode: 'syntax_error', failureClass: 'logic', userPrompt: 'Check the text.' },
  ],
};

// The rows fix which clue wins when clues disagree. A 404 outweighs the words "rate limit", but a
// 400 leaves the decision to them, and the hint of a quota outweighs a 401. The later rows guard
// the word "token", which occurs in sign-in, quota and syntax errors alike and so cannot decide by
// itself.
test.each<[string, Partial<FailureSignal>, string]>([
  ['unauthorized', { failureClassHint: 'runtime_quota', httpStatus: 401 }, 'rate_limit'],
  ['SYNTAX_ERROR, unauthorized', { toolContract: send, httpStatus: 401 }, 'api'],
  ['rate limit', { httpStatus: 404 }, 'data'],
  ['rate limit', { httpStatus: 400 }, 'rate_limit'],
  ['forbidden', { errorName: 'AbortError' }, 'api'],
  ['wiring timeout', {}, 'logic'],
  ['malformed answer', {}, 'llm'],
  ['Invalid access token', {}, 'auth'],
  ['The token has been revoked', {}, 'auth'],
  ['Rate limit exceeded: too many tokens', {}, 'rate_limit'],
  ['JSON parse error: Unexpected token <', {}, 'llm'],
  ['Invalid or unexpected token', {}, 'api'],
  ['', {}, 'api'],
])('"%s" with %j is a failure of the class %s', (errorMessage, signal, failureClass) => {
  expect(repairEngine.classify({ errorMessage, ...signal }).failureClass).toBe(failureClass);
});

/**
 * Five samples are the fewest that count, so a row gives the number only when it wants a learning
 * ignored.
 */
const learned = (strategy: string, successRate: number, sampleCount = 5) =>
  ({ failureClass: 'api', mode: 'auto', strategy, successRate, sampleCount }) as const;

// The failure class is "api" unless a row says otherwise. Of the three learnings, c has the best
// rate but only 4 samples, so b with 0.9 wins. A rate-limited send gets 2000 ms from the default
// of its class, not the 5000 ms of its contract, because the contract's automatic retry is
// refused. Two earlier back-offs leave room for a third, since the reprompt between them is not
// counted.
test.each<[string, Partial<StrategyQuery>, object]>([
  [
    'the contract comes first',
    { toolContract: send, failureMode: 'syntax_error', workspaceLearnings: [learned('retry', 1)] },
    { ...replan, source: 'tool_contract', maxAttempts: 3 },
  ],
  [
    'the best proven learning comes next',
    { workspaceLearnings: [learned('a', 0.8), learned('b', 0.9), learned('c', 1, 4)] },
    { strategy: 'b', source: 'workspace_learning', maxAttempts: 1 },
  ],
  ['a weak learning is passed over', { workspaceLearnings: [learned('a', 0.79)] }, backOff],
  ['a send that timed out is not repeated', { toolContract: send }, escalate],
  ['nor by a learning', { toolContract: send, workspaceLearnings: [learned('retry', 1)] }, escalate],
  ['nor when its answer was unreadable', { toolContract: send, failureClass: 'llm' }, replan],
  ['a read is', { toolContract: { ...send, sideEffects: 'external_read' } }, backOff],
  [
    'and so is a send that was turned away',
    { toolContract: send, failureClass: 'rate_limit', failureMode: 'rate_limited' },
    { ...backOff, source: 'taxonomy_default', backoffMs: 2000 },
  ],
  ['there is a third retry', { priorAttempts: [backOff, reprompt, backOff] }, backOff],
  ['but no fourth', { priorAttempts: [backOff, backOff, backOff] }, escalate],
  ['asking again ends in a new plan', { failureClass: 'llm', priorAttempts: [reprompt, reprompt] }, replan],
])('%s', (_, query, selection) => {
  expect(repairEngine.selectStrategy({ failureClass: 'api', ...query })).toMatchObject(selection);
});

/**
 * This is attempt 2 although `maxAttempts` is 1: executing does not enforce the limit, which is up
 * to whoever selects.
 */
const attempt = (strategy: string, backoffMs?: number): RepairAttempt => ({
  runId: 'run',
  stepId: 'step',
  attemptNumber: 2,
  classification: { failureClass: 'api', rationale: '' },
  failure: { errorMessage: 'Down', toolName: 'search' },
  selection: {
    mode: 'auto',
    strategy,
    source: 'tool_contract',
    maxAttempts: 1,
    userPrompt: 'Unused',
    backoffMs,
  },
});

describe('the engine', () => {
  test('proposes without storing', () => {
    const failure = { errorMessage: 'syntax_error', toolContract: send };
    const [proposal] = repairEngine.propose({ runId: 'run', stepId: 'step', failure });
    expect(proposal).toMatchObject({ ...replan, failureMode: 'syntax_error', userPrompt: 'Check the text.' });
    expect(proposal?.outcome).toBeUndefined();
  });

  // No run is inserted here, so storing the event fails, yet the outcome must still come back. A
  // handler that rejects counts as still_failing. "constructor" is a name that plain objects
  // inherit, so a careless lookup among the handlers would find a function there.
  test.each([
    ['fallback_query', 'fixed'],
    ['retry', 'still_failing'],
    ['replan_step', 'escalated'],
    ['constructor', 'still_failing'],
  ])('ends %s as %s, also when the event cannot be stored', async (strategy, outcome) => {
    const strategies = {
      runAdjustParams: async () => ({ outcome: 'fixed' as const }),
      runRetry: () => Promise.reject(new Error('Broken')),
    };
    expect(await repairEngine.execute(attempt(strategy), { strategies, persist: true })).toMatchObject({
      outcome,
      userPrompt: undefined,
    });
    expect(listRepairEventsForRun('run')).toEqual([]);
  });

  test('stores an attempt so that it outlives its run', async () => {
    // The run must exist first, because storing an event copies the workspace from its row.
    const run = { id: 'run', workspaceId: 'w', agentId: 'sam', startTime: timestamp() };
    getDb().insert(workflowRuns).values(run).run();
    const strategies = { runRetry: async () => ({ outcome: 'fixed' as const, patchedStepJson: { a: 1 } }) };
    // Leaves no row, so the list below holds just the second attempt.
    await repairEngine.execute(attempt('retry'), { strategies, persist: false });
    const event = await repairEngine.execute(attempt('retry'), { strategies, persist: true });
    getDb().delete(workflowRuns).run();

    expect(listRepairEventsForRun('run')).toEqual([{ ...event, patchedStep: { a: 1 } }]);
    expect(getDb().select().from(repairEvents).all()).toMatchObject([
      { workspaceId: 'w', toolName: 'search' },
    ]);
    expect(updateRepairOutcome(event.eventId, 'aborted')?.outcome).toBe('aborted');
    expect(updateRepairOutcome('none', 'aborted')).toBeUndefined();
  });
});

describe('in a turn', () => {
  async function run(
    strategy: string,
    { backoffMs = undefined as number | undefined, unattended = false } = {},
  ) {
    const notices: string[] = [];
    const sleep = vi.fn(async (_ms: number) => {});
    // Resolves at once and keeps the requested milliseconds, which become `slept`.
    const strategies = buildAgentLoopStrategies({
      failedTool: 'search',
      errorMessage: 'Error: Down\nat line 7',
      pushNotice: (text) => notices.push(text),
      unattended,
      sleep,
    });
    await repairEngine.execute(attempt(strategy, backoffMs), { strategies, persist: false });
    return { notices, slept: sleep.mock.calls.flat() };
  }

  // No value means 1000 ms, 30 seconds are capped at 10, and a negative value skips the sleep
  // altogether but is still told as 0 ms.
  test.each([
    [undefined, [1000]],
    [30_000, [10_000]],
    [-5, []],
  ])('a back-off of %s waits %j, and says so', async (backoffMs, waits) => {
    const { notices, slept } = await run('retry_with_backoff', { backoffMs });
    expect(slept).toEqual(waits);
    // The told error has lost its "Error:" prefix and everything after its first line.
    expect(notices[0]?.split('\n')).toEqual([
      '[System notice — transient failure]',
      '`search` failed with: Down',
      expect.stringContaining(`Waited ${waits[0] ?? 0}ms.`),
    ]);
  });

  // With nobody there to reconnect, such a notice could not be acted on.
  test('the model is told to have the owner reconnect only when the owner is there', async () => {
    expect((await run('reauth')).notices).toEqual([expect.stringContaining('needs reconnecting')]);
    expect((await run('reauth', { unattended: true })).notices).toEqual([]);
  });

  // Items that are missing, refused or too slow say little about the next item, so even 25 of them
  // must not fill the turn with notices. A lost sign-in stands in the way of the other calls too
  // and is worth one notice, but not 25.
  test.each([
    ['HTTP 404: Not Found', false, 0],
    ['HTTP 403: Forbidden', false, 0],
    ['The request timed out', false, 0],
    ['HTTP 401: Unauthorized', true, 1],
  ])(
    '25 items that fail with "%s" (signed out: %s) bring %i notices',
    async (errorMessage, isSignedOut, count) => {
      const repairs = new TurnRepairs('w');
      const pushNotice = vi.fn();
      for (let round = 0; round < 25; round++) {
        await repairs.failed({
          failedTool: 'search',
          errorMessage,
          toolContract: { isIdempotent: true, sideEffects: 'external_read' },
          round,
          isRepeated: false,
          isWithheld: false,
          isSignedOut,
          unattended: false,
          pushNotice,
          advise: async () => null,
        });
      }
      expect(pushNotice).toHaveBeenCalledTimes(count);
    },
  );

  // In the second row the first line holds only the prefix, so nothing is left to tell. In the
  // third, 299 characters and the ellipsis make 300.
  test.each([
    [undefined, 'no error detail was captured'],
    [' Exception : \nmore', 'no error detail was captured'],
    ['x'.repeat(500), `${'x'.repeat(299)}…`],
  ])('an error is told in one short line (%#)', (raw, headline) => {
    expect(errorHeadline(raw)).toBe(headline);
  });
});
