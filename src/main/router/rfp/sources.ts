import { z } from 'zod';
import {
  autoMineRequirementsFromSolicitation,
  mineRequirementsFromSolicitation,
  refreshRfpSourceHealth,
  requireOpportunity,
  rfpSourceHealth,
} from '#main/programs/rfp/index.ts';
import { serviceProcedure } from '../serviceProcedure.ts';

const ofWorkspace = serviceProcedure.input(z.object({ workspaceId: z.string() }));

export const sourceProcedures = {
  sourceHealth: ofWorkspace.query(({ input }) => rfpSourceHealth(input.workspaceId)),
  refreshSourceHealth: ofWorkspace.mutation(({ input }) => refreshRfpSourceHealth(input.workspaceId)),
  mineRequirements: ofWorkspace
    .input(z.object({ opportunityId: z.string(), again: z.boolean().optional() }))
    .mutation(({ input: { workspaceId, opportunityId, again } }) => {
      const { id } = requireOpportunity(opportunityId, workspaceId);
      return again ? mineRequirementsFromSolicitation(id) : autoMineRequirementsFromSolicitation(id);
    }),
};
