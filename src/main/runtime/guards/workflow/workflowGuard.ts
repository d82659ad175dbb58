import { toolRegistry } from '#main/tools/index.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import { requestWorkflowHumanApproval } from './workflowApproval.ts';
import { workflowProgressError, type SideEffectLookup } from './workflowSteps.ts';

/** Some tools declare only that they read. */
const sideEffectOf: SideEffectLookup = (name) =>
  toolRegistry.getSideEffects(name) ??
  (toolRegistry.getSideEffectClass(name) === 'write' ? undefined : 'none');

/** Keeps the agent to the order of a workflow, and lets nothing past its approvals. */
export const workflowGuard: TurnHooks = {
  name: 'workflow approvals',
  mustAnswer: true,
  async beforeTool(turn, call) {
    const { task, trace } = turn;
    if (call.name === 'update_plan') {
      const error = workflowProgressError(task, call.input, trace, sideEffectOf);
      return error ? { refuse: error } : undefined;
    }
    // A rehearsal only pretends to act.
    if (task.runMode === 'rehearsal') return undefined;
    const { required, approved, error } = await requestWorkflowHumanApproval(
      turn,
      call,
      sideEffectOf(call.name),
    );
    if (!required) return undefined;
    return approved ? { approved: true } : { refuse: error ?? 'This was not approved.', outcome: 'rejected' };
  },
};
