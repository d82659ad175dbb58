export {
  listRoomOffers,
  programRooms,
  roomAuthority,
  roomChats,
  roomMaterials,
  roomPrograms,
  roomSources,
  roomWorkflows,
} from './directory.ts';
export type { ProgramRoomAccessSet, RoomToolAccess } from '../definitions/accessSet.ts';
export type { ProgramModuleTools } from '../definitions/programModules.ts';
export type { RoomWorkflow } from '../jobs/webAccessProposals.ts';
export { renderCharterBlock } from '../definitions/renderCharterBlock.ts';
