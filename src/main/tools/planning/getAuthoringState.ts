import { eq } from 'drizzle-orm';
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';

export const getAuthoringState: ToolDefinition = {
  name: 'get_authoring_state',
  description:
    'Read where the playbook that you are writing stands: what to do next, the requirements, the plan, the result of its last compile, and the steps with their ids and states.',
  inputSchema: { type: 'object', properties: {} },
  allowedAgentPrefixes: [PLANNER_ID_PREFIX],
  restrictedToAuthoringModes: ['semantic_ir'],
  permissionCategory: 'read_artifacts',
  preserveFullResult: true,
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  async execute(_input, { authoringSessionId, workspaceId }) {
    const session =
      authoringSessionId &&
      getDb().select().from(authoringSessions).where(eq(authoringSessions.id, authoringSessionId)).get();
    if (!session || session.workspaceId !== workspaceId) {
      return { error: 'get_authoring_state requires an active authoring session' };
    }
    return {
      state: session.state,
      revision: session.revision,
      agenda: planAuthoring.computeAuthoringAgenda(session.id) ?? null,
      requirements: session.requirementsJson,
      semanticPlan: session.semanticPlanJson,
      semanticCompileResult: session.semanticCompileResultJson,
      steps: planAuthoring.listSteps(session.id),
    };
  },
};
