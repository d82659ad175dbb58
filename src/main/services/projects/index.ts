export { deleteProject } from './deletion/deleteProject.ts';
export { finishInterruptedDeletions } from './deletion/finishDeletion.ts';
export {
  archiveProject,
  createProject,
  getActiveProject,
  getProject,
  listArchivedProjects,
  listProjects,
  setActiveProject,
  updateProject,
} from './projects.ts';
