/*
 * Judges whether an authored draft can be saved, scheduled or run, and what its owner should do
 * next. buildPromoteReadiness syncs the rehearsal status first and reads the session after it,
 * then sorts the steps into at risk, untested and validated. From these it picks the call to
 * action and hands a plain set of facts to buildReadinessDecision, which looks nothing up itself
 * and can therefore be driven by literal facts. The counts shown to the owner and those used for
 * the decision differ on purpose in validatedSteps.
 */
import { deriveCompileVerdict, type CompileVerdict } from '#main/plans/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { ChainRehearsalStatus } from '#shared/schemas/chainRehearsal.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import {
  CTA_LABELS,
  type PromoteReadiness,
  type ReadinessCta,
  type ReadinessDecision,
  type StepAtRisk,
} from '#shared/schemas/promoteReadiness.ts';
import type { SessionCadence } from '#shared/schemas/sessionRequirements.ts';
import { getById } from '../sessions/sessionRows.ts';
import { hasPassed, isLeftToRehearsal } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { cadenceOfTrigger, describeCadence } from './cadence.ts';
import { computeCostEstimate } from './costEstimate.ts';
import { draftedPlaybook, hasResult } from './draftedPlaybook.ts';
import { syncChainRehearsalStatus } from './rehearsalStatus.ts';

type Step = AuthoringStepStateRecord;

/**
 * A step validated in one of these modes keeps groundedReady false, even when somebody has
 * confirmed its result.
 */
const WITHOUT_REAL_CALL: ReadonlySet<Step['validationMode']> = new Set([
  'none',
  'mocked',
  'binding_validated',
]);

/**
 * The lists are unknown[] because only their length is read. The validatedSteps given here may
 * include steps that are left to the rehearsal.
 */
export interface ReadinessFacts {
  compileVerdict: CompileVerdict;
  atRisk: readonly unknown[];
  hardSafetyBlock: readonly unknown[];
  openQuestionsCount: number;
  outputContract: { status: 'present' | 'missing' };
  totalSteps: number;
  validatedSteps: number;
  semanticCompileStatus: string | undefined;
  activeCompileSessionId: string | null;
  chainRehearsal: { status: ChainRehearsalStatus } | null;
  /** Proven as well as a rehearsal could. */
  groundedReady: boolean;
  cadence: SessionCadence | undefined;
  hasDestination: boolean;
  cta: ReadinessCta;
}

/**
 * An undefined cadence is not recurring, and neither is 'skipped'. Unlike 'manual', these two also
 * fail cadenceSuits below, so they rule out scheduling.
 */
const isRecurring = (cadence: SessionCadence | undefined): boolean =>
  cadence !== undefined && cadence.kind !== 'manual' && cadence.kind !== 'skipped';

export function buildReadinessDecision(facts: ReadinessFacts): ReadinessDecision {
  const { totalSteps, cadence, cta } = facts;
  // A workflow that the owner starts by hand lacks nothing.
  const cadenceSuits = isRecurring(cadence) || cadence?.kind === 'manual';
  // The order of the keys is the order of the reason codes: one step at risk plus one open
  // question gives ['at_risk', 'open_questions'].
  const holds = {
    compile_blocked: facts.compileVerdict === 'blocked',
    at_risk: facts.atRisk.length > 0,
    hard_safety_block: facts.hardSafetyBlock.length > 0,
    open_questions: facts.openQuestionsCount > 0,
    output_contract_missing: facts.outputContract.status === 'missing',
    missing_output_destination: isRecurring(cadence) && !facts.hasDestination,
  };
  const reasonCodes = (Object.keys(holds) as (keyof typeof holds)[]).filter((code) => holds[code]);
  // Only these three forbid a run. Open questions or a missing output contract leave canRunNow
  // true.
  const isUnsound = holds.compile_blocked || holds.at_risk || holds.hard_safety_block;
  const canSchedule =
    !isUnsound && cadenceSuits && !holds.missing_output_destination && !holds.output_contract_missing;

  // The first match wins, so the order of the checks is the priority: a draft with both a question
  // and a blocker is sent to the question first.
  const next = (): ReadinessDecision['recommendedNextAction'] => {
    if (holds.open_questions) return 'answer_questions';
    // With a single step, a missing output contract is no blocker here. It still makes canSchedule
    // false, so such a draft can get no further than 'save_draft'.
    if (isUnsound || (holds.output_contract_missing && totalSteps >= 2)) return 'fix_blockers';
    // Without the check for zero, an empty plan would count as validated, since 0 >= 0.
    const isValidated = totalSteps > 0 && facts.validatedSteps >= totalSteps;
    const canBuild = facts.semanticCompileStatus === 'compiled' && !facts.activeCompileSessionId;
    if (canBuild && !isValidated) return 'start_build';
    // Grounded steps can stand in for a passed rehearsal. Without them a 'stale' or missing
    // rehearsal leads back to a new one.
    if (facts.chainRehearsal?.status !== 'passed' && !facts.groundedReady) return 'run_rehearsal';
    if (!canSchedule) return 'save_draft';
    return cta === 'test_before_saving' ? 'run_rehearsal' : 'promote';
  };
  // Needed before the reason codes, because 'schedule_incomplete' is added for 'save_draft' alone.
  const recommendedNextAction = next();
  return {
    canSave: true,
    canSchedule,
    canRunNow: !isUnsound && totalSteps > 0,
    recommendedNextAction,
    reasonCodes:
      recommendedNextAction === 'save_draft' ? [...reasonCodes, 'schedule_incomplete'] : reasonCodes,
  };
}

/**
 * Having no passed step outranks everything else, so an empty draft gets 'test_before_saving'.
 * With two of three steps passed and the third untested, the answer is 'save_anyway'.
 */
function pickCta(
  anyValidated: boolean,
  untested: readonly unknown[],
  atRisk: readonly unknown[],
  cadence: SessionCadence | undefined,
): ReadinessCta {
  if (!anyValidated) return 'test_before_saving';
  if (untested.length + atRisk.length > 0) return 'save_anyway';
  return isRecurring(cadence) ? 'save_and_schedule' : 'save_playbook';
}

/**
 * Gives one reason per step, the first that fits: a failed step that also has a compile error
 * reports 'compile_error'. Advisory errors put no step at risk.
 */
function riskOf(step: Step, errors: readonly CompilationError[]): StepAtRisk['reason'] | undefined {
  if (errors.some(({ stepId, severity }) => stepId === step.stepId && severity !== 'advisory')) {
    return 'compile_error';
  }
  if (step.state === 'failed') return 'test_failed';
  if (step.state === 'blocked') return 'blocked';
  // An advisory that appeared after the test casts no doubt on it.
  return step.staleReason && step.staleReason !== 'compile_errors_appeared' ? 'stale' : undefined;
}

const shown = ({ stepId, physicalStepSnapshot }: Step) => ({
  stepId,
  goal: physicalStepSnapshot?.goal ?? stepId,
});

/**
 * An error can be in both lists. The Map keeps one per errorId, and the later copy, from
 * compileDiagnostics, replaces the earlier one.
 */
const errorsOf = ({ semanticCompileResult, compileDiagnostics }: AuthoringSession): CompilationError[] => {
  const found = [...(semanticCompileResult?.errors ?? []), ...(compileDiagnostics?.compilationErrors ?? [])];
  return [...new Map(found.map((error) => [error.errorId, error])).values()];
};

/** Also brings the session in line with its rehearsal. */
export function buildPromoteReadiness(sessionId: string): PromoteReadiness {
  // This can write to the session row, so it must come before getById, or the session used below
  // could be out of date.
  const chainRehearsal = syncChainRehearsalStatus(sessionId);
  const session = getById(sessionId);
  const { semanticCompileResult: compiled, playbookDraft: draft, requirements } = session;
  // Demoted steps are left out here once, and so count in no total, risk or cost below.
  const steps = stepStateService.list(sessionId).filter(({ state }) => state !== 'demoted');
  const errors = errorsOf(session);
  const { columns, openQuestions } = draftedPlaybook(session);
  const saysResult = hasResult(
    columns,
    steps.flatMap(({ physicalStepSnapshot }) => physicalStepSnapshot ?? []),
  );
  // The trigger of the draft outranks the cadence in the requirements.
  const cadence = draft?.trigger ? cadenceOfTrigger(draft.trigger) : requirements?.cadence;

  const atRisk = steps.flatMap((step) => {
    const reason = riskOf(step, errors);
    return reason ? { ...shown(step), reason } : [];
  });
  // The riskOf check keeps this list apart from atRisk, so no step is shown in both.
  const untested = steps
    .filter((step) => !hasPassed(step) && !isLeftToRehearsal(step) && !riskOf(step, errors))
    .map(shown);
  const validatedSteps = steps.filter(hasPassed).length;
  const cta = pickCta(validatedSteps > 0, untested, atRisk, cadence);
  // Goes both to the caller and into the decision, which replaces validatedSteps: with two steps
  // passed and another left to the rehearsal, the caller sees 2 and the decision 3. The third step
  // would otherwise hold the draft at 'start_build'.
  const counted = {
    cta,
    totalSteps: steps.length,
    validatedSteps,
    atRisk,
    hardSafetyBlock: errors.filter(({ severity, policyReason }) => severity === 'hard' && policyReason),
    openQuestionsCount: compiled?.questions.length ?? 0,
    chainRehearsal,
  };
  // An automatic confirmation is not enough. hasPassed gets the step without its userConfirmation,
  // so the confirmation cannot count as the pass itself.
  const isSeenForReal = ({ userConfirmation: seen, ...step }: Step) =>
    hasPassed(step) && seen !== undefined && !seen.auto && !WITHOUT_REAL_CALL.has(step.validationMode);
  // A verdict belongs to one run, so one that was stored for another run is not shown.
  const isJudged = chainRehearsal?.status === 'passed' && session.outputJudgeRunId === chainRehearsal.runId;
  return {
    ...counted,
    decision: buildReadinessDecision({
      ...counted,
      compileVerdict: compiled?.status === 'blocked' ? 'blocked' : deriveCompileVerdict(errors),
      outputContract: { status: saysResult ? 'present' : 'missing' },
      validatedSteps: validatedSteps + steps.filter(isLeftToRehearsal).length,
      semanticCompileStatus: compiled?.status,
      activeCompileSessionId: session.activeCompileSessionId,
      groundedReady: steps.length > 0 && steps.every(isSeenForReal) && chainRehearsal?.status !== 'failed',
      cadence,
      hasDestination:
        columns.finalOutput?.destination !== undefined || requirements?.outputDestination.kind === 'none',
    }),
    ctaLabel: CTA_LABELS[cta],
    untested,
    openParamQuestions: openQuestions,
    outputJudgeVerdict: (isJudged && session.outputJudgeVerdict) || null,
    cadenceLabel: describeCadence(cadence),
    costEstimate: computeCostEstimate(sessionId, steps, cadence),
  };
}
