/*
 * Lets a caller list, add and remove the apps tied to a document. Each procedure checks its input
 * with zod and hands the work to the documents module; the calls that concern a workspace build on
 * one shared base, while listing and unbinding need just an id.
 */
import { z } from 'zod';
import { getDb } from '#main/db/index.ts';
import { bindApp, installLeadsApp, listAppBindings, unbindApp } from '#main/documents/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure, router } from './procedure.ts';

/**
 * Inputs chained after this one are merged with it, so workspaceId reaches bindApp along with the
 * other fields.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID) }));

/** The apps of a document. */
export const artifactBindingsRouter = router({
  installLeads: inWorkspace.mutation(({ input }) => installLeadsApp(getDb(), input.workspaceId)),

  listByArtifact: procedure
    .input(z.object({ artifactId: z.string() }))
    .query(({ input }) => listAppBindings(input.artifactId)),

  bind: inWorkspace
    .input(
      z.object({
        artifactId: z.string(),
        playbookId: z.string(),
        label: z.string().optional(),
        sortOrder: z.int().optional(),
      }),
    )
    .mutation(({ input }) => bindApp(input)),

  unbind: procedure.input(z.object({ id: z.string() })).mutation(({ input }) => {
    // The caller gets back the id it sent, not a result of unbindApp.
    unbindApp(input.id);
    return input;
  }),
});
