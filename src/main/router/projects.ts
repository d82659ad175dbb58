/*
 * Lets the client list, create, change, archive, delete and choose workspaces, passing checked
 * input to the project services. Archiving and choosing answer with a plain success, which is
 * reached only if the service did not throw; deleting adds the fields of the service's result to
 * it.
 */
import { z } from 'zod';
import {
  archiveProject,
  createProject,
  deleteProject,
  getActiveProject,
  getProject,
  listArchivedProjects,
  listProjects,
  setActiveProject,
  updateProject,
} from '#main/services/index.ts';
import { router, procedure } from './procedure.ts';

/**
 * Text is trimmed before its length is checked, so a name of spaces fails as empty.
 */
const ProjectCreateSchema = z.object({
  name: z.string().trim().min(1, 'Give the workspace a name').max(80, 'The name is too long'),
  description: z.string().trim().max(500).nullable().optional(),
  /** One of them, which can be many characters. */
  emoji: z.string().trim().max(32).nullable().optional(),
  color: z.string().trim().max(32).nullable().optional(),
});
/**
 * Each field may be left out. Since archivedAt accepts nothing but null, an update can restore a
 * workspace but not archive it.
 */
const ProjectUpdateSchema = ProjectCreateSchema.partial().extend({
  id: z.string(),
  /** Brings an archived one back. */
  archivedAt: z.null().optional(),
});
const IdSchema = z.object({ id: z.string() });

/** The owner's workspaces. */
export const projectsRouter = router({
  list: procedure.query(() => listProjects()),
  listArchived: procedure.query(() => listArchivedProjects()),
  getById: procedure.input(IdSchema).query(({ input }) => getProject(input.id)),
  getActive: procedure.query(() => getActiveProject()),

  create: procedure.input(ProjectCreateSchema).mutation(({ input }) => createProject(input)),
  update: procedure
    .input(ProjectUpdateSchema)
    .mutation(({ input: { id, ...fields } }) => updateProject(id, fields)),
  archive: procedure.input(IdSchema).mutation(({ input }) => {
    archiveProject(input.id);
    return { success: true };
  }),
  delete: procedure
    .input(IdSchema)
    .mutation(async ({ input }) => ({ success: true, ...(await deleteProject(input.id)) })),
  setActive: procedure.input(z.object({ id: z.string().min(1) })).mutation(({ input }) => {
    // Throws for an archived workspace, so success is not reported then.
    setActiveProject(input.id);
    return { success: true };
  }),
});
