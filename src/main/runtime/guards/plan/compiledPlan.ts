/*
 * Ties a turn to the steps of its compiled plan. startTurn builds a tracker, restores the steps
 * completed earlier and puts its methods on turn.compiledPlan, from where a new status reaches
 * both the tracker and the run's stored progress. After a successful call, afterTool either holds
 * a step declared done against the evidence for it, or compares the trace of the turn with the
 * plan. Both checks record contract events, but only the comparison can also notify the model.
 */
import type { AgentTask, CompiledTurnStep } from '#main/contracts/agents.ts';
import { getSetting } from '#main/db/index.ts';
import {
  type CompletenessState,
  initPlanProgress,
  listPlanStateForRun,
  projectProgressConformance,
  recordContractEvent,
  upsertPlanProgressStatus,
} from '#main/oversight/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import type { Turn } from '../../turn/turn.ts';
import { hasApprovalSteps } from '../workflow/workflowSteps.ts';
import {
  createCompiledPlanTracker,
  displayLabelForStep,
  type CompiledPlanTracker,
} from './createCompiledPlanTracker.ts';
import { observeDivergence } from './divergence.ts';

const isSwitchedOn = ({ workspaceId }: AgentTask): boolean =>
  getSetting(workspaceId, 'compiled_plan_progress') === 'true';

/**
 * Keyed by the turn, so a set can be collected along with its turn. The next turn begins with an
 * empty set and may record the same tool again.
 */
const reportedTools = new WeakMap<Turn, Set<string>>();

/** Lets the agent of a workflow mark its progress on the compiled steps, and compares what it does with them. */
export const compiledPlan: TurnHooks = {
  name: 'compiled plan',
  startTurn(turn) {
    const { task } = turn;
    const { compiledSteps = [], workflowCompletedStepIds = [] } = task;
    // Set before the early return below, because afterTool compares calls with the plan even where
    // no tracker is made. Without this set each comparison would begin with an empty one and
    // record the same tool again.
    reportedTools.set(turn, new Set());
    // Approvals hang on the compiled steps: with a plan of its own the agent could not get past them.
    if (!task.isSubAgent) task.compiledPlanProgress ??= hasApprovalSteps(task) || isSwitchedOn(task);
    // A sub-agent gets no default above, so it has a tracker only if its task came with
    // compiledPlanProgress switched on.
    const tracker = task.compiledPlanProgress ? createCompiledPlanTracker(compiledSteps) : undefined;
    if (!tracker) return;
    // Must come before storeProgress, which writes the tracker's current statuses at once:
    // restored later, finished steps would be stored as pending.
    tracker.restoreStatuses(workflowCompletedStepIds.map((stepId) => ({ stepId, status: 'done' })));
    const storeStatus = storeProgress(task, tracker);
    turn.compiledPlan = {
      statusLines: tracker.statusLines,
      // The tracker knows no 'active' and would refuse it, hence the mapping. Marking step 0
      // 'active' after 'done' sets it back to 'pending' and stores that.
      setStatus(index, status) {
        // A step that is worked on again is open.
        const isSet = tracker.setStatus(index, status === 'active' ? 'pending' : status);
        if (isSet) storeStatus(index);
        return isSet;
      },
    };
    turn.planStatusChanged = true;
  },
  afterTool(turn, call, { outcome }) {
    const { compiledSteps = [] } = turn.task;
    // A call that failed proves neither progress nor an action, so it is left out of both checks.
    if (compiledSteps.length === 0 || outcome !== 'ok') return;
    if (call.name === 'update_plan') return shadowDeclaredDone(turn, compiledSteps, call.input);
    // A tool that declares no side effects is compared like one that writes; only a known
    // read-only call is skipped.
    if (call.sideEffects === undefined || !isReadOnlySideEffect(call.sideEffects)) {
      compareWithPlan(turn, compiledSteps);
    }
  },
};

/** Puts the steps on the run's record, for the case that it is resumed. Answers what stores a new status. */
function storeProgress(task: AgentTask, tracker: CompiledPlanTracker): (index: number) => void {
  const { workspaceId, runId, planIdentity, isSubAgent } = task;
  // The empty function spares setStatus a check of its own: the tracker still works, but nothing
  // is stored.
  if (runId === undefined || isSubAgent) return () => {};
  const run = { workspaceId, runId, ...planIdentity };
  // A function and not a value, so that each store reads the statuses as they are then. It turns
  // `index: 0, status: 'done'` into `stepIndex: 0, declaredStatus: 'done'`.
  const declared = () =>
    tracker
      .snapshot()
      .map(({ index, status, ...step }) => ({ ...step, stepIndex: index, declaredStatus: status }));
  initPlanProgress({ ...run, steps: declared() });
  return (index) => {
    const step = declared()[index];
    if (step) upsertPlanProgressStatus({ ...run, ...step });
  };
}

/**
 * Hands over the whole trace of the turn each time, so earlier undeclared actions turn up again;
 * the set in reportedTools is what keeps them from being recorded again.
 */
function compareWithPlan(turn: Turn, compiledSteps: readonly CompiledTurnStep[]): void {
  const { workspaceId, runId, stepId, runMode } = turn.task;
  // What a rehearsal does outside is only pretended.
  if (runMode === 'rehearsal') return;
  const correction = observeDivergence({
    workspaceId,
    runId,
    stepId,
    steps: compiledSteps.map(({ id, toolName, allowedTools }) => ({
      id,
      toolName,
      allowedToolNames: allowedTools,
    })),
    events: turn.trace,
    sideEffectOf: (name) => toolRegistry.getSideEffects(name),
    alreadyReported: reportedTools.get(turn) ?? new Set(),
    injectEnabled: getSetting(workspaceId, 'guardrail_inject_divergence') === 'true',
  });
  // Undefined while the injection setting is off, or when nothing new was found.
  if (correction) turn.notify(correction);
}

function shadowDeclaredDone(
  { task, trace }: Turn,
  compiledSteps: readonly CompiledTurnStep[],
  { index, status }: Record<string, unknown>,
): void {
  // The input comes from the model, so the index may be text: '1' finds the second step, while 'x'
  // or a number past the end finds none and ends the check.
  const step = status === 'done' ? compiledSteps[Number(index)] : undefined;
  if (!step) return;
  const { workspaceId, runId } = task;
  // Without a stored row the state stays undefined, which doubtAbout reads as 'unobserved'.
  const evidence = readEvidence(task, step.id);
  const { toolName = '' } = step;
  observeDeclaredDoneShadow({
    workspaceId,
    runId,
    stepId: step.id,
    evidenceState: evidence?.state,
    validation: evidence?.validation,
    traceShowsProducerRan: trace.some(
      (event) =>
        event.type === 'tool_result' &&
        event.outcome === 'ok' &&
        bareToolName(event.tool) === bareToolName(toolName),
    ),
    displayLabel: displayLabelForStep(step),
  });
}

export interface DeclaredDone {
  workspaceId: string;
  runId?: string | undefined;
  stepId: string;
  evidenceState?: CompletenessState | undefined;
  /**
   * True if this turn holds a successful result of the step's own tool, compared by bare name.
   */
  traceShowsProducerRan?: boolean;
  validation?: string | null | undefined;
  displayLabel?: string | undefined;
}

/** Records, unseen by the model, that it has marked a step done which its work does not bear out. */
export function observeDeclaredDoneShadow(declared: DeclaredDone): void {
  const reasonCode = doubtAbout(declared);
  if (!reasonCode) return;
  const { workspaceId, runId, stepId, displayLabel } = declared;
  recordContractEvent({
    workspaceId,
    runId,
    stepId,
    kind: 'plan_divergence_observed',
    mode: 'log_only',
    reasonCode,
    detail: { injected: false, source: 'update_plan_done', ...(displayLabel && { displayLabel }) },
  });
}

/**
 * Puts one step, declared done, beside its one observed state and takes the first finding. A
 * successful run in the trace outweighs missing evidence only; a finding of ambiguous attribution
 * or invalid output stands even then.
 */
function doubtAbout(declared: DeclaredDone): string | undefined {
  const { stepId, evidenceState: state = 'unobserved', validation, traceShowsProducerRan } = declared;
  const [finding] = projectProgressConformance(
    [{ stepId, declaredStatus: 'done' }],
    [{ stepId, state, validation }],
  );
  // The stored state may lag behind the turn.
  const isBorneOut = finding?.kind === 'declared_done_without_evidence' && traceShowsProducerRan;
  return isBorneOut ? undefined : finding?.kind;
}

const readEvidence = ({ runId }: AgentTask, stepId: string) =>
  runId === undefined ? undefined : listPlanStateForRun(runId).find((row) => row.stepId === stepId);
