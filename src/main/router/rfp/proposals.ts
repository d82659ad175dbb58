/*
 * Answers whether an opportunity qualifies, starts a proposal draft for it, and lists drafts under
 * way and proposals by workspace. Starting a draft also needs a clientRequestId of 1 to 200
 * characters, which is passed on with the ids.
 */
import { z } from 'zod';
import {
  listRfpProposalDraftTasks,
  listRfpProposals,
  resolveQualification,
  startRfpProposalDraft,
} from '#main/programs/rfp/index.ts';
import { inWorkspace } from '../procedure.ts';

const ofOpportunity = inWorkspace.input(z.object({ opportunityId: z.string() }));

/** Whether the company can meet a solicitation, and its answer to it. */
export const proposalProcedures = {
  qualification: ofOpportunity.query(({ input }) =>
    resolveQualification(input.workspaceId, input.opportunityId),
  ),
  startProposalDraft: ofOpportunity
    .input(z.object({ clientRequestId: z.string().min(1).max(200) }))
    .mutation(({ input }) => startRfpProposalDraft(input)),
  proposalDraftTasks: inWorkspace.query(({ input }) => listRfpProposalDraftTasks(input.workspaceId)),
  proposals: inWorkspace.query(({ input }) => listRfpProposals(input.workspaceId)),
};
