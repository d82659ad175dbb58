export { computeProgramIndex } from './activity/programIndex.ts';
export { listRoomActivity, listUpcomingRoomActivity } from './activity/roomActivity.ts';
export { computeHubStatus, computeRecentScans, isActiveRun, newestRuns } from './activity/scans.ts';
export {
  addAgentToProgramCrew,
  deleteAgentUnlessRoomsNeedIt,
  removeAgentFromProgramCrew,
} from './crew/crewChanges.ts';
export {
  directAgentMembership,
  listCrewDirectory,
  listDirectAgentsOutsidePrograms,
} from './crew/crewDirectory.ts';
export {
  closeDirectThread,
  getOrCreateDirectAgentSession,
  listDirectThreads,
  markDirectThreadViewed,
} from './crew/directThreads.ts';
export { listInstalledPrograms } from './crew/installedPrograms.ts';
export { getProgramMachinery } from './crew/machinery.ts';
export { resolveProgramIdForPlaybook } from './crew/playbookPrograms.ts';
export { addRoomService, handOverRoomJob } from './jobAdministration.ts';
export { renderProgramKnowledge } from './knowledgeBlock.ts';
export { listRoomTools, revokeRoomToolGrant } from './listRoomTools.ts';
export { addMaterial, listMaterials, removeMaterial, roomsKeepingMaterial } from './materials.ts';
export { readStoredRoom } from './readStoredRoom.ts';
export {
  captureRoomReply,
  claimsFromRoomSource,
  correctRoomReply,
  forgetRoomSource,
  memoriesGivenToRoomReply,
} from './replyMemory.ts';
export { attachRoomDoc, detachRoomDoc, listRoomDocs, roomDocCandidates } from './roomDocs.ts';
export { readRoomExtras } from './roomExtras.ts';
export { readProgramSource } from './roomSources.ts';
export { listProgramKnowledge, removeProgramKnowledge, saveProgramKnowledge } from './savedKnowledge.ts';
export { addStandingRule } from './standingRules.ts';
export { pinWallTab, unpinWallTab } from './wallTabs.ts';
