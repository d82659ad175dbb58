/*
 * Turns a stored authoring session and its step rows into one agenda: a phase, a status, a short
 * summary and the actions suggested next. computeAuthoringAgenda settles finished, compiling and
 * unmaterialized sessions first. For the rest derivePhase picks the phase, collectStaleArtifacts
 * lists what later edits have outdated, and nextMove combines both into a move, which
 * moveTowardsSaving supplies once the plan has compiled. The order of the checks is their
 * precedence, so moving one changes which advice wins. A session or step read that throws is
 * logged and weakens the answer instead of failing the caller.
 */
import type { ReadinessDecision } from '#shared/schemas/promoteReadiness.ts';
import { createLogger } from '#main/log/index.ts';
import type {
  AuthoringAction,
  AuthoringAgenda,
  AuthoringAgendaStaleArtifact,
} from '#shared/schemas/authoringAgenda.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { AuthoringPhase } from '#shared/schemas/authoringState.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import { compileQuestionAudience } from '#shared/schemas/compileQuestion.ts';
import { getById } from '../sessions/sessionRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { readinessOf } from './toolAnswers.ts';

const log = createLogger('authoring-agenda');

const MAX_SUMMARY_CHARS = 280;

/**
 * A stale reason without an entry here marks nothing as stale; collectStaleArtifacts drops the
 * undefined that the lookup then gives.
 */
const STALE_BY_REASON: Partial<Record<string, AuthoringAgendaStaleArtifact>> = {
  requirements_edited: 'requirements',
  goal_edited: 'semantic_plan',
  compile_errors_appeared: 'compile_result',
};

/**
 * computeAuthoringAgenda returns the two excluded phases itself, so derivePhase and nextMove need
 * no branch for them.
 */
type WorkingPhase = Exclude<AuthoringPhase, 'compiling' | 'complete'>;
/**
 * Only status and summary are required, because agenda supplies empty lists for whatever a move
 * leaves out.
 */
type Move = Pick<AuthoringAgenda, 'status' | 'summary'> & Partial<AuthoringAgenda>;

const move = (status: Move['status'], summary: string, ...suggestedActions: AuthoringAction[]): Move => ({
  status,
  summary,
  suggestedActions,
});

/**
 * The defaults stand before the spread so that the lists of a move win over them. The summary is
 * taken out of the rest first; otherwise the spread would put the uncut text back.
 */
function agenda(phase: AuthoringPhase, { summary, ...rest }: Move): AuthoringAgenda {
  // A summary of 280 characters passes unchanged. One of 281 is cut to 279, loses trailing spaces
  // and gains the one-character ellipsis, so the result stays within the limit.
  const isLong = summary.length > MAX_SUMMARY_CHARS;
  return {
    phase,
    summary: isLong ? `${summary.slice(0, MAX_SUMMARY_CHARS - 1).trimEnd()}…` : summary,
    suggestedActions: [],
    staleArtifacts: [],
    completionReasons: [],
    ...rest,
  };
}

/**
 * Catches what read throws synchronously; the rejection of a returned promise would pass by it.
 */
function tolerantly<Value>(read: () => Value, sessionId: string, warning: string): Value | undefined {
  try {
    return read();
  } catch (err) {
    log.warn({ err, sessionId }, warning);
    return undefined;
  }
}

/** Where the session stands, and what the planner may do next. */
export function computeAuthoringAgenda(id: string): AuthoringAgenda | undefined {
  const session = tolerantly(() => getById(id), id, 'computeAuthoringAgenda: session lookup failed');
  // The optional chaining sends a failed lookup and a session of another mode out by the same
  // exit.
  if (session?.authoringMode !== 'semantic_ir') return undefined;
  const { state, semanticCompileResult: result } = session;
  // Tested before the active compile, so a compile id left on a promoted or abandoned session
  // cannot make it look busy.
  if (state === 'promoted' || state === 'abandoned') {
    const summary =
      state === 'promoted'
        ? 'Playbook promoted; authoring session is complete.'
        : 'Authoring session abandoned.';
    return agenda('complete', { status: 'complete', summary, completionReasons: [state] });
  }
  if (session.activeCompileSessionId) {
    return agenda('compiling', {
      status: 'waiting_for_user',
      summary:
        'Compile Agent session in flight — drives steps to candidate then surfaces each for user review. Planner should remain quiet until it pages back.',
    });
  }

  // A failed read counts as an empty list, and staleness is then judged from the session alone.
  const steps =
    tolerantly(() => stepStateService.list(id), id, 'computeAuthoringAgenda: step list failed') ?? [];
  const staleArtifacts = collectStaleArtifacts(session, steps);
  // Demoted rows do not count, so a session that has only those is treated like one without rows.
  // The block below also needs a physical plan with at least one step; a compiled result without
  // any goes on to derivePhase.
  const hasLiveSteps = steps.some((step) => step.state !== 'demoted');
  if (result?.status === 'compiled' && result.physicalPlan?.steps.length && !hasLiveSteps) {
    return agenda('compiled', {
      status: 'blocked',
      summary:
        'Compile succeeded but no step rows were materialized. Call propose_semantic_plan again to retry materialization, or surface the issue to the user.',
      suggestedActions: ['propose_semantic_plan', 'ask_user'],
      staleArtifacts,
      completionReasons: ['compiled_unmaterialized'],
    });
  }
  const phase = derivePhase(session);
  return agenda(phase, { ...nextMove(phase, session, staleArtifacts), staleArtifacts });
}

/**
 * The checks run from the earliest thing that can be missing to the latest, and the first that
 * applies names the phase. A compiled plan with no rehearsal status yields "compiled", with
 * "passed" it yields "readiness", and with "running", "failed" or "stale" it yields "rehearsing".
 */
function derivePhase(session: AuthoringSession): WorkingPhase {
  const { semanticPlan, semanticCompileResult: result, chainRehearsalStatus = 'not_run' } = session;
  if (!semanticPlan) return 'requirements';
  if (!result || result.status === 'blocked') return 'semantic_plan';
  if (result.status === 'needs_input') return 'compile_questions';
  if (chainRehearsalStatus === 'not_run') return 'compiled';
  return chainRehearsalStatus === 'passed' ? 'readiness' : 'rehearsing';
}

function collectStaleArtifacts(
  session: AuthoringSession,
  steps: readonly AuthoringStepStateRecord[],
): AuthoringAgendaStaleArtifact[] {
  const { chainRehearsalStatus: status, chainRehearsalRevision: rehearsed, revision } = session;
  // flatMap keeps a found artifact as one element and lets the empty array vanish, while the set
  // merges steps that share a reason.
  const stale = new Set(
    steps.flatMap(({ staleReason }) => (staleReason && STALE_BY_REASON[staleReason]) || []),
  );
  if (session.semanticPlan && !session.semanticCompileResult) stale.add('compile_result');
  // An ended rehearsal speaks for the revision that it ran on: passed at revision 7 is stale once
  // the session is at 8. A running one is not compared, nor is one without a recorded revision.
  const hasEnded = status === 'passed' || status === 'failed';
  if (status === 'stale' || (hasEnded && rehearsed !== undefined && rehearsed !== revision)) {
    stale.add('rehearsal_evidence');
  }
  // Readiness rests on the other artifacts, so it goes stale with the first of them. No entry
  // above adds it to the set, so it cannot appear twice.
  return stale.size > 0 ? [...stale, 'readiness'] : [];
}

function nextMove(
  phase: WorkingPhase,
  { id, semanticCompileResult: result, pendingStageGate, chainRehearsalStatus }: AuthoringSession,
  stale: readonly AuthoringAgendaStaleArtifact[],
): Move {
  // An unconfirmed draft outranks every phase, and this is the only move that sets requiredAction.
  if (pendingStageGate === 'draft') {
    const summary =
      'The draft is not confirmed. Show it with ask_user as a confirmation, then call compile_semantic_plan.';
    return { ...move('continue', summary, 'ask_user', 'propose_semantic_plan'), requiredAction: 'ask_user' };
  }
  if (phase === 'requirements') {
    const summary = 'There is no plan yet. Ask what only the owner can know, then propose one.';
    return move('continue', summary, 'propose_semantic_plan', 'ask_user');
  }
  if (phase === 'semantic_plan') {
    if (!result) return move('continue', 'The plan is not compiled yet. Call compile_semantic_plan.');
    // Only the first hard error is quoted. If there is none, the summary ends after the general
    // sentence.
    const first = result.errors.find(({ severity }) => severity === 'hard');
    const summary = `The compile is blocked; revise the operation at fault. ${first?.message ?? ''}`;
    return move('continue', summary, 'propose_semantic_plan', 'revise_requirements', 'ask_user');
  }
  if (phase === 'compile_questions') {
    // A question that the planner can settle goes first, so the owner is asked only when no such
    // question is left.
    const own = result?.questions.find((question) => compileQuestionAudience(question) === 'planner');
    if (own) return move('continue', `Change the plan: ${own.prompt}`, 'propose_semantic_plan');
    const summary = `The compiler needs the owner's answer: ${result?.questions[0]?.prompt ?? ''}`;
    return move('waiting_for_user', summary, 'ask_user', 'answer_compile_question');
  }
  if (chainRehearsalStatus === 'running')
    return move('waiting_for_user', 'A rehearsal is running. Wait for its end.');

  // This can be undefined, and the phase then decides through byPhase below.
  const readiness = readinessOf(id, 'computeAuthoringAgenda: readiness failed');
  const isStale = stale.includes('rehearsal_evidence');
  // A failure counts only for the plan as it stands. One from an older revision falls through, so
  // that a new rehearsal can be suggested instead of a repair.
  if (chainRehearsalStatus === 'failed' && !isStale) {
    const summary = 'The rehearsal failed. Read get_rehearsal_result and revise the operation at fault.';
    return move('continue', summary, 'run_chain_rehearsal', 'mock_side_effect_step', 'ask_user');
  }
  // The fallback when readiness gives no recommendation: a compiled plan leads to start_build,
  // outdated evidence to run_rehearsal, and a pass at the current revision to promote.
  const byPhase = phase === 'compiled' ? 'start_build' : isStale ? 'run_rehearsal' : 'promote';
  return moveTowardsSaving(readiness?.recommendedNextAction ?? byPhase, readiness?.reasonCodes ?? []);
}

/**
 * There is no default case, so with strict checks TypeScript reports a recommended action that is
 * added to the schema but not handled here. The reasons matter only to fix_blockers, which passes
 * on the first four.
 */
function moveTowardsSaving(
  next: ReadinessDecision['recommendedNextAction'],
  reasons: readonly string[],
): Move {
  switch (next) {
    case 'start_build':
      return move(
        'continue',
        'The plan has compiled. Its test begins by itself when your turn ends.',
        'suggest_start_compile',
      );
    case 'run_rehearsal':
      return move('waiting_for_user', 'The plan as it stands has not been rehearsed.', 'run_chain_rehearsal');
    case 'promote':
      return move(
        'waiting_for_user',
        'The playbook is ready, and the owner can save it.',
        'promote_playbook',
      );
    case 'save_draft':
      return move(
        'waiting_for_user',
        'The playbook can be saved, but only as a draft.',
        'save_anyway',
        'ask_user',
      );
    case 'answer_questions':
      return move('waiting_for_user', 'Questions are open.', 'ask_user', 'answer_compile_question');
    case 'fix_blockers':
      return {
        ...move('blocked', 'The playbook cannot be saved as it is.', 'propose_semantic_plan', 'ask_user'),
        completionReasons: reasons.slice(0, 4),
      };
  }
}
