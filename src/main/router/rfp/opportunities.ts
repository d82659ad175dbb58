/*
 * Takes the client's moves on a bid: deciding, advancing a stage, recording an outcome, reopening,
 * and sending out briefs. A change to one opportunity first resolves it together with its
 * workspace through idOf, then calls the program function. Decisions, stages, outcomes and
 * reopenings come back through presentRfpOpportunity, so the client gets one shape for all of
 * them.
 */
import { z } from 'zod';
import {
  acknowledgeAmendment,
  briefRecipients,
  emailRfpBrief,
  exportRfpBrief,
  listOpportunities,
  opportunityCitations,
  mineRequirementsInBackground,
  recordOutcome,
  reopenOpportunity,
  requireOpportunity,
  setBidDecision,
  setBriefRecipients,
  transitionStage,
} from '#main/programs/rfp/index.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';
import { presentRfpOpportunity, RfpBucketIdSchema, RfpStageSchema } from '#shared/rfp/index.ts';
import { inWorkspace } from '../procedure.ts';

/**
 * No handler here reads origin by itself; it travels inside the whole input to the functions that
 * decide, move, record or reopen.
 */
const ofOpportunity = inWorkspace.input(z.object({ id: z.string(), origin: z.string().max(80).optional() }));

/**
 * Looks the opportunity up by id and workspace together, because acknowledgeAmendment, for one, is
 * given nothing but the resulting id.
 */
const idOf = ({ id, workspaceId }: { id: string; workspaceId: string }) =>
  requireOpportunity(id, workspaceId).id;

/** The pipeline of bids. */
export const opportunityProcedures = {
  listOpportunities: inWorkspace.query(({ input }) => listOpportunities(input.workspaceId)),
  opportunityCitations: ofOpportunity.query(({ input: { id, workspaceId } }) =>
    opportunityCitations(workspaceId, requireOpportunity(id, workspaceId).dedupKey),
  ),
  setBidDecision: ofOpportunity
    .input(z.object({ decision: z.enum(['bid', 'no_bid']) }))
    .mutation(({ input }) => {
      // Must succeed before any mining starts, so a decision that throws triggers no work.
      const decided = setBidDecision(idOf(input), input.decision, input);
      // Only a bid needs the requirements; for no_bid nothing is started. The result is not
      // awaited.
      if (input.decision === 'bid') mineRequirementsInBackground(decided.id);
      // Shows the opportunity as the decision returned it, without waiting for what the mining
      // finds.
      return presentRfpOpportunity(decided);
    }),
  // The other stages are reached by a decision or an outcome, which is recorded with the move.
  transitionStage: ofOpportunity
    .input(z.object({ to: RfpStageSchema.extract(['drafting', 'review', 'submitted']) }))
    .mutation(({ input }) => presentRfpOpportunity(transitionStage(idOf(input), input.to, input))),
  recordOutcome: ofOpportunity
    .input(z.object({ outcome: z.enum(['won', 'lost']) }))
    .mutation(({ input }) => presentRfpOpportunity(recordOutcome(idOf(input), input.outcome, input))),
  reopen: ofOpportunity.mutation(({ input }) => presentRfpOpportunity(reopenOpportunity(idOf(input), input))),
  exportBrief: inWorkspace
    .input(z.object({ opportunityId: z.string().optional(), bucket: RfpBucketIdSchema.optional() }))
    .mutation(({ input }) => exportRfpBrief(input.workspaceId, input)),
  briefRecipients: inWorkspace.query(({ input }) => briefRecipients(input.workspaceId)),
  setBriefRecipients: inWorkspace
    .input(z.object({ recipients: z.array(emailAddressSchema).max(50) }))
    .mutation(({ input }) => setBriefRecipients(input.workspaceId, input.recipients)),
  emailBrief: inWorkspace
    .input(z.object({ bucket: RfpBucketIdSchema.optional() }))
    .mutation(({ input }) => emailRfpBrief(input.workspaceId, input.bucket)),
  acknowledgeAmendment: ofOpportunity.mutation(({ input }) => acknowledgeAmendment(idOf(input))),
};
