export {
  dismissAdvice,
  getAdviceLine,
  getAdviceState,
  getNextAction,
  recordImpression,
} from './advice/adviceLines.ts';
export { getRankedActions } from './advice/getRankedActions.ts';
export { getWorkspaceStage, type WorkspaceStage } from './advice/workspaceStage.ts';
export { trackClick } from './suggestions/clicks.ts';
export { getHomePayload, getOverdueTodos } from './suggestions/getHomePayload.ts';
export { computeJobs, type Job, type JobTrust } from './computeJobs.ts';
export { decisionStack } from './decisions/decisionStack.ts';
export { recordDecision } from './decisions/recordDecision.ts';
