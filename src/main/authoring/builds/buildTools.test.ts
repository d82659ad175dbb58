import { expect, test } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import { cancelCompileSession } from '../buildState/endings.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { draftToReview, find, send, until, useBuilds } from './builds.fixture.ts';
import { buildPlaybook, buildStep, getBuildStatus } from './buildTools.ts';
import { requestCompileRepair } from './repairDirective.ts';

const world = useBuilds();
useModelStandIns({ answer: world.answer });

const errorOf = (rest: Partial<CompilationError>): CompilationError => ({
  code: 'required_input_unwired',
  errorId: 'e1',
  stepId: 'a',
  message: 'No query.',
  severity: 'hard',
  predictedConsequence: 'It fails.',
  overridable: false,
  ...rest,
});

test('a step that is built reports itself, and only to its own session', async () => {
  const draft = draftToReview([send('a'), find('b')]);
  // Not awaited: the build waits for the owner's review, which this test gives further down, so
  // awaiting here would hold the test until the cap.
  const result = buildStep({ stepId: 'a', mock: false }, draft.caller);
  const compileSessionId = draft.buildId();
  expect(getBuildStatus({ stepId: 'a' }, draft.caller)).toMatchObject({ status: 'running_in_background' });
  expect((await buildPlaybook({}, draft.caller)).recommendedChange).toMatchObject({
    reason: expect.stringMatching(/^Another build/),
  });
  await draft.review('accept');
  expect(await result).toMatchObject({ ok: true, status: 'mocked', attempts: 1 });
  // The send was mocked, so the real tool received nothing, and building one step left its
  // neighbour untouched.
  expect([world.sent, draft.states().b]).toEqual([[], 'proposed']);
  expect(draft.chat()).not.toContain('The test has ended');
  expect(getBuildStatus({ compileSessionId }, draft.caller)).toMatchObject({ status: 'mocked' });
  // The id is real but the caller belongs to another draft, so the answer is the same as for an
  // unknown build.
  expect(getBuildStatus({ compileSessionId }, draftToReview().caller)).toMatchObject({
    ok: false,
    compileSessionId: '',
  });

  // Step `a` passed in the earlier build and so counts 0 attempts in this one, while `b` is tested
  // now and counts 1.
  const rest = buildPlaybook({}, draft.caller);
  await draft.review('accept');
  expect(await rest).toMatchObject({ status: 'completed', stepResults: [{ attempts: 0 }, { attempts: 1 }] });
});

test('nothing is built of a draft that the owner has not confirmed', async () => {
  const draft = draftToReview([find('a')], { paced: true });
  const refusal = { ok: false, recommendedChange: { kind: 'ask_user' } };
  expect(await buildStep({ stepId: 'a' }, draft.caller)).toMatchObject(refusal);
  const compiled = { status: 'compiled' as const, decisions: [], questions: [], errors: [] };
  // With a compile result in place, the pending draft gate alone must still be enough to refuse
  // the build.
  authoringSessionService.setSemanticCompileResult(draft.id, compiled as never);
  authoringSessionService.setPendingStageGate(draft.id, 'draft');
  expect(await buildPlaybook({}, draft.caller)).toMatchObject(refusal);
  expect(draft.build()).toBeNull();
});

test.each<[Partial<CompilationError>, object]>([
  [{}, { failureClass: 'wiring', recommendedChange: { kind: 'revise_step', target: 'tool_binding' } }],
  [{ code: 'tool_unresolved' }, { status: 'needs_input', failureClass: 'ambiguous' }],
  [{ code: 'side_effect_policy_violation', policyReason: 'forbid' }, { failureClass: 'invariant' }],
  [
    { code: 'side_effect_policy_violation', policyReason: 'external_send_not_allowed' },
    { recommendedChange: { kind: 'retry_with_input', inputField: 'side_effect_consent' } },
  ],
])("the planner's turn is let go when the build needs it, with whose move %j is", async (error, expected) => {
  const draft = draftToReview([find('a', 'broken')]);
  stepStateService.applySemanticDiagnostics(draft.id, { errors: [errorOf(error)] });
  const build = () => buildStep({ stepId: 'a' }, { ...draft.caller, holdsPlannerTurn: true });
  expect(await build()).toMatchObject({ ok: false, ...expected });
  // The first build still waits for the planner and holds the session, so it has to end before the
  // same step can be built again. The repeated failure is then what trips the loop breaker.
  cancelCompileSession(draft.buildId(), 'stop');
  expect(await build()).toMatchObject({ loopDetected: true, recommendedChange: { kind: 'ask_user' } });
});

test('a request for a repair reaches the planner with the errors and their steps', async () => {
  const draft = draftToReview([find('a')]);
  stepStateService.applySemanticDiagnostics(draft.id, { errors: [errorOf({}), errorOf({ errorId: 'e2' })] });
  const request = (errorIds: string[]) =>
    requestCompileRepair({ authoringSessionId: draft.id, scope: 'step', errorIds });
  // A request fails when none of its errors is left, but one that is partly out of date goes on
  // with the errors that remain.
  await expect(request(['gone'])).rejects.toThrow('no longer in the plan');
  expect(await request(['e1', 'gone'])).toMatchObject({ targetErrorIds: ['e1'], targetStepIds: ['a'] });
  await until(() =>
    expect(draft.chat()).toMatch(/\(attempt 1\).*`e1`.*Fix guidance.*### Step `a`.*Noted\./s),
  );
  expect(draft.chat()).not.toContain('`e2`');
});
