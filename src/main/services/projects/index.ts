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
  type Project,
} from './projects.ts';
