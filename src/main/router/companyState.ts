/*
 * Serves the facts about the business that the owner sees and corrects. Every call is tied to a
 * workspace, and almost all go on to the knowledge module with that id first; `rooms` instead
 * filters the installed programs down to those that use these facts. Entities are addressed by
 * `entityId`, proposals by `claimId` and About facts by `factKey`, and the three aren't
 * interchangeable. When an About fact is saved without a key, its label serves as the key: the
 * label 'Address' is then stored under 'Address'.
 */
import { z } from 'zod';
import * as knowledge from '#main/knowledge/index.ts';
import { listInstalledPrograms } from '#main/rooms/workspace/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { router, procedure } from './procedure.ts';

/**
 * The workspace may be left out, but the input object may not: {} leads to the default workspace,
 * while no input at all is refused.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string().default(DEFAULT_WORKSPACE_ID) }));
const ofEntity = inWorkspace.input(z.object({ entityId: z.string() }));
/**
 * For proposals that wait for a decision, which is either to confirm or to reject them.
 */
const ofProposal = inWorkspace.input(z.object({ claimId: z.string() }));

/**
 * One value applies to the whole batch in `captureMany`, so facts of different authority need
 * separate calls. A batch holds at most 100 facts, and an empty one passes.
 */
const CaptureAuthoritySchema = z.enum(['user_confirmed', 'official_document', 'observed']);

/** What the owner holds to be true of the business. */
export const companyStateRouter = router({
  listFacts: inWorkspace.query(({ input }) => knowledge.listCompanyFacts(input.workspaceId)),
  rooms: inWorkspace.query(({ input }) =>
    listInstalledPrograms(input.workspaceId)
      .filter(({ usesCompanyState }) => usesCompanyState)
      .map(({ id, name, roomHandle }) => ({ programId: id, name, roomHandle })),
  ),

  captureMany: inWorkspace
    .input(
      z.object({
        facts: z.array(z.object({ categoryKey: z.string(), name: z.string().trim().min(1) })).max(100),
        authority: CaptureAuthoritySchema,
      }),
    )
    .mutation(({ input }) =>
      knowledge.captureConfirmedCompanyFacts(input.workspaceId, input.facts, input.authority),
    ),
  confirm: ofEntity.mutation(({ input }) => knowledge.confirmStateEntity(input.workspaceId, input.entityId)),
  deprecate: ofEntity
    .input(z.object({ reason: z.string().min(1).max(200).optional() }))
    .mutation(({ input }) => knowledge.deprecateStateEntity(input.workspaceId, input.entityId, input.reason)),
  edit: ofEntity
    .input(z.object({ name: z.string(), note: z.string().nullish() }))
    .mutation(({ input }) => knowledge.editStateEntity(input.workspaceId, input.entityId, input)),

  startResearch: inWorkspace
    .input(z.object({ sentence: z.string().trim().min(1).max(2000) }))
    .mutation(({ input }) => knowledge.startResearch(input)),

  saveAboutFact: inWorkspace
    .input(z.object({ label: z.string().trim().min(1), value: z.string(), factKey: z.string().optional() }))
    .mutation(({ input: { workspaceId, label, value, factKey } }) =>
      knowledge.saveOrganizationFact(workspaceId, factKey ?? label, value, label),
    ),
  retireAboutFact: inWorkspace
    .input(z.object({ factKey: z.string() }))
    .mutation(({ input }) => knowledge.retireOrganizationFact(input.workspaceId, input.factKey)),
  confirmAboutFact: ofProposal.mutation(({ input }) =>
    knowledge.confirmProposedFact(input.workspaceId, input.claimId),
  ),
  rejectAboutFact: ofProposal.mutation(({ input }) =>
    knowledge.rejectProposedFact(input.workspaceId, input.claimId),
  ),
});
