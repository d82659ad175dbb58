import type { AgentTask } from '#main/contracts/agents.ts';
import { isOwnersStatement } from '#main/knowledge/index.ts';
import { isBeforeOwner } from '#main/tools/index.ts';
import type { Act } from '#shared/approval/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { toolFacts } from '#shared/tools/index.ts';
import type { TurnHooks } from '../turn/hooks.ts';
import { ruleOnCall } from '../turn/tools/approveTool.ts';
import type { TurnToolCall } from '../turn/turn.ts';
import { hasOutsideText, isApprovedWhole, isQuoting, noteApprovedWhole } from './outsideText.ts';

const LASTING_KINDS = new Set(['guideline', 'skill', 'hook', 'agent', 'agent_config', 'custom_tool']);

function whatItSetsUp({ name, input }: TurnToolCall): Act['setsUp'] {
  // Knowledge steers every agent.
  if (name === 'edit') return input.target === 'context_file' ? 'something_new' : undefined;
  if (name !== 'output') return toolFacts(name)?.setsUp;
  const { activationMode } = isRecord(input.payload) ? input.payload : input;
  const isLasting =
    LASTING_KINDS.has(String(input.kind)) || (input.kind === 'context_file' && activationMode === 'always');
  return isLasting ? 'something_new' : undefined;
}

/**
 * What agents remember, what they are told and what starts by itself steers all later work, so a text that misleads an
 * agent today must not get there unseen.
 */
export const lastingChangeGuard: TurnHooks = {
  name: 'lasting changes',
  mustAnswer: true,
  async beforeTool(turn, call) {
    const { task } = turn;
    const setsUp = whatItSetsUp(call);
    if (!setsUp || task.runMode === 'rehearsal' || isApprovedWhole(turn, call)) return undefined;
    // Rooms only save documents: the tool refuses everything else, so there is nothing to ask.
    if (task.roomScope && call.name === 'output') return undefined;
    // It begins switched off, and the owner is told.
    if (call.input.kind === 'hook' && !isBeforeOwner({ task })) return undefined;
    const isOwners = isToldByOwner(task, call);
    if (isOwners === 'wholly') noteApprovedWhole(call);
    if (isOwners) return undefined;
    const act = { setsUp, hasOutsideText: hasOutsideText(turn) };
    const ruling = await ruleOnCall(turn, call, act, { reason: REASONS[setsUp] });
    if (ruling === 'allowed') return undefined;
    if (ruling === 'left_undone')
      return { refuse: leftUndone(call.name), outcome: 'rejected', heldBack: true };
    if (ruling === 'declined')
      return { refuse: 'The owner did not want this. Go on without it.', outcome: 'rejected' };
    noteApprovedWhole(call);
    return { approved: true };
  },
};

/** "Remember that…": a question would only repeat what he has just said. */
const isToldByOwner = (task: AgentTask, { name, input }: TurnToolCall) => {
  const { type, userMessage = '' } = task;
  const isHisMessage = type === 'chat' && isBeforeOwner({ task }) && !isQuoting(userMessage);
  return (
    name === 'save_learning' && isHisMessage && isOwnersStatement(userMessage, Object.values(input).join(' '))
  );
};

const leftUndone = (tool: string) =>
  `"${tool}" was not done: it would change later work, and nobody is present to approve that. Suggest it in your answer.`;

const REASONS = {
  something_new:
    'This changes how your agents work from now on, and the agent has read texts that others may have written.',
  a_change: 'This changes what one of your workflows does from now on.',
};
