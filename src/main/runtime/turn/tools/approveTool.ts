import type { AgentTask } from '#main/contracts/agents.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { isRecord } from '#shared/isRecord.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS } from '#shared/schemas/toolContract.ts';
import { askAboutCall } from '../askAboutCall.ts';
import type { Turn, TurnToolCall } from '../turn.ts';
import { coerceToolArgs } from './coerceToolArgs.ts';

/**
 * Whether the owner must see the call first. Connections ask for themselves when the call is sent, because
 * their own settings decide about it.
 */
function needsApproval(
  turn: Turn,
  { name, definition, sideEffects }: TurnToolCall,
  isProposal: boolean,
): boolean {
  const { autoApprovedToolNames = [] } = turn.task;
  const hasConsequences = sideEffects !== undefined && CONSEQUENTIAL_SIDE_EFFECTS.includes(sideEffects);
  if (definition.asksOwnerItself) return false;
  if (definition.name.startsWith('__') || !(hasConsequences || isProposal)) return false;
  return !autoApprovedToolNames.includes(name) && !approvesAllTools(turn.task);
}

/** Whether the owner has allowed all tools beforehand. In a run he may do so in the middle of it. */
export const approvesAllTools = ({ autoApproveTools, runId }: AgentTask): boolean =>
  autoApproveTools === true || (runId !== undefined && executionEngine.isToolAutoApprovedForRun(runId));

/** Asks the owner about a call with consequences. Answers why it must not run, or nothing. */
export async function approveTool(turn: Turn, call: TurnToolCall): Promise<string | undefined> {
  const proposal = turn.task.runId ? undefined : proposalOf(call, turn.task);
  if (proposal) call.input = proposal;
  if (!needsApproval(turn, call, proposal !== undefined) || turn.task.runMode === 'rehearsal')
    return undefined;
  const { name: toolName } = call;
  if (turn.task.unattended || turn.task.isSubAgent) {
    return `"${toolName}" needs the owner's approval, and nobody is present to give it. It was not done. Say so in your answer.`;
  }
  return (await askAboutCall(turn, call)) ? undefined : `"${toolName}" was not approved and was not done.`;
}

/** Read as the tool will read it: what is a proposal only then would run without the owner's yes. */
function proposalOf({ definition, input }: TurnToolCall, task: AgentTask) {
  const { value } = coerceToolArgs(input, definition.inputSchema);
  return isRecord(value) ? definition.asProposal?.(value, task) : undefined;
}
