export { deleteProject } from './deletion/deleteProject.ts';
export { finishInterruptedDeletions } from './deletion/finishDeletion.ts';
export {
  archiveProject,
  createProject,
  getActiveProject,
  getProject,
  listProjects,
  setActiveProject,
  updateProject,
  type Project,
} from './projects.ts';
export { inventoryProgramRoom, type RoomInventory } from './rooms/inventoryProgramRoom.ts';
export { purgeProgramRoom } from './rooms/purgeProgramRoom.ts';
export { uninstallProgramPacks } from './rooms/uninstallProgramPacks.ts';
