/*
 * Manages guidelines for a client: listing, reading, creating, changing, switching and deleting
 * them. Stored guidelines go through plain calls, while drafting one is a subscription that is
 * given the caller's abort signal. Only listing falls back to the default workspace in this code;
 * create, update and drafting take their shapes from shared schemas.
 */
import { z } from 'zod';
import {
  createGuideline,
  deleteGuideline,
  draftGuideline,
  getGuideline,
  listGuidelines,
  toggleGuideline,
  updateGuideline,
} from '#main/runtime/index.ts';
import {
  GuidelineCreateSchema,
  GuidelineGenerateStreamInputSchema,
  GuidelineUpdateSchema,
} from '#shared/schemas/guideline.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { procedure, router } from './procedure.ts';

const byId = procedure.input(z.object({ id: z.string() }));

/** Standing rules for agents and playbooks. */
export const guidelinesRouter = router({
  list: procedure
    .input(
      z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID), active: z.boolean().optional() }),
    )
    .query(({ input }) => listGuidelines(input.workspaceId, input.active)),
  getById: byId.query(({ input }) => getGuideline(input.id)),
  create: procedure.input(GuidelineCreateSchema).mutation(({ input }) => createGuideline(input)),
  update: procedure.input(GuidelineUpdateSchema).mutation(({ input }) => updateGuideline(input)),
  delete: byId.mutation(({ input }) => {
    // Nothing is read from the result, so success here means only that the deletion didn't throw.
    deleteGuideline(input.id);
    return { success: true };
  }),
  toggleActive: byId.mutation(({ input }) => toggleGuideline(input.id)),
  generateStream: procedure
    .input(GuidelineGenerateStreamInputSchema)
    .subscription(({ input, signal }) => draftGuideline(input, signal)),
});
