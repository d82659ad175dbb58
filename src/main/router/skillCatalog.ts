/*
 * Lists, installs and updates catalog skills for a workspace by passing checked input to the
 * runtime.
 */
import { z } from 'zod';
import { installCatalogSkill, listCatalogSkills, updateCatalogSkill } from '#main/runtime/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure, router } from './procedure.ts';

/**
 * A bare schema and not a procedure, so that it can be extended below. An empty object gets the
 * default workspace, but the object itself must be sent.
 */
const inWorkspace = z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID) });
const entry = inWorkspace.extend({ entryId: z.string() });

/** Ready-made skills. */
export const skillCatalogRouter = router({
  list: procedure.input(inWorkspace).query(({ input }) => listCatalogSkills(input.workspaceId)),
  install: procedure
    .input(entry)
    .mutation(({ input }) => installCatalogSkill(input.entryId, input.workspaceId)),
  update: procedure
    .input(entry.extend({ force: z.boolean().default(false) }))
    .mutation(({ input }) => updateCatalogSkill(input.entryId, input.workspaceId, input.force)),
});
