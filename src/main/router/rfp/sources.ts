/*
 * Reads and refreshes the health of a workspace's sources, and mines requirements from a
 * solicitation on request.
 */
import { z } from 'zod';
import {
  autoMineRequirementsFromSolicitation,
  mineRequirementsFromSolicitation,
  refreshRfpSourceHealth,
  requireOpportunity,
  rfpSourceHealth,
} from '#main/programs/rfp/index.ts';
import { inWorkspace } from '../procedure.ts';

export const sourceProcedures = {
  sourceHealth: inWorkspace.query(({ input }) => rfpSourceHealth(input.workspaceId)),
  refreshSourceHealth: inWorkspace.mutation(({ input }) => refreshRfpSourceHealth(input.workspaceId)),
  mineRequirements: inWorkspace
    .input(z.object({ opportunityId: z.string(), again: z.boolean().optional() }))
    .mutation(({ input: { workspaceId, opportunityId, again } }) => {
      // The mining functions receive only the id, so the workspace is checked here.
      const { id } = requireOpportunity(opportunityId, workspaceId);
      // Leaving again out counts as false and takes the automatic path.
      return again ? mineRequirementsFromSolicitation(id) : autoMineRequirementsFromSolicitation(id);
    }),
};
