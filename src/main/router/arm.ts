import { z } from 'zod';
import {
  ARM_PERIODS,
  buildAgentReport,
  buildAgentSummaryLine,
  buildArmReport,
  buildRoomSummaryLine,
} from '#main/models/index.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = z.object({ workspaceId: z.string() });
const ofAgent = inWorkspace.extend({ agentId: z.string() });
const forPeriod = { period: z.enum(ARM_PERIODS).catch('month') };

/** What the rooms and agents of a workspace cost and got done. */
export const armRouter = router({
  report: procedure
    .input(inWorkspace.extend(forPeriod))
    .query(({ input }) => buildArmReport(input.workspaceId, input.period)),
  agent: procedure
    .input(ofAgent.extend(forPeriod))
    .query(({ input }) => buildAgentReport(input.workspaceId, input.agentId, input.period)),
  agentLine: procedure
    .input(ofAgent)
    .query(({ input }) => buildAgentSummaryLine(input.workspaceId, input.agentId)),
  roomLine: procedure
    .input(inWorkspace.extend({ programId: z.string() }))
    .query(({ input }) => buildRoomSummaryLine(input.workspaceId, input.programId)),
});
