import { ServiceError } from '#main/lib/index.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { getCompileSession } from '../buildState/compileSessions.ts';
import { getById } from '../sessions/sessionRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';

/** A session as the editors of its graph and of its steps need it. */
export function readEditedDraft(sessionId: string, workspaceId: string) {
  const session = getById(sessionId);
  if (session.workspaceId !== workspaceId)
    throw new ServiceError('NOT_FOUND', 'Session not found in workspace');
  const steps = stepStateService.list(sessionId).filter(({ state }) => state !== 'demoted');
  const isTesting = steps.some(({ state }) => state === 'testing');
  const build = session.activeCompileSessionId
    ? getCompileSession(session.activeCompileSessionId)
    : undefined;
  const asksOwner = build?.state === 'awaiting_review' || build?.state === 'awaiting_user_decision';
  return {
    session,
    steps,
    isClosed: !OPEN_STATES.includes(session.state),
    isBusy: session.activeCompileSessionId !== null || isTesting,
    /** The build offers the owner to edit this step, and stands still meanwhile. */
    askedStepId: asksOwner && !isTesting ? build.currentStepId : undefined,
  };
}

export type EditedDraft = ReturnType<typeof readEditedDraft>;

/** Runs work whose errors are sentences for the owner. */
export function refusingErrors<Result>(fallback: string, work: () => Result): Result {
  try {
    return work();
  } catch (err) {
    throw new ServiceError('BAD_REQUEST', (err instanceof Error && err.message) || fallback);
  }
}
