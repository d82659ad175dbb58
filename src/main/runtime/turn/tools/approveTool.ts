import type { AgentTask } from '#main/contracts/agents.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { decideAct, type Act, type ActDecision, type Standing } from '#shared/approval/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { whoGets } from '../../guards/dispatch/whoGets.ts';
import { askAboutCall } from '../askAboutCall.ts';
import type { Turn, TurnToolCall } from '../turn.ts';
import { coerceToolArgs } from './coerceToolArgs.ts';

/**
 * Asks the owner about a call that he must see first. Answers why it must not run, or nothing. Connections ask for
 * themselves when the call is sent, because their own settings decide about it.
 */
export async function approveTool(turn: Turn, call: TurnToolCall): Promise<string | undefined> {
  const { name: toolName, definition } = call;
  const proposal = turn.task.runId ? undefined : proposalOf(call, turn.task);
  if (proposal) call.input = proposal;
  const asksItself = definition.asksOwnerItself || definition.name.startsWith('__');
  if (asksItself || turn.task.runMode === 'rehearsal') return undefined;
  const ruling = await ruleOnCall(turn, call, { isProposal: proposal !== undefined });
  if (ruling === 'declined') return `"${toolName}" was not approved and was not done.`;
  return ruling === 'left_undone'
    ? `"${toolName}" needs the owner's approval, and nobody is present to give it. It was not done. Say so in your answer.`
    : undefined;
}

/** Read as the tool will read it: what is a proposal only then would run without the owner's yes. */
function proposalOf({ definition, input }: TurnToolCall, task: AgentTask) {
  const { value } = coerceToolArgs(input, definition.inputSchema);
  return isRecord(value) ? definition.asProposal?.(value, task) : undefined;
}

type Ruling =
  /** Nobody had to be asked. */
  | 'allowed'
  | 'approved'
  | 'declined'
  /** No question reaches the owner. */
  | 'left_undone';

/** Decides about a call of a turn, and asks the owner where it is his to say. `panel`: what he is told beside it. */
export async function ruleOnCall(
  turn: Turn,
  call: TurnToolCall,
  { hasOutsideText, ...facts }: Omit<Act, 'effect' | 'reaches'> & Pick<Standing, 'hasOutsideText'> = {},
  panel: { reason?: string; workflowApprovalTitle?: string } = {},
): Promise<Ruling> {
  const { task } = turn;
  const { name: toolName, sideEffects, input: args, definition } = call;
  const { workspaceId } = task;
  const decision = decideAct(
    {
      // What a built-in tool does stays in the workspace, unless it says otherwise.
      effect: sideEffects ?? 'internal_write',
      reaches: whoGets({ workspaceId, toolName, sideEffects, args, schema: definition.inputSchema }),
      ...facts,
    },
    { ...whoIsThere(task), hasOutsideText, allowed: allowedBefore(task, toolName) },
  );
  if (decision.answer !== 'ask') return decision.answer === 'do' ? 'allowed' : 'left_undone';
  const question = { reason: whyAsked(decision), ...(decision.isForced && { forceConfirm: true }), ...panel };
  return (await askAboutCall(turn, call, question)) ? 'approved' : 'declined';
}

/** Who could answer for the work. What an agent hands to a helper is as attended as its own, but a helper cannot ask. */
export const whoIsThere = ({
  unattended,
  startedByItself,
  isSubAgent,
}: AgentTask): Pick<Standing, 'isOwnerHere' | 'canAsk'> => ({
  isOwnerHere: !unattended && !startedByItself,
  canAsk: !unattended && !isSubAgent,
});

function allowedBefore(task: AgentTask, toolName: string): Standing['allowed'] {
  // There only the owner's decisions about the room count.
  if (task.roomScope) return undefined;
  if (approvesAllTools(task)) return 'everything';
  return task.autoApprovedToolNames?.includes(toolName) ? 'this_kind' : undefined;
}

/** Whether the owner has allowed all tools beforehand. In a run he may do so in the middle of it. */
export const approvesAllTools = ({ autoApproveTools, runId }: AgentTask): boolean =>
  autoApproveTools === true || (runId !== undefined && executionEngine.isToolAutoApprovedForRun(runId));

/** For an owner who may think that he has allowed it. */
export function whyAsked({ because }: ActDecision): string | undefined {
  if (because === 'message_by_itself')
    return 'Nobody has started this work by hand, so a message to somebody else always asks you.';
  return because === 'new_recipient'
    ? 'You have allowed such messages to people whom you know. This one goes to somebody new.'
    : undefined;
}
