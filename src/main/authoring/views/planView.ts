/*
 * Builds the screen's picture of one authoring session: its steps, inputs, output, open questions
 * and whatever waits for the user. The session is loaded once and handed to the helpers, which
 * write nothing. Steps come from the best source at hand, with step rows ahead of the compiled
 * plan and that ahead of the semantic plan. The chat gates, the current build and its escalations
 * are read behind a guard, so a failure there costs only that part, while an error from loading
 * the session, its readiness or its step rows reaches the caller.
 */
import { chatGateStore } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { selectDisplayCompileQuestions } from '#shared/schemas/compileQuestion.ts';
import type {
  CompileQuestionView,
  PendingInputEntry,
  PlanInputView,
  PlanOutputView,
  PlanStepView,
  PlanView,
} from '#shared/schemas/planView.ts';
import type { SessionRequirements } from '#shared/schemas/sessionRequirements.ts';
import { getCompileSession } from '../buildState/compileSessions.ts';
import { convergenceState } from '../buildState/escalationLog.ts';
import { isCompileBlockedByDraft } from '../pipeline/semanticCompile.ts';
import { buildPromoteReadiness } from '../rehearsal/readiness.ts';
import { getById } from '../sessions/sessionRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { fromCompiledPlan, fromSemanticPlan, fromValidatedSteps, withOperations } from './stepCards.ts';

const log = createLogger('plan-view');

/**
 * Sources are not mixed card by card: a single live row is enough for the rows to win, and the
 * semantic operations then add only gates and operation types. With three rows of which one is
 * demoted, two step cards come out. With all three demoted and a compiled plan stored, the list is
 * empty.
 */
function stepsView({ id, semanticPlan, semanticCompileResult }: AuthoringSession): PlanStepView[] {
  const rows = stepStateService.list(id);
  const operations = fromSemanticPlan(semanticPlan);
  const live = rows.filter(({ state }) => state !== 'demoted');
  if (live.length > 0) return withOperations(fromValidatedSteps(live), operations);
  const compiled = fromCompiledPlan(semanticCompileResult?.physicalPlan);
  if (compiled.length === 0) return operations;
  // Its steps were all removed, or cleared for a new draft: the stored plan must not bring them back.
  return rows.length > 0 ? [] : withOperations(compiled, operations);
}

/**
 * The test is on the type of the sample, not its truthiness, so 0 shows as "0" and false as
 * "false", while null, arrays and objects give no sample. An empty name falls back to "input".
 */
const inputsView = (requirements: SessionRequirements | undefined): PlanInputView[] =>
  (requirements?.inputs ?? []).map(({ name, description, sampleValue }) => ({
    name: name || 'input',
    ...(description && { description }),
    ...(['string', 'number', 'boolean'].includes(typeof sampleValue) && { sample: String(sampleValue) }),
  }));

/**
 * A session without requirements or destination counts as kind "none". The switch has no default
 * branch, so a new kind needs a case of its own here.
 */
function outputView(requirements: SessionRequirements | undefined): PlanOutputView {
  const { kind = 'none', target } = requirements?.outputDestination ?? {};
  const shape = requirements?.outputShape;
  const at = target ? ` · ${target}` : '';
  switch (kind) {
    case 'feed':
      return { kind, label: 'Your feed' };
    case 'email_recipient':
      return { kind, label: `Email${at}` };
    case 'slack_channel':
      return { kind, label: 'Slack' };
    case 'workspace_folder':
      return { kind, label: `Workspace${at}` };
    case 'none':
    case 'skipped':
      return {
        kind,
        label: shape && shape !== 'none' && shape !== 'skipped' ? `A ${shape}` : 'Your workspace',
      };
  }
}

/**
 * Feeds both the question list and the pending entries of planView, so the two show the same
 * questions in the same order.
 */
const readCompileQuestions = (compileResult: unknown): CompileQuestionView[] =>
  selectDisplayCompileQuestions(compileResult).map(({ id, prompt, target }) => ({
    id,
    prompt,
    ...(target?.operationId && { operationId: target.operationId }),
  }));

/** What cannot be read is left out, and the rest is shown. */
function unlessUnreadable<Value>(what: string, read: () => Value): Value | undefined {
  try {
    return read();
  } catch (err) {
    log.warn({ err }, `the plan view could not read ${what} (non-fatal)`);
    return undefined;
  }
}

/**
 * Gives one entry at most: a build waits at its current step either for a review or for a
 * decision, and in other states nothing is asked.
 */
function buildInput({ id, activeCompileSessionId: compileSessionId }: AuthoringSession): PendingInputEntry[] {
  if (!compileSessionId) return [];
  const build = unlessUnreadable('the build', () => getCompileSession(compileSessionId));
  if (!build?.currentStepId) return [];
  const waiting = { compileSessionId, stepId: build.currentStepId };
  // Made from the build and its step, so the entry keeps its id across reads for as long as the
  // same step waits.
  const key = `${compileSessionId}:${waiting.stepId}`;
  if (build.state === 'awaiting_review')
    return [{ kind: 'step_review', id: `step_review:${key}`, ...waiting }];
  if (build.state !== 'awaiting_user_decision') return [];
  const halt = unlessUnreadable('the escalations', () => convergenceState(id, waiting.stepId));
  // If the escalations could not be read, this is undefined and spreading it adds nothing: the
  // entry still appears, without cost or attempts. Empty failure classes fall out of the list, but
  // a cost of 0 stays.
  const details = halt && {
    ...(halt.reason && { reason: halt.reason }),
    costUsd: halt.costUsd,
    attempts: halt.escalationCount,
    recentFailureClasses: halt.recentFailureClasses.flatMap((failureClass) => failureClass || []),
  };
  return [{ kind: 'convergence', id: `convergence:${key}`, ...waiting, ...details }];
}

function assemblePendingInput(session: AuthoringSession): PendingInputEntry[] {
  const gates =
    unlessUnreadable('the chat gates', () => chatGateStore.getPending(session.chatSessionId)) ?? [];
  const entries: PendingInputEntry[] = gates.map(({ inputId, panelType, props }) => ({
    kind: 'chat_gate',
    id: inputId,
    inputId,
    panelType,
    props,
  }));
  // The planner's confirmation is the draft gate itself.
  if (isCompileBlockedByDraft(session) && !gates.some(({ panelType }) => panelType === 'confirmation')) {
    // The id can be fixed, since a session has at most one such entry.
    entries.push({ kind: 'stage_gate', id: 'stage_gate:draft', gate: 'draft' });
  }
  // The position in the list keeps two questions with the same id and operation apart. The first
  // question, q1, without an operation gets "compile_question:q1::0".
  return [
    ...entries,
    ...buildInput(session),
    ...readCompileQuestions(session.semanticCompileResult).map(({ id, prompt, operationId = '' }, at) => ({
      kind: 'compile_question' as const,
      id: `compile_question:${id}:${operationId}:${at}`,
      questionId: id,
      prompt,
    })),
  ];
}

export function planView(sessionId: string): PlanView {
  const session = getById(sessionId);
  const { cta, ctaLabel } = buildPromoteReadiness(sessionId);
  return {
    steps: stepsView(session),
    inputs: inputsView(session.requirements),
    output: outputView(session.requirements),
    compileQuestions: readCompileQuestions(session.semanticCompileResult),
    pendingInput: assemblePendingInput(session),
    cta,
    ctaLabel,
  };
}
