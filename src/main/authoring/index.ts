/*
 * Joins the authoring folders into one entry point: the tool list, the start-up functions and the
 * re-exported operations. Start-up has two stages, provideAuthoring and then startAuthoring, and
 * importing the module calls neither. Each returns its own stop function, and the one from
 * startAuthoring does not undo provideAuthoring, so the caller has to keep both.
 */
import type { ToolDefinition } from '#main/tools/index.ts';
import { buildTools } from './builds/buildTools.ts';
import { startBuilds } from './builds/compileLoop.ts';
import { startPlanner } from './planner/plannerContext.ts';
import { plannerTools } from './planner/plannerTools.ts';
import { initAuthoringRuntime } from './promotion/upkeep.ts';
import { startRehearsals } from './rehearsal/chainRehearsal.ts';
import { startStepTestRecovery } from './stepTests/recovery.ts';

/** The planner's tools. */
export const authoringTools: readonly ToolDefinition[] = [
  // One line for each folder.
  ...buildTools,
  ...plannerTools,
];

/**
 * Stops in the reverse of the start order, so that a part is stopped before those started ahead of
 * it. startAuthoring's array is evaluated from left to right: the runtime comes up first and
 * rehearsals last, so rehearsals stop first and the runtime's dispose runs last. Nothing is
 * stopped until the returned function is called.
 */
const stopping = (stops: readonly (() => void)[]) => () => {
  for (const stop of stops.toReversed()) stop();
};

/** Every turn of an agent asks these handles, so they come before any run is taken up. */
export const provideAuthoring = (): (() => void) => startPlanner();

/** Once runs can start: recovers, and starts the timers. Returns what stops them. */
export const startAuthoring = (): (() => void) =>
  stopping([initAuthoringRuntime().dispose, startBuilds(), startStepTestRecovery(), startRehearsals()]);

export { followAuthoringEvents } from './events/followEvents.ts';
export { authoringSessionService } from './sessions/authoringSessionService.ts';
export { createRepairAttempt, failAttempt } from './steps/repairAttempts.ts';
export { stepStateService } from './steps/stepStateService.ts';
export { buildPlaybook, buildStep, getBuildStatus } from './builds/buildTools.ts';
export { cancelBuild, resolveConvergence, resolveStepReview } from './builds/ownerDecisions.ts';
export { requestCompileRepair } from './builds/repairDirective.ts';
export { findLearnedDefaults } from './sessions/learnedDefaults.ts';
export { proposeAlternativesFor } from './stepTests/alternatives.ts';
export {
  acknowledgeSkip,
  applyAlternative,
  applyRepair,
  rejectRepair,
  testStepForOwner,
} from './stepTests/ownerDecisions.ts';
export { testGraphPrefix } from './stepTests/testGraphPrefix.ts';
export { forkPlaybook } from './promotion/forkPlaybook.ts';
export { promoteAuthoringSession } from './promotion/promote.ts';
export { startChainRehearsal } from './rehearsal/chainRehearsal.ts';
export { buildPromoteReadiness } from './rehearsal/readiness.ts';
export { syncChainRehearsalStatus } from './rehearsal/rehearsalStatus.ts';
export { generateRealOutputPreview, getOutputPreview } from './views/outputPreview.ts';
export { planView } from './views/planView.ts';
export { answerCompileQuestion, recompileSemantic } from './views/recompile.ts';
export { rethinkPlan } from './views/rethinkPlan.ts';
export { stepConfiguration, updateStepConfiguration } from './views/stepConfiguration.ts';
export { editWorkflowGraph, removeStepFromDraft, workflowGraph } from './views/workflowGraph.ts';
