import { z } from 'zod';
import { deleteAgentUnlessRoomsNeedIt } from '#main/rooms/workspace/index.ts';
import {
  createAgent,
  duplicateAgent,
  exportAgent,
  getAgent,
  listAgents,
  setAgentSkills,
  startBuilderSession,
  updateAgent,
} from '#main/runtime/index.ts';
import { AgentCreateSchema, AgentUpdateSchema } from '#shared/schemas/agent.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = z.object({ workspaceId: z.string() });
const ofAgent = procedure.input(z.object({ id: z.string() }));

/** The agents that the owner works with. */
export const agentsRouter = router({
  list: procedure.input(inWorkspace).query(({ input }) => listAgents(input.workspaceId)),
  getById: procedure
    .input(z.object({ id: z.string(), workspaceId: z.string().optional() }))
    .query(({ input }) => getAgent(input.id, input.workspaceId)),
  create: procedure.input(AgentCreateSchema).mutation(({ input }) => createAgent(input)),
  update: procedure.input(AgentUpdateSchema).mutation(({ input }) => updateAgent(input)),
  setEnabledSkills: ofAgent
    .input(z.object({ enabledSkills: z.array(z.string()).nullable() }))
    .mutation(({ input }) => setAgentSkills(input.id, input.enabledSkills)),
  duplicate: ofAgent.mutation(({ input }) => duplicateAgent(input.id)),
  delete: procedure
    .input(z.object({ id: z.string() }))
    .mutation(({ input }) => deleteAgentUnlessRoomsNeedIt(input.id)),
  export: ofAgent.mutation(async ({ input }) => ({ cancelled: !(await exportAgent(input.id)) })),
  startBuilderSession: procedure
    .input(inWorkspace.extend({ intent: z.string().min(1).max(10_000) }))
    .mutation(({ input }) => startBuilderSession(input.workspaceId, input.intent)),
});
