/*
 * Checks how a session is followed and what is derived from its events, without a server. The
 * follower runs against an in-memory log under fake timers, so its delays pass only when a test
 * advances the clock. The other tests pass hand-made events, in the order they would occur,
 * straight to the derivations. Counters of subscriptions and reads show not only that the right
 * events arrive but at what cost.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { AuthoringEvent, AuthoringEventType } from '#shared/schemas/authoringEvent.ts';
import { deriveFooterCta } from '../view/footerCta.ts';
import { collectAdvisories } from './compileProgress.ts';
import { deriveCurrentStepReview, deriveLatestDraftingStall, deriveLatestFailures } from './derivations.ts';
import { EMPTY_STREAM, EVENT_BUFFER_CAP, followSession } from './followSession.ts';

/**
 * The cast allows payloads with just the fields a test needs. Derivations go by position, so the
 * sequence matters only to the follower.
 */
const event = (type: AuthoringEventType, payload: object = {}, sequence = 0) =>
  ({ type, payload, sequence, sessionId: 's', eventId: `e${sequence}`, ts: '' }) as AuthoringEvent;
const moved = (stepId: string, nextState: string, cascadeReason = '') =>
  event('step_state_changed', { stepId, nextState, cascadeReason });
/**
 * This type sets off a reread, which chat messages and compile progress do not, so it suits tests
 * that count reads.
 */
const numbered = (sequence: number) => event('requirements_changed', {}, sequence);

describe('following a session', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  /** A log that answers as the real one does: at most 500 events a replay, and none from before what it keeps. */
  async function follow(sequences: number[]) {
    const log = sequences.map(numbered);
    // Starts from the same empty stream as the hook and is overwritten with each draw.
    const seen = { stream: EMPTY_STREAM, subscriptions: 0, reads: 0 };
    let listener: ((event: AuthoringEvent) => void) | undefined;
    const stop = followSession({
      // An empty log answers -1, which makes the first event, at sequence 0, a live one.
      readLastSequence: async () => log.at(-1)?.sequence ?? -1,
      subscribe(since, onData) {
        seen.subscriptions++;
        listener = onData;
        // With a log that begins at 900, a request since 600 lies before 899 and is refused, while
        // -1 asks for whatever is left and is accepted.
        const isTrimmed = since !== -1 && since < (log[0]?.sequence ?? 0) - 1;
        const replay = isTrimmed
          ? [event('error', { code: 'replay_required' })]
          : log.filter(({ sequence }) => sequence > since).slice(0, 500);
        // Delivery waits until subscribe has returned, so the follower already holds the function
        // that ends the subscription when a replay forces it to start over.
        queueMicrotask(() => replay.forEach(onData));
        return () => void (listener = undefined);
      },
      onChange: (stream) => void (seen.stream = stream),
      invalidateReadModel: () => seen.reads++,
    });
    // Ends the subscription and clears the follower's timers even if an expectation fails.
    onTestFinished(stop);
    // Longer than the delays for drawing and rereading, so the first replay has settled when the
    // test goes on.
    await vi.advanceTimersByTimeAsync(500);
    return {
      seen,
      log,
      sequences: () => seen.stream.events.map(({ sequence }) => sequence),
      // The event enters the log before it is delivered, so a follower that reconnects because of
      // it finds it in the replay.
      async publish(next: AuthoringEvent, waitMs = 500) {
        log.push(next);
        listener?.(next);
        await vi.advanceTimersByTimeAsync(waitMs);
      },
    };
  }

  test('a long, thinned log is replayed up to the present with one subscription and one read', async () => {
    // Leaves out every fiftieth number. The replay starts after 1599 and holds 392 events, fewer
    // than the 500 the log gives at once, and its holes must not cause another subscription.
    const kept = Array.from({ length: 2000 }, (_, at) => at).filter((at) => at % 50 !== 7);
    const { seen, sequences, publish } = await follow(kept);
    expect([seen.subscriptions, seen.reads, sequences().at(-1)]).toEqual([1, 1, 1999]);
    // Twenty more make 412, so the oldest 12 fall out of the buffer. Each wait of 20 ms is just
    // long enough for a draw.
    for (let at = 2000; at < 2020; at++) await publish(numbered(at), 20);
    expect([sequences().length, sequences().at(-1)]).toEqual([EVENT_BUFFER_CAP, 2019]);
  });

  test('a missed event is fetched, and a hole that comes again is accepted', async () => {
    const { seen, log, sequences, publish } = await follow([1, 2]);
    // Event 3 is stored but not delivered, so 4 arrives straight after 2 and reveals the gap. The
    // replay since 2 brings both.
    log.push(numbered(3));
    await publish(numbered(4));
    // Nothing exists between 4 and 7, so the replay has the same hole. By then 7 counts as stored
    // and is accepted, which makes three subscriptions in all.
    await publish(numbered(7));
    expect(sequences()).toEqual([1, 2, 3, 4, 7]);
    expect([seen.subscriptions, seen.stream.syncPending]).toEqual([3, false]);
  });

  test('a log that no longer reaches back is read from what it keeps', async () => {
    // The first subscription asks since 600 and is told to replay, and the second asks since -1.
    // The hole between 900 and 1000 is stored and costs nothing.
    const { seen, sequences } = await follow([900, 1000]);
    expect([sequences(), seen.subscriptions]).toEqual([[900, 1000], 2]);
  });

  test('recomputing lasts four seconds from its latest cause, or until a good compile', async () => {
    const { seen, publish } = await follow([]);
    await publish(event('compile_complete', { outdated: true }, 0), 3000);
    // The second cause restarts the four seconds: 6900 ms after the first one it is still on, and
    // 200 ms later, at 4100 ms from the second, it is off.
    await publish(event('chain_rehearsal_stale', {}, 1), 3900);
    expect(seen.stream.graphRecomputing).toBe(true);
    await vi.advanceTimersByTimeAsync(200);
    expect(seen.stream.graphRecomputing).toBe(false);
    await publish(event('chain_rehearsal_stale', {}, 2));
    // Only 500 ms have passed since the last cause, so it is the good compile that ends the
    // recomputing and not the timer.
    await publish(event('compile_complete', { ok: true, outdated: false }, 3));
    expect(seen.stream.graphRecomputing).toBe(false);
  });
});

const awaiting = (stepId: string) => event('compile_step_awaiting_review', { stepId });
// The rows cover a second review after a resolution, a cancelled build, and an unrelated event
// that must leave the review standing.
test.each([
  [[awaiting('a'), event('compile_step_resolved'), awaiting('b')], 'b'],
  [[awaiting('a'), awaiting('b'), event('compile_session_cancelled')], undefined],
  [[awaiting('a'), event('compile_progress')], 'a'],
])('a review is current until anything resolves it (%#)', (events, stepId) => {
  expect(deriveCurrentStepReview(events)?.stepId).toBe(stepId);
});

test('the newest word on a step decides whether it has failed', () => {
  // The patch is needed for the expected repairEventId, which a proposal without one would not
  // give.
  const proposed = (stepId: string) =>
    event('repair_proposed', { stepId, repairEventId: 'r', proposedPatch: { toolName: 'find' } });
  const failed = event('error', { code: 'test_step_failed', stepId: 'c', message: 'No such label' });
  // Read from the end, c fails, b is cleared by its later test before its proposal is met, and the
  // failed state of a says nothing, so its proposal counts.
  const events = [
    moved('a', 'testing'),
    proposed('a'),
    moved('a', 'failed'),
    proposed('b'),
    moved('b', 'testing'),
    failed,
  ];
  expect(deriveLatestFailures(events)).toEqual([
    { stepId: 'c', message: 'No such label' },
    { stepId: 'a', message: 'Step needs attention', repairEventId: 'r' },
  ]);
});

// The second and third rows have the same events and differ only in status, which shows that a
// question alone hides the failure.
test.each([
  [moved('a', 'demoted'), 'blocked', true],
  [event('compile_complete', { ok: false }), 'blocked', true],
  [event('compile_complete', { ok: false }), 'needs_input', false],
  [event('compile_complete', { ok: true }), 'compiled', false],
  [event('semantic_plan_changed'), 'blocked', false],
])('a failed draft stands until there is progress or a question (%#)', (later, status, stands) => {
  const events = [event('authoring_drafting_failed'), later];
  expect(deriveLatestDraftingStall(events, { status, questions: [] }) !== null).toBe(stands);
});

// Each row overrides only the flags it names. The rows for save_anyway show that the risk has to
// be acknowledged before the button works.
test.each([
  ['test_before_saving', 'Start testing', {}, 'Test it safely', false],
  ['test_before_saving', 'Start testing', { isTesting: true }, 'Testing…', true],
  ['save_anyway', 'Save anyway', {}, 'Save anyway', true],
  ['save_anyway', 'Save anyway', { riskAcked: true }, 'Save anyway', false],
  ['save_anyway', 'Save anyway', { isTesting: true }, 'Save anyway', true],
  ['save_playbook', 'Save playbook', {}, 'Save task', false],
  ['save_and_schedule', 'Save & schedule', { isFinalizing: true }, 'Saving…', true],
] as const)('the footer of %s (%s) with %o', (cta, ctaLabel, state, primaryLabel, primaryDisabled) => {
  const idle = { isTesting: false, isFinalizing: false, riskAcked: false };
  expect(deriveFooterCta({ ...idle, ...state, planView: { steps: [{}], cta, ctaLabel } })).toMatchObject({
    primaryLabel,
    primaryDisabled,
  });
});

test('a finding that is written for the planner is put plainly for the owner', () => {
  const finding = {
    code: 'semantic-conflated-search-fetch',
    message: 'Op "find_invoices" is typed fetch_records',
    target: { operationId: 'find_invoices' },
  };
  // The second code has no plain wording, so its advisory is expected to have none either.
  const criticFindings = [finding, { code: 'semantic-ambiguous', message: 'Which month?' }];
  // Only the critic's findings are given, and missing diagnostics count as an empty list.
  const advisories = collectAdvisories({ semanticCompileResult: { criticFindings } } as never);
  expect(advisories.map(({ plain }) => plain)).toEqual([
    expect.stringMatching(/^The step “Find invoices” may look/),
    undefined,
  ]);
});
