/*
 * Applies an owner's decisions to a build: cancelling it, answering the review of a step, or
 * answering once convergence has halted. Each entry point loads the build and checks its
 * workspace, and the two step decisions also check the build's state and current step, all before
 * anything is written. The step itself is then confirmed, skipped or revised, and only after that
 * is the waiting build woken or moved on. A decision that ends the build cancels it and returns
 * early.
 */
import { badRequest, refusal, ServiceError } from '#main/lib/index.ts';
import type { CompileSession } from '#shared/schemas/compileSession.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { getCompileSession } from '../buildState/compileSessions.ts';
import { cancelCompileSession } from '../buildState/endings.ts';
import { appendResolution } from '../buildState/escalationLog.ts';
import { resolveStepReviewWake, transitionAfterConvergence, type ReviewAnswer } from '../buildState/gates.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { markUserConfirmed } from '../stepTests/confirmation.ts';
import { acknowledgeSkip } from '../stepTests/ownerDecisions.ts';
import { log } from './buildRun.ts';

interface OfBuild {
  workspaceId: string;
  compileSessionId: string;
}

interface Decision extends OfBuild {
  stepId: string;
  expectedRevision?: number | undefined;
  editedStep?: PhysicalStep | undefined;
  note?: string | undefined;
}

function requireBuild({ compileSessionId, workspaceId }: OfBuild): CompileSession {
  const build = getCompileSession(compileSessionId);
  if (!build) throw new ServiceError('NOT_FOUND', 'compile session not found');
  // A build of another workspace is answered with the same NOT_FOUND code as an unknown id.
  if (build.workspaceId !== workspaceId)
    throw new ServiceError('NOT_FOUND', 'compile session not in workspace');
  return build;
}

/** Answers the authoring session. A late click on one step's card must not decide about the next. */
function requireWaiting(input: Decision, expected: CompileSession['state'], what: string): string {
  // The authoring session id goes back to the callers because the step state is kept under it,
  // whereas the build is addressed by its compile session id.
  const { state, currentStepId, authoringSessionId } = requireBuild(input);
  if (state !== expected) throw refusal(`compile session is not awaiting ${what} (current state: ${state})`);
  if (currentStepId !== input.stepId)
    throw refusal('The build has moved on to another step. Look at that one.');
  return authoringSessionId;
}

function skip(authoringSessionId: string, { stepId, expectedRevision }: Decision): void {
  // Compared with undefined and not tested for truth, so that revision 0 counts as given.
  if (expectedRevision === undefined) throw badRequest('skip requires expectedRevision');
  acknowledgeSkip({ authoringSessionId, stepId, expectedRevision });
}

function edit(sessionId: string, { stepId, editedStep, expectedRevision }: Decision): void {
  if (!editedStep || expectedRevision === undefined)
    throw badRequest('edit requires editedStep and expectedRevision');
  // reviseStep gets no separate step id, so an edited step with a different id would change a step
  // other than the one that requireWaiting has checked.
  if (editedStep.id !== stepId) throw badRequest(`The edited step must be step ${stepId}.`);
  stepStateService.reviseStep(sessionId, editedStep, { expectedRevision, proposedBy: 'user_edit' });
}

export function cancelBuild(input: OfBuild & { reason: string }): void {
  cancelCompileSession(requireBuild(input).id, input.reason);
}

export function resolveStepReview(
  input: Decision & ReviewAnswer & { runId?: string | undefined; outputHash?: string | undefined },
): { ok: true } {
  const { compileSessionId, stepId, decision, runId, outputHash, expectedRevision, note } = input;
  const authoringSessionId = requireWaiting(input, 'awaiting_review', 'review');
  // Ends the whole build and returns before the wake and the event below, so no
  // compile_step_resolved is published for it.
  if (decision === 'rethink') {
    cancelCompileSession(compileSessionId, 'user requested rethink');
    return { ok: true };
  }
  if (decision === 'accept') {
    // These tie the acceptance to one run, its output and one revision of the step. An empty runId
    // or outputHash counts as missing.
    if (!runId || !outputHash || expectedRevision === undefined) {
      throw badRequest('accept requires runId, outputHash, and expectedRevision');
    }
    const confirmed = markUserConfirmed({
      authoringSessionId,
      stepId,
      runId,
      outputHash,
      expectedRevision,
      note,
    });
    // A rejected confirmation comes back as a value. It has to become a throw here, or the build
    // would be woken as accepted.
    if (!confirmed.ok) throw refusal(confirmed.message);
  } else if (decision === 'skip') skip(authoringSessionId, input);
  else if (decision === 'edit') edit(authoringSessionId, input);

  // Comes after the step writes: when one of them throws, the build is not woken with an answer
  // that was never stored. A decision that is none of those above changes no step here and goes
  // straight to this call, with its alternativeId.
  resolveStepReviewWake({ compileSessionId, stepId, decision, note, alternativeId: input.alternativeId });
  // The answer has already been applied, so a failed lookup or publish is only logged. A throw
  // would report the whole decision as failed.
  try {
    const newStepState = stepStateService.find(authoringSessionId, stepId)?.state;
    recordAndPublish(authoringSessionId, 'compile_step_resolved', {
      compileSessionId,
      stepId,
      decision,
      newStepState,
    });
  } catch (err) {
    log.warn({ err, stepId }, 'compile_step_resolved emit failed (non-fatal)');
  }
  return { ok: true };
}

export function resolveConvergence(
  input: Decision & { decision: 'skip' | 'edit' | 'keep_trying' | 'cancel' },
): { ok: true } {
  const { compileSessionId, stepId, decision, note } = input;
  const authoringSessionId = requireWaiting(input, 'awaiting_user_decision', 'user decision');
  if (decision === 'cancel') {
    cancelCompileSession(compileSessionId, 'user cancelled after convergence halt');
    return { ok: true };
  }
  if (decision === 'skip') skip(authoringSessionId, input);
  else if (decision === 'edit') edit(authoringSessionId, input);
  // Cancel has returned above, so three decisions are left. With keep_trying the step is not
  // touched; only this log entry and the transition follow.
  const reason = { skip: 'user_skip', edit: 'user_edit', keep_trying: 'user_keep_trying' }[decision];
  appendResolution({ authoringSessionId, stepId, reason, note });
  transitionAfterConvergence(compileSessionId, stepId, decision);
  return { ok: true };
}
