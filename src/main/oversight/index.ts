export {
  contractRecordTables,
  markRunDeleted,
  recordContractEvent,
  type ContractEvent,
} from './contractLedger.ts';
export { persistFinalExplainProgress, projectExplainProgress } from './explainProgress.ts';
export { nonFatal } from './nonFatal.ts';
export { checkConformance, type ComparedRun } from './observation/checkConformance.ts';
export { forgetObservedSteps, observeCompletedRun } from './observation/observeCompletedRun.ts';
export { listOutputMapForRun, type CompletenessState } from './observation/outputMap.ts';
export {
  initPlanProgress,
  listPlanProgressForRun,
  projectProgressConformance,
  upsertPlanProgressStatus,
} from './observation/planProgress.ts';
export { createProvisionalPlanStateWriter, listPlanStateForRun } from './observation/planState.ts';
export { collectRunCalls } from './observation/runCalls.ts';
export { RunCorrelator } from './observation/RunCorrelator.ts';
export { readObservedPlan, type ObservedPlan } from './observedPlan.ts';
export {
  assessWorkflowOutcomeEvidence,
  mergeOutcomeEvidenceVerdict,
  missingInWords,
  plannedRecipients,
  type OutcomeEvidenceAssessment,
  type ProvenStep,
  type RequirementKind,
} from './verification/outcomeEvidence.ts';
export { verifyRunOutcome } from './verification/verifyRunOutcome.ts';
export { extractMcpLearnings } from './learnings/mcpLearnings.ts';
export { loadRepairLearnings } from './learnings/repairLearnings.ts';
export {
  extractSourceLearnings,
  loadSourceLearnings,
  renderSourceLearningHints,
} from './learnings/sourceLearnings.ts';
export type { RepairContract } from './repair/classifyFailure.ts';
export { suggestFallback } from './repair/fallbackAdvisor.ts';
export { repairEngine } from './repair/RepairEngine.ts';
export { ESCALATE } from './repair/selectStrategy.ts';
export { findRepairEvent, listRepairEventsForRun, updateRepairOutcome } from './repair/repairEventStore.ts';
export { TurnRepairs } from './repair/TurnRepairs.ts';
export { isVacuous } from './verification/generatedCriteria.ts';
