import { readInstalledMap } from '#main/db/index.ts';
import { enforceEmitContracts, evaluatePermission } from '#main/tools/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { StepTask } from './buildStepTask.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';

const FINALIZE = 'finalize_records';

/** Nothing is done in the agent's place that it could not have done itself. */
function mayPublish({ runMode, readOnly, agentToolDenylist, agentPermissions = [] }: StepTask): boolean {
  if (runMode === 'rehearsal' || readOnly || agentToolDenylist?.includes(FINALIZE)) return false;
  return evaluatePermission(FINALIZE, agentPermissions, 'write_artifacts').decision === 'allow';
}

/** Publishes the run's records as its plan or its pack declares, also when the agent forgot. Returns the events. */
export async function enforceRunContracts(task: StepTask, { planData }: PreparedPlaybook): Promise<AgentEvent[]> {
  if (!task.playbookId || !mayPublish(task)) return [];
  const { workspaceId, playbookId } = task;
  const pack = Object.values(readInstalledMap(workspaceId)).find(({ createdEntityIds }) =>
    createdEntityIds.playbookIds.includes(playbookId),
  );
  const results = await enforceEmitContracts({ planSteps: planData?.steps, packId: pack?.packId, workspaceId, task });
  return results.map(({ stepId: _, ...result }) => ({ type: 'contract_enforced', tool: FINALIZE, ...result }));
}
