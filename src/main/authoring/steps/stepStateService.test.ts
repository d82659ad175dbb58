/*
 * These tests drive the step service against a test database and read back states, events and
 * revisions. Steps are written as short strings, where `b<a` is a step b that reads from a. The
 * usual path is to build a session, start a test with `begin`, change something, and then end that
 * test or make the next edit. Order matters, because an edit must name the session's current
 * revision and a test result counts only at the revision it started from.
 */
import { describe, expect, test } from 'vitest';
import { makeError } from '#main/plans/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith, step } from '../authoring.fixture.ts';
import { authoringSessionService as sessions } from '../sessions/authoringSessionService.ts';
import { createRepairAttempt, failAttempt, reconcileAttempts } from './repairAttempts.ts';
import { stepStateService as steps } from './stepStateService.ts';
import type { TestResult } from './testOutcomes.ts';

useTestDatabase();

/**
 * Fits only the first edit of a session, while its revision is still 0. Later edits need the
 * number moved on.
 */
const byOwner = { expectedRevision: 0, proposedBy: 'user_edit' } as const;

/** Begins a test, and returns what ends it. */
function begin(sessionId: string, stepId: string, runId = 'run') {
  // The revision is caught here and held by the returned function, so an edit made between start
  // and end shows up as a mismatch.
  const { revisionAtStart } = steps.markTesting(sessionId, stepId, runId);
  return (rest: Partial<TestResult> = {}) =>
    steps.recordTestResult({ sessionId, stepId, runId, revisionAtStart, status: 'succeeded', ...rest });
}

function tested(...args: Parameters<typeof sessionWith>) {
  const session = sessionWith(...args);
  // Ends each test before the next one starts, so that every step has a pass and an output hash to
  // lose.
  for (const { stepId } of steps.list(session.id)) begin(session.id, stepId)({ outputHash: 'h' });
  // Drops the events of the setup, so the tests count only what they cause themselves.
  session.events.length = 0;
  return session;
}

describe('edits', () => {
  test('removing a step takes the tests of all that read from it, in one event', () => {
    const s = tested(['a', 'b<a', 'c<b', 'd<a', 'e']);
    // Puts d in mid-test before its source goes. The removal leaves it in `testing`, and so d is
    // missing from the affected steps below.
    begin(s.id, 'd');
    steps.removeStep(s.id, 'a', byOwner);
    expect(s.states()).toEqual({ a: 'demoted', b: 'proposed', c: 'proposed', d: 'testing', e: 'validated' });
    expect(s.step('c')?.lastTestRunId).toBeUndefined();
    // The first event is the start of d's test. After it the whole removal is one event: a itself,
    // and b and c as the 2 downstream steps.
    expect(s.events.slice(1)).toMatchObject([
      {
        payload: {
          affectedStepIds: ['a', 'b', 'c'],
          reason: 'step a removed; 2 downstream step(s) need retesting',
        },
      },
    ]);
    expect(steps.listPhysicalSteps(s.id).map(({ id }) => id)).toEqual(['b', 'c', 'd', 'e']);

    const now = { ...byOwner, expectedRevision: 1 };
    // The removal moved the revision from 0 to 1, so an edit that still expects 0 is refused.
    expect(() => steps.removeStep(s.id, 'e', byOwner)).toThrow('session revision 1 ≠ expected 0');
    expect(() => steps.removeStep(s.id, 'd', now)).toThrow('removeStep: invalid step state transition');
    // A removed step keeps its row, and with it its id.
    expect(() => steps.proposeStep(s.id, step('a'), now)).toThrow('already exists');
    // Removed steps count in the order too: a is at 0 and b at 1, so ordinal 2 puts f between b
    // and c.
    steps.proposeStep(s.id, step('f'), { ...now, ordinal: 2 });
    expect(Object.keys(s.states())).toEqual(['a', 'b', 'f', 'c', 'd', 'e']);
    sessions.transitionState(s.id, 'drafting', 'promoting', 'saving');
    // Expects the right revision, 2, so that the refusal can only come from the state of the
    // session.
    expect(() => steps.reviseStep(s.id, step('e'), { ...now, expectedRevision: 2 })).toThrow(
      'edits are not allowed',
    );
  });

  test('an accepted repair changes the step before its next test; a rejected one keeps the step', () => {
    const s = tested([step('a', { connectionId: 'old' }), 'b<a']);
    // The failure code given here is what the repair trace must name further down.
    begin(s.id, 'a')({ status: 'failed', errorMessage: 'no', failure: { code: 'quota' } });
    const patched = steps.applyRepairPatch(
      s.id,
      'a',
      { toolName: 'other', staticInputs: { n: 1 } },
      byOwner,
    ).step;
    expect(patched.physicalStepSnapshot).toMatchObject({
      toolName: 'other',
      staticInputs: { query: 'bids', n: 1 },
    });
    // The old connection belonged to the old tool, and does not carry over when the patch changes
    // the tool.
    expect(patched.physicalStepSnapshot?.connectionId).toBeUndefined();
    expect(patched.repairTrace).toMatchObject([{ originalTool: 'web_search', originalErrorCode: 'quota' }]);

    expect(begin(s.id, 'a')({ wasAfterRepair: true }).finalState).toBe('repaired');
    begin(s.id, 'b')();
    // Still revision 1: the two tests since the patch have not moved it. Turning the repair down
    // costs b its new pass as well, since b reads from a.
    steps.rejectRepair(s.id, 'a', { expectedRevision: 1 });
    expect(s.states()).toEqual({ a: 'proposed', b: 'proposed' });
  });
});

describe('tests', () => {
  // Each row holds a name, what happens during the test, and the state the late result must find
  // or leave. In the last row the newer run owns the step, so it stays in `testing`.
  test.each<[string, (s: ReturnType<typeof sessionWith>) => unknown, string]>([
    ['an edit elsewhere', (s) => sessions.updateObjective(s.id, 'Something else', 0), 'proposed'],
    ['its own edit', (s) => steps.reviseStep(s.id, step('a'), byOwner), 'proposed'],
    ['a rethink', (s) => s.set('a', { state: 'demoted' }), 'demoted'],
    ['a newer test', (s) => s.set('a', { lastTestRunId: 'newer' }), 'testing'],
  ])('a pass that %s overtook does not count', (_, overtake, finalState) => {
    const s = sessionWith(['a']);
    const end = begin(s.id, 'a');
    expect(() => begin(s.id, 'a')).toThrow('concurrent test rejected');
    overtake(s);
    // The late pass reports the state of the step and not its own success, and leaves no proof
    // behind.
    expect(end()).toEqual({ finalState, invalidated: true });
    expect(s.step('a')).toMatchObject({ state: finalState, validationTier: 'untested' });
  });

  test('a session that a refused save left ready is reopened for testing', () => {
    const s = sessionWith(['a']);
    sessions.transitionState(s.id, 'drafting', 'ready', 'refused');
    // Only `drafting` and `awaiting_repair` let a test start, so `ready` is refused until the
    // session is reopened.
    expect(() => begin(s.id, 'a')).toThrow('testStep requires drafting');
    sessions.reopenForTesting(s.id);
    begin(s.id, 'a')({ status: 'failed' });
    expect(s.step('a')?.consecutiveFailureCount).toBe(1);
    // A pass sets the count of failures in a row from 1 back to 0, even when it was mocked.
    begin(s.id, 'a')({ mocked: true, costUsd: 0.2 });
    expect(s.step('a')).toMatchObject({
      validationTier: 'mocked',
      consecutiveFailureCount: 0,
      lastTestCostUsd: 0.2,
    });
  });

  test('only a step that writes, and is not blocked, can be accepted untested', () => {
    const s = sessionWith(['a', 'b<a', 'c<a']);
    const skip = (stepId: string, effect: string) =>
      steps.recordAcknowledgedSkip({
        sessionId: s.id,
        stepId,
        expectedRevision: 0,
        sideEffectClassifier: () => effect,
      });
    s.set('c', { state: 'demoted' });
    // Of these four only b can be blocked: a is the root, c is demoted and may not move there, and
    // `gone` has no row.
    const all = { sessionId: s.id, stepIds: ['a', 'b', 'c', 'gone'] };
    expect(steps.markBlockedOnUpstream({ ...all, rootStepId: 'a', reason: 'empty' }).blockedStepIds).toEqual([
      'b',
    ]);
    // The effect of the tool is checked before the state, so a read is refused for being a read
    // although b is blocked as well.
    expect(() => skip('b', 'read')).toThrow('just run the test');
    expect(() => skip('b', 'write')).toThrow('invalid step state transition');
    expect(steps.clearBlockedOnUpstream(all).clearedStepIds).toEqual(['b']);
    skip('b', 'write');
    expect(s.step('b')).toMatchObject({ state: 'validated', lastTestStatus: 'acknowledged_skip' });
    // Blocking, clearing and skipping are not edits. The revision stays 0, which is why each
    // `skip` can expect 0.
    expect(s.read().revision).toBe(0);
  });
});

describe('doubts', () => {
  test('an outage flags the steps of its connection, and does not hide an edit of the goal', () => {
    // Step a belongs to c1 by its connection and b by the name of its tool. Step c has no tie to
    // it.
    const s = tested([step('a', { connectionId: 'c1' }), step('b', { toolName: 'mcp_c1_send' }), 'c']);
    const reasons = () => steps.list(s.id).map(({ staleReason }) => staleReason);
    const health = (healthy: boolean) => steps.recordIntegrationHealthChange(s.id, 'c1', healthy);
    health(false);
    expect(reasons()).toEqual(['integration_health', 'integration_health', undefined]);
    expect(s.events).toHaveLength(1);
    expect(health(true)).toEqual({ affected: 2 });

    sessions.updateObjective(s.id, 'Something else', 0);
    health(false);
    health(true);
    // The edited goal is the stronger doubt: an outage does not replace it, and the recovery does
    // not lift it.
    expect(reasons()).toEqual(['goal_edited', 'goal_edited', 'goal_edited']);
    expect(s.step('a')?.lastOutputHash).toBeUndefined();
    steps.clearStale(s.id, 'a', 1);
    // Clearing the doubt keeps the earlier pass, yet counts as an edit: the revision goes from 1
    // to 2.
    expect([reasons()[0], s.step('a')?.state, s.read().revision]).toEqual([undefined, 'validated', 2]);
  });

  const error = makeError('tool_unresolved', 'No such tool.', { stepId: 'a' });

  test('compile errors are charged to their step until a compile finds none', () => {
    const s = tested(['a', 'b']);
    steps.applySemanticDiagnostics(s.id, { errors: [error] });
    steps.recordFixAttempt(s.id, 'a');
    expect(s.step('a')).toMatchObject({
      blockingErrorIds: [error.errorId],
      staleReason: 'compile_errors_appeared',
    });
    expect(s.read().compileDiagnostics?.missingTools).toEqual([{ stepId: 'a', toolName: '' }]);
    // A compile without errors lifts the charge and also starts the count of fix attempts again,
    // from 1 to 0.
    steps.applySemanticDiagnostics(s.id, { errors: [] });
    expect(s.step('a')).toMatchObject({ blockingErrorIds: [], compileFixAttempts: 0 });
    expect(s.step('a')?.staleReason).toBeUndefined();
  });

  test('a compile settles each repair attempt once', () => {
    const s = sessionWith(['a']);
    const ask = (id: string) =>
      createRepairAttempt(s.id, { scope: 'step', targetErrorIds: [id], targetStepIds: ['a'] });
    const { attemptId } = ask('mended');
    ask(error.errorId);
    // Only the second error is still there, so `mended` counts as fixed and the other as still
    // failing. The `failAttempt` that follows comes too late to change the first.
    reconcileAttempts(s.id, [error.errorId], new Set());
    failAttempt(s.id, attemptId, 'too late');
    failAttempt(s.id, ask('x').attemptId, 'no planner');
    ask('x');
    // Error x remains, but step a is in the set, so the attempt ends as `needs_input` and not as
    // `still_failing`.
    reconcileAttempts(s.id, ['x'], new Set(['a']));
    const ends = s.events.flatMap((event) =>
      event.type === 'compile_repair_resolved' ? event.payload.status : [],
    );
    expect(ends).toEqual(['fixed', 'still_failing', 'failed_to_start', 'needs_input']);
  });
});
