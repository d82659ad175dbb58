/*
 * Gives the planner one read-only view of its session: the raw row's requirements, plan and
 * compile result, the computed agenda and the steps. The row is looked up by the session id of the
 * tool context, while computeAuthoringAgenda does its own lookup by the same id.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { deriveStepName } from '#main/plans/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { defineTool } from '#main/tools/index.ts';
import { readStepRows } from '../steps/stepRows.ts';
import { computeAuthoringAgenda } from './agenda.ts';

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
    const session =
      authoringSessionId &&
      getDb().select().from(authoringSessions).where(eq(authoringSessions.id, authoringSessionId)).get();
    // A session of another workspace gets the same error as a missing one, so the two cannot be
    // told apart.
    if (!session || session.workspaceId !== workspaceId) {
      return { error: 'get_authoring_state requires an active authoring session' };
    }
    // An agenda that could not be computed becomes null, so the key stays in the answer when it is
    // serialized. A step without a snapshot has no goal to derive a name from and is shown by its
    // id.
    return {
      state: session.state,
      revision: session.revision,
      agenda: computeAuthoringAgenda(session.id) ?? null,
      requirements: session.requirementsJson,
      semanticPlan: session.semanticPlanJson,
      semanticCompileResult: session.semanticCompileResultJson,
      steps: readStepRows(getDb(), session.id).map(({ stepId, state, physicalStepSnapshotJson: step }) => ({
        stepId,
        name: step ? deriveStepName(step.goal, stepId) : stepId,
        state,
      })),
    };
  },
});
