export { getProgramCharter, saveProgramCharterAsOwner } from './charter.ts';
export { isProgramPaused } from './charterRow.ts';
export { listDemoRecords } from './demoRecords.ts';
export { verifyEmailSource, verifyOnlyInbox } from './emailSource.ts';
export { getRoomSession } from './openRoom.ts';
export {
  type PipelineModule,
  type ProgramCycleSummary,
  programModule,
  type ProgramModule,
  registerProgramModule,
  type SourceWriteGuard,
  type SourceWriteRequest,
  type ProgramSearch,
} from './programModules.ts';
export { getProgramDefinition, listAllPrograms, localProgramDefinition } from './programs.ts';
export { inventoryProgramRoom, purgeEveryRoom, removeProgramRoom } from './removeRoom.ts';
export { resetProgramRoom } from './resetRoom.ts';
export { listProgramRoomAgentIds, programRoomIncludesAgent } from './roomAgents.ts';
export { listRoomRows, programForRoomSession, roomRow, roomRowById } from './roomBinding.ts';
export { usesOfConnection } from './usesOfConnection.ts';
