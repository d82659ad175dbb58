/*
 * Answers the planner with a snapshot of the playbook session that it works in. The session's id
 * comes from the execution context and not from the model, and its row must belong to the same
 * workspace. The stored columns are then joined with the agenda and the steps, which planAuthoring
 * gives for that id.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { defineTool } from '../registry/defineTool.ts';

export const getAuthoringState = defineTool({
  name: 'get_authoring_state',
  description:
    'Read where the playbook that you are writing stands: what to do next, the requirements, the plan, the result of its last compile, and the steps with their ids and states.',
  input: z.object({}),
  allowedAgentPrefixes: [PLANNER_ID_PREFIX],
  restrictedToAuthoringModes: ['semantic_ir'],
  permissionCategory: 'read_artifacts',
  preserveFullResult: true,
  parallelSafe: true,
  reliability: 'idempotent_read',
  sideEffects: 'internal_read',
  riskLevel: 'low',
  run(_, { authoringSessionId, workspaceId }) {
    // Without an id no query runs, and the check below turns the call away.
    const session =
      authoringSessionId &&
      getDb().select().from(authoringSessions).where(eq(authoringSessions.id, authoringSessionId)).get();
    // A session of another workspace gets the same answer as a missing one.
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
});
