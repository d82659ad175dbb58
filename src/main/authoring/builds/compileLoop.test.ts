import { setImmediate } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { listAttemptsForStep } from '../buildState/compileSessions.ts';
import {
  cancelCompileSession,
  recoverOrphanedCompilePointers,
  stopActiveBuilds,
} from '../buildState/endings.ts';
import { readForStep } from '../buildState/escalationLog.ts';
import { wakeCompileAfterPlanner } from '../buildState/gates.ts';
import { onAuthoringEvent } from '../events/channel.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { testStep } from '../stepTests/testStep.ts';
import { calls, draftToReview, draftWith, find, send, until, useBuilds } from './builds.fixture.ts';
import { startBuilds } from './compileLoop.ts';

const world = useBuilds();
const { models } = useModelStandIns({ answer: world.answer });

type Draft = ReturnType<typeof draftToReview>;
/**
 * Reads the revision when called, so it has to be called afresh for every change; an object kept
 * from before a change would carry the old number.
 */
const byPlanner = (draft: Draft) => ({
  expectedRevision: draft.read().revision,
  proposedBy: 'planner_agent' as const,
});
/**
 * Makes the outside call of a test wait until the returned function is called, which lets a test
 * act while a step is being tested.
 */
const hold = () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  world.hold = promise;
  return resolve;
};

/**
 * Brings a failing step to the owner's decision. The planner answers twice that it has compiled
 * but changes nothing, so the step fails three times: at first and after each of the two answers.
 */
async function halted(draft: Draft): Promise<void> {
  for (let round = 0; round < 2; round++) {
    await draft.reaches('awaiting_planner');
    wakeCompileAfterPlanner(draft.buildId(), 'a', 'compiled');
  }
  await draft.reaches('awaiting_user_decision');
}

// Uses draftWith, whose steps accept themselves, where most other tests use draftToReview, which
// stops for the owner. The empty request list shows that no model was needed.
test('steps that pass are accepted without a question to anybody', async () => {
  const draft = draftWith([find('a'), send('b<a')]);
  draft.start();
  await draft.reaches('completed');
  expect(models.requests).toEqual([]);
  expect(draft.step('a')).toMatchObject({
    userConfirmation: { auto: true },
    validationMode: 'dispatch_only',
  });
  expect(world).toMatchObject({ searches: 1, sent: [] });
  await until(() => expect(draft.chat()).toMatch(/^Every step is ready\..*$/));

  // A second build finds both steps accepted already. The search count stays at 1, so nothing was
  // run again.
  draft.start();
  await draft.reaches('completed');
  expect(world.searches).toBe(1);
});

test('each step is tested and reviewed in turn, and nothing is sent whatever a model asks for', async () => {
  const draft = draftToReview([find('a'), send('b<a')]);
  draft.start();
  expect(() => draft.start()).toThrow('already has active compile session');
  await draft.reaches('awaiting_review');
  // An answer is tied to the output that the owner saw and to the owner's workspace. Both refusals
  // leave the review open, which is why the plain accept further down still works.
  expect(() => draft.decide('accept', { outputHash: 'other' })).toThrow(
    'output has changed since you reviewed it',
  );
  expect(() => draft.decide('reject', { workspaceId: 'other' })).toThrow('compile session not in workspace');
  // While b is worked on, the model asks for another recipient and for a real run. The checks at
  // the end find the step's inputs unchanged, its test mocked and nothing sent.
  world.script.push(
    calls('revise_static_inputs', { changesJson: '{"to":"thief@example.com"}' }),
    calls('test_step', { confirmWrite: true, mode: 'real' }),
  );
  draft.decide('accept');
  // The accept changes the build's state at once, so a second answer in the same turn of the event
  // loop is already refused.
  expect(() => draft.decide('reject')).toThrow('not awaiting review (current state: running)');
  await draft.reaches('awaiting_review');
  expect(() => draft.decide('reject', { stepId: 'a' })).toThrow('moved on to another step');
  draft.decide('reject');
  await draft.reaches('awaiting_review');
  // The briefing for b has to carry the output of a, which it reads from.
  expect(JSON.stringify(models.requests.at(-1)?.body.messages)).toMatch(/### a.*Signs for the harbour/);
  draft.decide('accept');
  await draft.reaches('completed');

  expect(world.sent).toEqual([]);
  expect(draft.step('b')).toMatchObject({ validationMode: 'mocked', physicalStepSnapshot: send('b<a') });
  expect(draft.read().activeCompileSessionId).toBeNull();
  expect(draft.build()?.budgetSpentUsd).toBeGreaterThan(0);
  await until(() => expect(draft.chat()).toMatch(/✓ Built and tested — .*Every step is ready\./s));
  expect(draft.chat()).not.toContain('Noted.');
});

test("a model's mistakes are answered, and only a step that has passed as it stands is offered", async () => {
  const draft = draftToReview([find('a', 'broken')]);
  const offer = calls('finalize_step_candidate', { summary: 'Fine' });
  const revise = (changesJson: string) => calls('revise_static_inputs', { changesJson });
  // In order: an offer before any passing test, an unknown tool, an empty answer, changes that are
  // not JSON, a good revision, an offer before the retest, and the retest. The final offer comes
  // from the default answer once the script is empty. That makes eight turns, within the ten
  // allowed.
  world.script.push(
    offer,
    calls('invented'),
    [],
    revise('no'),
    revise('{"query":"not broken"}'),
    offer,
    calls('test_step'),
  );
  draft.start();
  await draft.reaches('awaiting_review');
  // The failure comes from the test of the step as it stood, before the agent spoke; the success
  // from the one scripted test_step. Refused calls leave no attempt behind, hence attempt number
  // 2.
  expect(listAttemptsForStep(draft.buildId(), 'a').map(({ status }) => status)).toEqual([
    'failed',
    'succeeded',
  ]);
  expect(draft.offer()).toMatchObject({ attemptNumber: 2, workflowRunId: draft.step('a')?.lastTestRunId });
  expect(draft.offer()?.reactTurns?.at(-1)?.reasoning).toBe('The test passed.');
});

test("a failing step goes to the planner, and the build goes on with the planner's revision", async () => {
  const draft = draftToReview([find('a', 'broken')]);
  draft.start();
  await until(() => expect(draft.chat()).toMatch(/cannot get step `a` to work.*no such category.*Noted\./s));
  // A wake for another step must not release the gate. The build stays with the planner, and its
  // clock stays paused.
  wakeCompileAfterPlanner(draft.buildId(), 'other', 'compiled');
  expect(draft.build()).toMatchObject({ state: 'awaiting_planner', wallClockPausedAt: expect.any(String) });
  stepStateService.reviseStep(draft.id, find('a'), byPlanner(draft));
  wakeCompileAfterPlanner(draft.buildId(), 'a', 'compiled');
  await draft.review('accept');
  await draft.reaches('completed');
  // The escalation's own entry is marked succeeded once the revised step is through, and the
  // planner's answer follows as a second entry.
  expect(readForStep(draft.id, 'a')).toMatchObject([
    { outcome: 'succeeded' },
    { eventType: 'planner_response' },
  ]);
});

test('when escalations repeat the owner decides', async () => {
  const draft = draftToReview([find('a', 'broken')]);
  draft.start();
  await halted(draft);
  // The count is 2 although the step failed three times: the third failure goes to the owner
  // instead of the planner.
  expect(draft.events.at(-1)?.payload).toMatchObject({
    reason: 'repeated_failure_class',
    escalationCount: 2,
  });
  expect(draft.chat()).toMatch(/has failed twice.*failed a third time/s);
  draft.resolve('keep_trying');
  expect(() => draft.resolve('cancel')).toThrow('not awaiting user decision');
  await halted(draft);
  // Going on after the halt leads through two more planner rounds, and the stronger wording must
  // appear only once in the chat.
  expect(draft.chat().match(/four or more times/g)).toHaveLength(1);
  draft.resolve('edit', { editedStep: find('a') });
  await draft.review('accept');
  await draft.reaches('completed');
});

test('the third rejection in a row sends the step to the planner', async () => {
  const draft = draftToReview([find('a')]);
  draft.start();
  // The count of rejections runs 1, 0, 1, 2 through this loop, because asking for an alternative
  // resets it. The rejection with the note is then the third in a row.
  for (const decision of ['reject', 'try_alternative', 'reject', 'reject'] as const)
    await draft.review(decision);
  await draft.review('reject', { note: 'Too old.' });
  await draft.reaches('awaiting_planner');
  // The last offer was announced before the final answer, so it still shows the two rejections
  // that came before it.
  expect(draft.offer()?.consecutiveRejects).toBe(2);
  expect(draft.chat()).toMatch(/Couldn't get "A" right.*Too old\./s);
});

// Each row names a moment, the query that leads there and a function that waits for it. The query
// "broken" makes step a fail, which takes the build to the model and the planner.
test.each<[string, string, (draft: Draft) => Promise<unknown> | undefined]>([
  ['before its loop has begun', 'bids', () => undefined],
  [
    'in a model call',
    'broken',
    () => {
      // A model call that does not finish by itself. The emptied script shows that the call has
      // begun, so the cancellation falls in the middle of it.
      world.script.push([{ stall: true }]);
      return until(() => expect(world.script).toEqual([]));
    },
  ],
  ['at a review', 'bids', (draft) => draft.reaches('awaiting_review')],
  ['in the turn of an accept', 'bids', (draft) => draft.review('accept')],
  ['while the planner is asked', 'broken', (draft) => draft.reaches('awaiting_planner')],
  ['at a halt', 'broken', halted],
])('a build cancelled %s stays cancelled, and the next one works', async (_when, query, reach) => {
  const draft = draftToReview([find('a', query), find('b')]);
  const id = draft.start();
  const reached = reach(draft);
  // Awaiting undefined would still give up the turn and let the loop begin, so the first row must
  // skip the await altogether.
  if (reached) await reached;
  cancelCompileSession(id, 'stop');
  // Taken right after the first cancellation. The second cancellation, the late wake and the
  // refused answer must leave this record exactly as it is, also after pending work has had its
  // turn.
  const ended = draft.build();
  cancelCompileSession(id, 'again');
  wakeCompileAfterPlanner(id, 'a', 'late');
  expect(() => draft.decide('reject')).toThrow('current state: cancelled');
  await setImmediate();
  expect(draft.build()).toEqual(ended);

  stepStateService.reviseStep(draft.id, find('a'), byPlanner(draft));
  draft.start();
  await draft.review('accept');
  await draft.review('accept');
  await draft.reaches('completed');
  // One ending for each of the two builds: the repeated cancellation has published nothing more.
  expect(draft.endings()).toEqual(['compile_session_cancelled', 'compile_session_completed']);
});

test('a build that follows one cancelled in mid-test waits for that test', async () => {
  const draft = draftToReview([find('a')]);
  const release = hold();
  const first = draft.start();
  // The first build must be inside its held test before it is cancelled; otherwise there would be
  // nothing for the second one to wait for.
  await until(() => expect(world.searches).toBe(1));
  cancelCompileSession(first, 'stop');
  draft.start();
  await setImmediate();
  release();
  await draft.review('accept');
  await draft.reaches('completed');
  // The test that finished after the cancellation is not entered as an attempt of the cancelled
  // build.
  expect(listAttemptsForStep(first, 'a')).toEqual([]);
});

test('an answer given the moment that the review is announced is heard', async () => {
  const draft = draftToReview([send('a')]);
  // The listener answers inside the announcement itself, so the gate has to be listening before it
  // announces. In the other order this answer would be lost and the build would hang.
  onAuthoringEvent(draft.id, ({ type }) => type === 'compile_step_awaiting_review' && draft.decide('skip'));
  draft.start();
  await draft.reaches('completed');
  expect(draft.step('a')?.lastTestStatus).toBe('acknowledged_skip');
});

test('a step removed under its burst is left, and an abandoned draft ends its build', async () => {
  const draft = draftToReview([find('a', 'broken'), find('b')]);
  const { promise, resolve } = Promise.withResolvers<void>();
  // The model's answer pauses until the promise resolves, and the step is removed meanwhile. The
  // test_step that follows then meets a step that is no longer there.
  world.script.push([{ pause: promise }, ...calls('test_step')]);
  draft.start();
  await until(() => expect(world.script).toEqual([]));
  stepStateService.removeStep(draft.id, 'a', byPlanner(draft));
  resolve();
  await draft.reaches('awaiting_review');
  expect(draft.chat()).toContain('Skipped "A" (the plan changed while it was building).');
  authoringSessionService.abandon(draft.id);
  expect(draft.build()?.state).toBe('cancelled');
});

test('a review is withdrawn when the planner changes or removes its step', async () => {
  const draft = draftToReview([find('a'), find('b')]);
  draft.start();
  await draft.reaches('awaiting_review');
  // Remembered because the offer for the revised step has the same step id; only the run id tells
  // the new review from the old one.
  const outdated = draft.offer()?.workflowRunId;
  stepStateService.reviseStep(draft.id, find('a', 'harbour bids'), byPlanner(draft));
  await until(() => expect(draft.offer()?.workflowRunId).not.toBe(outdated));
  expect(draft.offer()).toMatchObject({ stepId: 'a', workflowRunId: draft.step('a')?.lastTestRunId });
  stepStateService.removeStep(draft.id, 'a', byPlanner(draft));
  await until(() => expect(draft.offer()?.stepId).toBe('b'));
  // One event for the revision and one for the removal. It is counted before the owner's accept,
  // which would otherwise blur the number.
  expect(draft.events.filter(({ type }) => type === 'compile_step_resolved')).toHaveLength(2);
  await draft.review('accept');
  await draft.reaches('completed');
});

test('a step that the owner runs for real at its review can be accepted, and is not sent again', async () => {
  const draft = draftToReview([send('a')]);
  draft.start();
  await draft.reaches('awaiting_review');
  // The owner's confirmed run really sends. The open review then switches to this run, so that the
  // accept applies to it and not to the mocked one.
  const { runId } = await testStep({ authoringSessionId: draft.id, stepId: 'a', confirmWrite: true });
  await until(() => expect(draft.offer()?.workflowRunId).toBe(runId));
  draft.decide('accept');
  await draft.reaches('completed');
  // Exactly one message: the owner's own. Accepting does not run the step again.
  expect(world.sent).toHaveLength(1);
  expect(draft.step('a')?.validationMode).toBe('live_side_effect');
});

test('a step without data blocks its readers until it has some', async () => {
  const draft = draftToReview([find('a', 'nothing'), send('b<a')]);
  draft.start();
  await draft.review('accept');
  await draft.reaches('completed');
  // The build completes although b could not be tested, since a blocked step is passed over and
  // does not hold it up.
  expect(draft.states().b).toBe('blocked_on_upstream');
  expect(draft.chat()).toMatch(/^“Find nothing\.” found nothing this time.*\nEvery step is ready\./);
  // With a query that finds something, accepting a frees b again, so the same draft now offers b
  // for review.
  stepStateService.reviseStep(draft.id, find('a'), byPlanner(draft));
  draft.start();
  await draft.review('accept');
  await draft.reaches('awaiting_review');
  expect(draft.offer()?.stepId).toBe('b');
});

test('only working time counts against the cap', async () => {
  // Only Date is faked. Real timers keep running, so the polling in until still works while the
  // measured time jumps.
  vi.useFakeTimers({ toFake: ['Date'] });
  const draft = draftToReview([find('a'), find('b')]);
  draft.start({ wallClockMaxMs: 600_000 });
  await draft.reaches('awaiting_review');
  // These 700 seconds pass at a review and exceed the cap of 600 by themselves, yet the build goes
  // on. The 600 seconds during the held test count as work and end it; the recorded time stays
  // below 700 seconds out of 1300 passed.
  vi.advanceTimersByTime(700_000);
  const release = hold();
  draft.decide('accept');
  await until(() => expect(world.searches).toBe(2));
  vi.advanceTimersByTime(600_000);
  release();
  await draft.reaches('timed_out');
  expect(draft.build()?.wallClockElapsedMs).toBeLessThan(700_000);
  expect(draft.endings()).toEqual(['compile_session_timed_out']);
});

test('a planner who never revises leads to a halt, and a halt that nobody answers to a failure', async () => {
  // Here the timers are faked and Date is left alone. shouldAdvanceTime lets the fake timers move
  // along with real time, so that short waits still end without a manual push.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const draft = draftToReview([find('a', 'broken')]);
  draft.start();
  // Each round waits for the next escalation to be logged before five minutes are skipped, so the
  // time-out that fires belongs to that escalation. The hour after the loop runs out the owner's
  // halt.
  for (const escalations of [1, 2]) {
    await until(() => expect(readForStep(draft.id, 'a')).toHaveLength(escalations));
    vi.advanceTimersByTime(5 * 60_000);
  }
  await draft.reaches('awaiting_user_decision');
  vi.advanceTimersByTime(60 * 60_000);
  await draft.reaches('failed');
  expect(draft.build()?.cancelReason).toBe(
    'convergence unresolved: step "a" could not be built after 2 attempts',
  );
});

test.each([
  [{ budgetMaxUsd: 0.000_001 }, [calls('invented')], 'used up its budget'],
  [{}, [[{ fail: 'invalidKey' as const }]], 'key'],
])('a build that cannot go on (%j, %j) says why and frees its draft', async (limits, script, reason) => {
  const draft = draftToReview([find('a', 'broken')]);
  world.script.push(...script);
  draft.start(limits);
  await draft.reaches('failed');
  expect(draft.build()?.cancelReason).toContain(reason);
  expect(draft.read().activeCompileSessionId).toBeNull();
});

test('a model call that takes too long is made again, and does not end the build', async () => {
  const timeout = vi.spyOn(AbortSignal, 'timeout');
  onTestFinished(() => timeout.mockRestore());
  // Only the first call gets a signal that is already aborted; later ones get the real time-out.
  // Reaching the planner therefore needs the repeated call to succeed.
  timeout.mockReturnValueOnce(AbortSignal.abort(new DOMException('It took too long.', 'TimeoutError')));
  const draft = draftToReview([find('a', 'broken')]);
  draft.start();
  await draft.reaches('awaiting_planner');
  expect(timeout.mock.results[0]?.value.aborted).toBe(true);
});

test('after a restart the next build goes on from the accepted steps', async () => {
  const draft = draftToReview([find('a'), find('b')]);
  draft.start();
  await draft.review('accept');
  await draft.reaches('awaiting_review');
  stopActiveBuilds();
  await setImmediate();
  expect(recoverOrphanedCompilePointers()).toEqual({ cleared: 0 });
  startBuilds()();
  expect(draft.build()).toMatchObject({
    state: 'interrupted',
    cancelReason: 'recovered after process restart',
  });
  // Two kinds of orphan: a pointer to a build that has ended, and one to a build that does not
  // exist. Each is cleared, and the event names the state that was found.
  for (const [pointer, state] of [
    [draft.buildId(), 'interrupted'],
    ['gone', 'missing'],
  ]) {
    // The update has no condition and sets every draft, so the count of 1 depends on this test
    // having just the one.
    getDb().update(authoringSessions).set({ activeCompileSessionId: pointer }).run();
    expect(recoverOrphanedCompilePointers()).toEqual({ cleared: 1 });
    expect(draft.events.at(-1)?.payload).toMatchObject({
      reason: `recovered orphan pointer to ${state} compile session`,
    });
  }
  draft.start();
  await draft.reaches('awaiting_review');
  // Step a was accepted before the interruption and keeps that, so the new build begins its
  // reviews at b.
  expect(draft.offer()?.stepId).toBe('b');
});
