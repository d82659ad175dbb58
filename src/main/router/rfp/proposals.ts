import { z } from 'zod';
import {
  listRfpProposalDraftTasks,
  listRfpProposals,
  resolveQualification,
  startRfpProposalDraft,
} from '#main/programs/rfp/index.ts';
import { serviceProcedure } from '../serviceProcedure.ts';

const ofWorkspace = serviceProcedure.input(z.object({ workspaceId: z.string() }));
const ofOpportunity = ofWorkspace.input(z.object({ opportunityId: z.string() }));

/** Whether the company can meet a solicitation, and its answer to it. */
export const proposalProcedures = {
  qualification: ofOpportunity.query(({ input }) =>
    resolveQualification(input.workspaceId, input.opportunityId),
  ),
  startProposalDraft: ofOpportunity
    .input(z.object({ clientRequestId: z.string().min(1).max(200) }))
    .mutation(({ input }) => startRfpProposalDraft(input)),
  proposalDraftTasks: ofWorkspace.query(({ input }) => listRfpProposalDraftTasks(input.workspaceId)),
  proposals: ofWorkspace.query(({ input }) => listRfpProposals(input.workspaceId)),
};
