import type { AgentTask } from '#main/contracts/agents.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { decideAct, type Act, type ActDecision, type Standing } from '#shared/approval/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { isAllowedMessage } from '../../guards/dispatch/allowedMessages.ts';
import { whoGets } from '../../guards/dispatch/whoGets.ts';
import { isMarkedWork } from '../../guards/markedWork.ts';
import { askAboutCall, type OtherCalls } from '../askAboutCall.ts';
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

export type Ruling =
  /** Nobody had to be asked. */
  | 'allowed'
  | 'approved'
  | 'declined'
  /** No question reaches the owner. */
  | 'left_undone';

/**
 * Decides about a call of a turn, and asks the owner where it is his to say. `panel`: what he is told beside it, and
 * which other calls his answer is for.
 */
export async function ruleOnCall(
  turn: Turn,
  call: TurnToolCall,
  {
    hasOutsideText = isMarkedWork(turn.task),
    ...facts
  }: Omit<Act, 'effect' | 'reaches'> & Pick<Standing, 'hasOutsideText'> = {},
  { others, ...panel }: { reason?: string; workflowApprovalTitle?: string; others?: OtherCalls } = {},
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
    { ...whoIsThere(task), hasOutsideText, allowed: allowedBefore(task, call) },
  );
  if (decision.answer !== 'ask') return decision.answer === 'do' ? 'allowed' : 'left_undone';
  const question = { reason: whyAsked(decision), ...(decision.isForced && { forceConfirm: true }), ...panel };
  return (await askAboutCall(turn, call, question, { decision, others })) ? 'approved' : 'declined';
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

function allowedBefore(task: AgentTask, { name: toolName, input: args }: TurnToolCall): Standing['allowed'] {
  // There only the owner's decisions about the room count.
  if (task.roomScope) return undefined;
  if (isAllowedMessage({ runId: task.runId, toolName, args })) return 'these_people';
  if (approvesAllTools(task)) return 'everything';
  return task.autoApprovedToolNames?.includes(toolName) ? 'this_kind' : undefined;
}

/** Whether the owner has allowed all tools beforehand. In a run he may do so in the middle of it. */
export const approvesAllTools = ({ autoApproveTools, runId }: AgentTask): boolean =>
  autoApproveTools === true || (runId !== undefined && executionEngine.isToolAutoApprovedForRun(runId));

/** For an owner who may think that he has allowed it. */
export function whyAsked({ because }: ActDecision): string | undefined {
  if (because === 'message_by_itself')
    return 'This work starts by itself, so a message to somebody else always asks you.';
  if (because === 'new_recipient')
    return 'You have allowed such messages to people whom you know. This one goes to somebody new.';
  return because === 'after_outside_text'
    ? 'You have allowed this in general. But this work has read what others wrote, and it has not done this for the same person, place or amount before.'
    : undefined;
}
