/*
 * Manages two things side by side: the sources of a playbook, which can be listed, created,
 * changed, tested and deleted, and the keys for source types, which belong to a workspace. Both go
 * to the connections module after their input is checked.
 */
import { z } from 'zod';
import {
  createPlaybookSource,
  deletePlaybookSource,
  deleteWorkspaceSourceKeys,
  listCredentialSources,
  listPlaybookSources,
  storeWorkspaceSourceKeys,
  testPlaybookSource,
  updatePlaybookSource,
} from '#main/connections/index.ts';
import { PlaybookSourceCreateSchema, PlaybookSourceUpdateSchema } from '#shared/schemas/playbookSource.ts';
import { procedure, router } from './procedure.ts';

/**
 * Deleting and testing need the source's own id and no playbook or workspace.
 */
const byId = procedure.input(z.object({ id: z.string() }));
/**
 * Saving and deleting keys share this address of three ids, so keys are removed under the same ids
 * that they were stored with.
 */
const sourceOfWorkspace = z.object({ workspaceId: z.string(), mcpId: z.string(), sourceTypeId: z.string() });

/** The outside data sources that playbooks read, and the keys for them. */
export const playbookSourcesRouter = router({
  listCredentialSources: procedure
    .input(z.object({ workspaceId: z.string() }))
    .query(({ input }) => listCredentialSources(input.workspaceId)),
  saveCredentials: procedure
    .input(sourceOfWorkspace.extend({ credentials: z.record(z.string(), z.string().min(1)) }))
    .mutation(async ({ input }) => {
      // Awaited so that a failure to store reaches the caller in place of `success`. The schema
      // refuses an empty string as a key's value, so a key is taken away through
      // `deleteCredentials`, not by saving it blank.
      await storeWorkspaceSourceKeys(input);
      return { success: true };
    }),
  deleteCredentials: procedure.input(sourceOfWorkspace).mutation(({ input }) => {
    deleteWorkspaceSourceKeys(input);
    return { success: true };
  }),

  list: procedure
    .input(z.object({ playbookId: z.string() }))
    .query(({ input }) => listPlaybookSources(input.playbookId)),
  create: procedure.input(PlaybookSourceCreateSchema).mutation(({ input }) => createPlaybookSource(input)),
  update: procedure.input(PlaybookSourceUpdateSchema).mutation(({ input }) => updatePlaybookSource(input)),
  delete: byId.mutation(({ input }) => {
    // The service's result is dropped; an error it throws still reaches the caller.
    deletePlaybookSource(input.id);
    return { success: true };
  }),
  test: byId.mutation(({ input }) => testPlaybookSource(input.id)),
});
