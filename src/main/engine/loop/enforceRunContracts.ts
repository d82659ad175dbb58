import { installedPackForPlaybook } from '#main/db/index.ts';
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
export async function enforceRunContracts(
  task: StepTask,
  { planData }: PreparedPlaybook,
): Promise<AgentEvent[]> {
  if (!mayPublish(task)) return [];
  const { workspaceId, playbookId = '' } = task;
  const results = await enforceEmitContracts({
    planSteps: planData?.steps,
    packId: installedPackForPlaybook(workspaceId, playbookId) ?? undefined,
    workspaceId,
    task,
  });
  return results.map((result) => {
    // In a trace, `stepId` names the run's step and not the plan's.
    const { stepId: _, ...outcome } = result;
    return { type: 'contract_enforced', tool: FINALIZE, ...outcome };
  });
}
