/*
 * Runs a critic over a semantic plan in the background and adds its findings to the session's
 * stored compile result. `startCritique` returns at once; when the review ends with issues, the
 * merge polls for a stored result and writes only if the session is still open and holds the same
 * plan. Two module-level sets carry the state: the sessions already critiqued, and the abort
 * controllers of reviews still running, which `stopCritiques` signals.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { getAuthoringFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { planCritic } from '#main/plans/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import { OPEN_STATES, type AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { semanticPlanFingerprint, setSemanticCompileResult } from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';

const log = createLogger('propose-semantic-plan');

const MAX_CRITIQUED_SESSIONS = 1000;
/**
 * Twenty attempts with nineteen pauses of 50 ms between them wait a little under a second.
 */
const MERGE_ATTEMPTS = 20;
const MERGE_PAUSE_MS = 50;

const critiquedSessions = new Set<string>();
const running = new Set<AbortController>();

/**
 * At the cap the whole set is emptied, which bounds memory at the price that an earlier session
 * may be critiqued once more.
 */
function recordCritiquedSession(sessionId: string): void {
  if (critiquedSessions.size >= MAX_CRITIQUED_SESSIONS) {
    log.info({ size: critiquedSessions.size }, 'critiquedSessions cap reached — clearing');
    critiquedSessions.clear();
  }
  critiquedSessions.add(sessionId);
}

/**
 * A failed read counts as no session yet, so the merge tries again instead of giving up.
 */
function readSession(sessionId: string): AuthoringSession | undefined {
  try {
    return getById(sessionId);
  } catch {
    return undefined;
  }
}

/** Findings about a plan that has been changed since would send the planner after faults that are gone. */
async function mergeAsyncCriticFindings(
  sessionId: string,
  issues: readonly object[],
  reviewed: SemanticPlan,
): Promise<void> {
  for (let attempt = 0; attempt < MERGE_ATTEMPTS; attempt++) {
    if (attempt > 0) await sleep(MERGE_PAUSE_MS);
    const session = readSession(sessionId);
    // The review can finish before a compile result has been stored, so a missing one means wait,
    // whereas a changed plan or closed session below ends the merge.
    if (!session?.semanticCompileResult) continue;
    const { state, semanticPlan, semanticCompileResult } = session;
    const isSame =
      semanticPlan && semanticPlanFingerprint(semanticPlan) === semanticPlanFingerprint(reviewed);
    if (!isSame || !OPEN_STATES.includes(state)) return;
    const criticFindings = issues.map((issue) => ({ ...issue }));
    return setSemanticCompileResult(sessionId, { ...semanticCompileResult, criticFindings });
  }
  log.warn({ sessionId }, 'async critic findings dropped — no persisted compile result to merge into');
}

/** Once for a session, and in the background: the planner's turn does not wait for it. */
export function startCritique(
  sessionId: string,
  subject: { workspaceId: string; plan: SemanticPlan; requirements: AuthoringRequirements },
): void {
  const { workspaceId, plan, requirements } = subject;
  if (critiquedSessions.has(sessionId) || !getAuthoringFlag(workspaceId, 'compile.semantic_critic')) return;
  // Recorded before the review starts, so a second call during it does nothing. A review that
  // fails is not repeated either. With the flag off nothing is recorded, and a later call can
  // still start one.
  recordCritiquedSession(sessionId);
  const critique = new AbortController();
  const { signal } = critique;
  running.add(critique);
  void planCritic
    .reviewSemantic({ workspaceId, plan, requirements, signal })
    .then(async ({ issues }) => {
      if (issues.length > 0 && !signal.aborted) await mergeAsyncCriticFindings(sessionId, issues, plan);
    })
    .catch((err: unknown) => log.warn({ err, sessionId }, 'the critique of a plan failed (non-fatal)'))
    .finally(() => running.delete(critique));
}

export function stopCritiques(): void {
  for (const critique of running) critique.abort();
}
