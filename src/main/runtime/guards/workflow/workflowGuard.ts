/*
 * Decides before a tool call whether the workflow lets it run. Plan updates go to the progress
 * rules; other calls, outside a rehearsal, are checked against the current step, and ruleOnCall
 * then settles any approval that the step demands. The current step is worked out anew from the
 * task and the turn's trace, so the trace is the state on which the decisions rest. A call passes
 * without remark, passes as approved, or is refused with a reason.
 */
import type { AgentTask, CompiledTurnStep } from '#main/contracts/agents.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import { ruleOnCall } from '../../turn/tools/approveTool.ts';
import type { Turn, TurnToolCall } from '../../turn/turn.ts';
import {
  workflowProgressError,
  type SideEffectLookup,
  hasApprovalSteps,
  isWrite,
  stepUses,
  workflowActiveStep,
} from './workflowSteps.ts';

const MISSING_INSTRUCTIONS = 'Review this action before proceeding.';

/** Some tools declare only that they read. */
const sideEffectOf: SideEffectLookup = (name) =>
  toolRegistry.getSideEffects(name) ??
  (toolRegistry.getSideEffectClass(name) === 'write' ? undefined : 'none');

type HumanApproval = NonNullable<CompiledTurnStep['humanApproval']>;

/** The approval that a call needs by the workflow; undefined for a call that needs none. */
export function workflowApprovalForTool(
  task: AgentTask,
  toolName: string,
  sideEffect: SideEffectType | undefined,
  trace: readonly AgentEvent[] = [],
): HumanApproval | undefined {
  // The trace defaults to empty; the current step then follows from the task alone.
  const { compiledSteps = [] } = task;
  if (!isWrite(sideEffect) || !hasApprovalSteps(task)) return undefined;
  const current = workflowActiveStep(task, trace);
  // The current step has the first say. If it uses the tool but has no approval, the result is
  // undefined, even if a later step with the same tool needs one.
  if (current && stepUses(current, toolName)) return current.humanApproval;

  const approvalSteps = compiledSteps.filter(({ humanApproval }) => humanApproval);
  const matching = approvalSteps.filter((step) => stepUses(step, toolName));
  // This looks for the exact name in all steps, including those without an approval.
  const isNamed = compiledSteps.some(
    (step) => step.toolName === toolName || step.allowedTools?.includes(toolName),
  );
  // With Send as the current step, search_bids ends here: no approval step uses it, but Find names
  // it, so it needs no approval.
  if (matching.length === 0 && isNamed) return undefined;
  // Approval steps that use the tool narrow the choice. A write that no step knows, such as
  // delete_file, falls under all approvals of the workflow at once.
  return combine(
    (matching.length > 0 ? matching : approvalSteps).flatMap(({ humanApproval }) => humanApproval ?? []),
  );
}

function combine(approvals: HumanApproval[]): HumanApproval | undefined {
  // A single approval is passed on unchanged and none gives undefined. From two on they merge:
  // Send and Post become the operation id "send,post" with one line of instructions each.
  if (approvals.length <= 1) return approvals[0];
  return {
    operationId: approvals.map(({ operationId }) => operationId).join(','),
    title: 'Workflow approval',
    instructions: approvals
      .map(({ title, instructions }) => `${title}: ${instructions || MISSING_INSTRUCTIONS}`)
      .join('\n'),
  };
}

/**
 * If required is false, the workflow raises no objection, whatever approved says. A call is
 * refused when required is true and approved is false.
 */
interface WorkflowApproval {
  required: boolean;
  approved: boolean;
  /** Why the call must not run. */
  error?: string;
  /** It only lacks somebody who could approve it. */
  heldBack?: boolean | undefined;
}

const withheld = (error: string, heldBack?: boolean): WorkflowApproval => ({
  required: true,
  approved: false,
  error,
  heldBack,
});

/** Holds a call back that does not belong to the current step, and asks the owner where the step says so. */
async function requestWorkflowHumanApproval(
  turn: Turn,
  call: TurnToolCall,
  sideEffect: SideEffectType | undefined,
): Promise<WorkflowApproval> {
  const { task, trace } = turn;
  const { name: toolName } = call;
  // This comes before the approval lookup so that the owner is not asked about a write that is out
  // of order. Reads and workflows without approval steps skip it.
  if (isWrite(sideEffect) && hasApprovalSteps(task)) {
    const current = workflowActiveStep(task, trace);
    // No current step is left once all are finished, so further writes are withheld.
    if (!current) return withheld('The workflow has completed; additional write actions are not permitted.');
    if (!stepUses(current, toolName)) {
      const name = current.title || current.id;
      return withheld(`Complete “${name}” before performing an action outside that workflow step.`);
    }
  }
  // A write that gets this far belongs to the current step, so the lookup yields that step's own
  // approval, or undefined if it has none.
  const approval = workflowApprovalForTool(task, toolName, sideEffect, trace);
  if (!approval) return { required: false, approved: false };
  const { title, instructions } = approval;
  const panel = {
    workflowApprovalTitle: title,
    reason: `${title}: ${instructions || 'review this action before publication.'}`,
  };
  const ruling = await ruleOnCall(turn, call, { isReviewed: true }, panel);
  // Nobody could be asked, which differs from a refusal: heldBack takes over the task's unattended
  // flag, so the result can tell the two apart.
  if (ruling === 'left_undone') {
    return withheld(
      `Human approval is required by “${title}”. This action was withheld because nobody is present to approve it. ` +
        'Run interactively to review it.',
      task.unattended,
    );
  }
  // Whether a secret stands in it is still to be seen.
  if (ruling === 'allowed') return { required: false, approved: false };
  // Every ruling not handled above, other than "approved", ends as a refusal.
  return ruling === 'approved'
    ? { required: true, approved: true }
    : withheld('The workflow action was not approved and was not performed.');
}

/** Keeps the agent to the order of a workflow, and lets nothing past its approvals. */
export const workflowGuard: TurnHooks = {
  name: 'workflow approvals',
  mustAnswer: true,
  async beforeTool(turn, call) {
    const { task, trace } = turn;
    // Plan updates are checked before the rehearsal exit, so the order of steps holds in a
    // rehearsal as well.
    if (call.name === 'update_plan') {
      const error = workflowProgressError(task, call.input, trace, sideEffectOf);
      return error ? { refuse: error } : undefined;
    }
    // A rehearsal only pretends to act.
    if (task.runMode === 'rehearsal') return undefined;
    const { required, approved, error, heldBack } = await requestWorkflowHumanApproval(
      turn,
      call,
      sideEffectOf(call.name),
    );
    // Returning undefined instead of an approval avoids claiming a yes that the owner never gave.
    if (!required) return undefined;
    if (approved) return { approved: true };
    return { refuse: error ?? 'This was not approved.', outcome: 'rejected', heldBack };
  },
};
