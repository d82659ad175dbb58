/*
 * Puts the sourced claim service behind typed procedures: input is checked against the schemas
 * first, and the handlers then reshape it and pass it on. Three shared bases carry the common
 * inputs: a claim id, a container, or a whole spec. Where a procedure chains a second input onto a
 * base, tRPC merges both objects, so the handler sees the fields of both. Preview and commit take
 * the same input, so a caller can commit exactly what it previewed.
 */
import { z } from 'zod';
import { sourcedClaimService } from '#main/datasets/index.ts';
import { ContainerTypeSchema, SourcedClaimSpecSchema } from '#shared/schemas/sourcedClaim.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { router, procedure } from './procedure.ts';

const CallerSchema = z.object({ runId: z.string().optional(), sessionId: z.string().optional() });

const byId = procedure.input(z.object({ id: z.string() }));
const ofContainer = procedure.input(
  z.object({ containerType: ContainerTypeSchema, containerId: z.string() }),
);
/**
 * The handlers take spec out and pass the rest on as one options object, so a field added here
 * reaches the service without a change to them.
 */
const withSpec = procedure.input(
  CallerSchema.extend({
    spec: SourcedClaimSpecSchema,
    workspaceId: z.string().default(DEFAULT_WORKSPACE_ID),
  }),
);

/** The values and statements in documents that keep their source with them. */
export const sourcedClaimsRouter = router({
  validate: procedure
    .input(SourcedClaimSpecSchema)
    .mutation(({ input }) => sourcedClaimService.validateSpec(input)),

  preview: withSpec.mutation(({ input: { spec, ...options } }) => sourcedClaimService.preview(spec, options)),

  commit: withSpec.mutation(({ input: { spec, ...options } }) => sourcedClaimService.commit(spec, options)),

  update: byId
    .input(z.object({ patch: SourcedClaimSpecSchema.partial() }))
    .mutation(({ input }) => sourcedClaimService.update(input.id, input.patch)),

  delete: byId.mutation(({ input }) => ({ deleted: sourcedClaimService.delete(input.id) })),

  listForContainer: ofContainer.query(({ input }) =>
    sourcedClaimService.listForContainer(input.containerType, input.containerId),
  ),

  get: byId.query(({ input }) => sourcedClaimService.get(input.id)),

  refresh: byId
    .input(CallerSchema)
    .mutation(({ input: { id, ...caller } }) => sourcedClaimService.refresh(id, caller)),

  refreshContainer: ofContainer
    .input(CallerSchema)
    .mutation(({ input: { containerType, containerId, ...caller } }) =>
      sourcedClaimService.refreshContainer(containerType, containerId, caller),
    ),
});
