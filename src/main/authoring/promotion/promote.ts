/*
 * Turns an authoring session into a playbook while holding a lease on it. The state is checked
 * first, then the lease is taken, the steps are compiled, a readiness snapshot is made and the
 * commit is attempted. Expected obstacles come back as refusals, while unexpected errors are
 * logged and thrown on. Whatever the outcome, the lease is released, and the terminal hooks and
 * the trigger sync run only after a successful commit.
 */
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { PromoteReadiness, PromoteResult } from '#shared/schemas/promoteReadiness.ts';
import { writeAndPublish } from '../events/eventLog.ts';
import { compileDraft } from '../rehearsal/draftedPlaybook.ts';
import { buildPromoteReadiness } from '../rehearsal/readiness.ts';
import { runSessionTerminalHooks } from '../sessions/lifecycle.ts';
import { getById } from '../sessions/sessionRows.ts';
import { writeDiagnosticsInTx } from '../steps/diagnostics.ts';
import { listPhysicalSteps } from '../steps/stepRows.ts';
import type { SubgraphCompileResult } from '../subgraph/compileStepSubgraph.ts';
import { commitPromote, refuse, syncPendingTriggers, type PromoteInput } from './commitPromote.ts';
import { acquirePromoteLease, releasePromoteLease } from './lease.ts';

const log = createLogger('authoring-promote');

const IN_FLIGHT = 'another promote is in flight for this session';
const SCHEDULE_WAITS = 'Saved, but its schedule could not be started. It starts the next time Tavrin does.';

/**
 * Tells apart a session that has a compiled semantic plan but no step rows, where recompiling
 * helps, from one with no steps at all.
 */
function whyNoSteps({ authoringMode, semanticCompileResult: result }: AuthoringSession): string {
  return authoringMode === 'semantic_ir' && result?.status === 'compiled' && result.physicalPlan?.steps.length
    ? 'compiled semantic plan has not been materialized into authoring step rows; recompile the plan or retry'
    : 'no steps to promote — author at least one step first';
}

function writeDiagnosticsAndReleaseLease(
  sessionId: string,
  leaseOwner: string,
  result: SubgraphCompileResult,
) {
  // The release is given this write's queue, so its state change goes out together with the
  // diagnostics. The release in promoteAuthoringSession then finds no lease and records nothing
  // more.
  writeAndPublish((tx, queue) => {
    writeDiagnosticsInTx(tx, sessionId, result);
    releasePromoteLease(sessionId, leaseOwner, queue);
  });
}

/**
 * The snapshot is an extra: when it cannot be built, the promotion goes on with undefined in its
 * place.
 */
function snapshotReadiness(sessionId: string): PromoteReadiness | undefined {
  try {
    return buildPromoteReadiness(sessionId);
  } catch (err) {
    log.warn({ err, sessionId }, 'readiness snapshot failed at promote (non-fatal)');
    return undefined;
  }
}

function promoteUnderLease(
  session: AuthoringSession,
  lease: { leaseOwner: string; revisionAtStart: number },
  input: PromoteInput,
): PromoteResult {
  const steps = listPhysicalSteps(session.id);
  if (steps.length === 0) return refuse('PROMOTE_PREPARE_FAILED', whyNoSteps(session));
  const compiled = compileDraft(session, steps);
  // Only hard errors block. Compile errors of any other severity let the promotion through.
  const errors = compiled.errors.filter(({ severity }) => severity === 'hard');
  if (errors.length > 0) {
    writeDiagnosticsAndReleaseLease(session.id, lease.leaseOwner, compiled);
    const message = `compile blocked by ${errors.length} error(s); fix and retry`;
    return { ...refuse('PROMOTE_PREPARE_FAILED', message), errors };
  }
  const readinessSnapshot = snapshotReadiness(session.id);
  return commitPromote({ session, ...lease, compiledPlan: compiled.physicalPlan, readinessSnapshot, input });
}

/** Saves a draft as a playbook; a fork updates its own. A refusal leaves the session `ready`. */
export function promoteAuthoringSession(input: PromoteInput): PromoteResult {
  const session = getById(input.authoringSessionId);
  const { id: sessionId, state } = session;
  // Answers the plain cases before anything is written. The state may still change before the
  // lease is taken, so acquirePromoteLease checks it again.
  if (state === 'promoting') return refuse('PROMOTE_LEASE_HELD', IN_FLIGHT);
  if (state !== 'drafting' && state !== 'ready') {
    return refuse(
      'INVALID_SESSION_STATE',
      state === 'awaiting_repair'
        ? 'session has unresolved repair pending; resolve before promoting'
        : `session is ${state}; promote requires drafting or ready`,
    );
  }
  // A new id for each attempt, so that one attempt can never release the lease of another on the
  // same session.
  const leaseOwner = generateId();
  const lease = acquirePromoteLease(sessionId, leaseOwner);
  if (!lease) return refuse('PROMOTE_LEASE_HELD', IN_FLIGHT);

  let result: PromoteResult;
  // The release sits in `finally` because refusals and thrown errors must both free the session.
  // Otherwise it would stay in `promoting` until the lease ran out.
  try {
    result = promoteUnderLease(session, { leaseOwner, ...lease }, input);
  } catch (err) {
    log.error({ err, sessionId }, 'promote prepare phase threw');
    throw err;
  } finally {
    // After a commit the lease is gone, and this changes nothing.
    releasePromoteLease(sessionId, leaseOwner);
  }
  if (!result.ok) return result;
  runSessionTerminalHooks(sessionId);
  // The playbook is already saved here, so a failed trigger sync only adds a warning to a
  // successful result.
  return syncPendingTriggers() ? result : { scheduleWarning: SCHEDULE_WAITS, ...result };
}
