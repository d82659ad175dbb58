export { accountCause, companyIn, findAccount, probeAccount, SETUP_PROBES } from './accounts.ts';
export {
  addInstalledProgramRoomConnector,
  selectProgramRoomSetupConnection,
  verifyProgramRoomSetupConnection,
} from './bindings.ts';
export {
  afterActivatedSetupBindingChange,
  finishRoomResponsibilityActivation,
} from './creation/activation.ts';
export { createCustomProgram } from './creation/createCustomProgram.ts';
export { createFromIntent, proposeFromIntent, reviseRoomSetupGoal } from './creation/fromIntent.ts';
export { improveDraftGuardrails, improveGuardrails } from './creation/improveGuardrails.ts';
export {
  getWorkspaceProgram,
  listArchivedPrograms,
  listWorkspacePrograms,
  setStoredProgramStatus,
} from './creation/programListings.ts';
export {
  getActivatedProgramRoomSetup,
  getProgramRoomSetup,
  listSetupBindings,
  saveRoomSetupPlan,
} from './drafts.ts';
export { markRoomFirstUse } from './firstUse.ts';
export {
  acceptRoomSetupSettings,
  listDraftedRoomJobs,
  startDraftedRoomJobs,
  startFirstSourceReview,
} from './interview/acceptSettings.ts';
export { companyFactsWaiting, confirmCompanyFactsCard } from './interview/companySetup.ts';
export {
  completeRoomSetupConnection,
  declineRoomSetupConnection,
  dismissRoomSetupItem,
  isRoomSetupAhead,
  keepRoomMaterial,
  skipRoomSetup,
  startRoomSetup,
  submitOwnerRequest,
} from './interview/flow.ts';
export { roomSetupInterviewState } from './interview/state.ts';
export { bindPackSources } from './packSources.ts';
export { getProgramRoomSetupReadiness } from './readiness.ts';
export { getProgramSourceBinding, listProgramSourceBindings, upsertProgramSourceBinding } from './sources.ts';
