import type { AgentTask } from '#main/contracts/agents.ts';
import { createExchangeMemory, findMemoryItem, type MemoryItem } from '#main/knowledge/index.ts';
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { answersIn, type OwnersAnswer } from '../../turn/ownerChanges.ts';
import { findChatSession } from '../chatSessions.ts';
import { tellsAnything, whatOwnerHasTold } from './askWhatOwnerTold.ts';
import { messagesToRemember, splitIntoExchanges, writeConversation } from './conversation.ts';

const log = createLogger('memory-summarizer');

/** Whoever sits in front of it has answered by then, and what he told is kept once the turn has ended. */
const SOON_ANSWERED_MS = 20_000;

const MESSAGES = 6;

interface WaitingTurn {
  sessionId: string;
  /** Of the answer. */
  messageId: string;
  task: AgentTask;
}

/**
 * Keeps what the owner has told in a turn that waits for him. It may do so for days, or end with Tavrin, and meanwhile
 * other work must know.
 */
export function keepWhileWaiting(turn: WaitingTurn) {
  const questions: AgentEvent[] = [];
  let timer: NodeJS.Timeout | undefined;
  const items: MemoryItem[] = [];
  let kept = Promise.resolve();
  // One that only asks again after a start: what was said before that was looked at then, and may be out of date.
  const since = turn.task.callsToBegin && timestamp();
  let hasSaidMore = since === undefined;
  let isWaiting = false;
  const keep = () => {
    if (!hasSaidMore) return;
    hasSaidMore = false;
    kept = kept
      .then(async () => void items.push(...(await keepToldSoFar(turn, answersIn(questions), since))))
      .catch((err: unknown) => log.warn({ err }, 'What the owner told is kept only after the turn'));
  };
  const keepSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(keep, SOON_ANSWERED_MS).unref();
  };
  return {
    follow(event: AgentEvent): void {
      if (turn.task.incognito) return;
      if (event.type === 'chat_message_queued') {
        hasSaidMore = true;
        if (isWaiting) keepSoon();
      }
      if (event.type === 'tool_result') isWaiting = false;
      if (event.type === 'tool_call' || event.type === 'tool_result') {
        if (bareToolName(event.tool) !== 'ask_user') return;
        questions.push(event);
        hasSaidMore ||= event.type === 'tool_result';
      }
      if (event.type !== 'ui_panel' || !event.blocking) return;
      isWaiting = true;
      keepSoon();
    },
    end: () => clearTimeout(timer),
    /**
     * Settled once nothing is being kept any more. Answers whether the owner has changed or taken back elsewhere, while
     * the turn waited, what he had told in it: his older words must not bring it back.
     */
    async isOvertaken(): Promise<boolean> {
      if (since !== undefined) keep();
      await kept;
      return (
        since !== undefined ||
        items.some(({ id, workspaceId, content }) => findMemoryItem(workspaceId, id)?.content !== content)
      );
    },
  };
}

async function keepToldSoFar(
  { sessionId, messageId, task }: WaitingTurn,
  answers: readonly OwnersAnswer[],
  since: string | undefined,
): Promise<MemoryItem[]> {
  const { workspaceId, private: isPrivate = false } = task;
  const told = await whatOwnerHasTold(task, answers, since);
  // He may have deleted the chat meanwhile.
  if (!tellsAnything(told) || !findChatSession(sessionId)) return [];
  // The turn may have begun with a notice of Tavrin's own.
  const exchange = splitIntoExchanges(messagesToRemember(sessionId, MESSAGES, { isPrivate })).at(-1) ?? [];
  const answered = answers.map(({ answer }) => ({ role: 'user', content: answer }));
  const text = writeConversation([...exchange, ...answered]);
  return createExchangeMemory({ workspaceId, sessionId, messageId, text, private: isPrivate }, told);
}
