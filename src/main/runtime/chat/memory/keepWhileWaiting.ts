import type { AgentTask } from '#main/contracts/agents.ts';
import { createExchangeMemory } from '#main/knowledge/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { answersIn, type OwnersAnswer } from '../../turn/ownerChanges.ts';
import { findChatSession } from '../chatSessions.ts';
import { tellsAnything, whatOwnerHasTold } from './askWhatOwnerTold.ts';

const log = createLogger('memory-summarizer');

/** Whoever sits in front of it has answered by then, and what he told is kept once the turn has ended. */
const SOON_ANSWERED_MS = 20_000;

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
  let kept = Promise.resolve();
  let hasSaidMore = true;
  const keep = () => {
    if (!hasSaidMore) return;
    hasSaidMore = false;
    kept = kept
      .then(() => keepToldSoFar(turn, answersIn(questions)))
      .catch((err: unknown) => log.warn({ err }, 'What the owner told is kept only after the turn'));
  };
  return {
    follow(event: AgentEvent): void {
      if (turn.task.incognito) return;
      if (event.type === 'chat_message_queued') hasSaidMore = true;
      if (event.type === 'tool_call' || event.type === 'tool_result') {
        if (bareToolName(event.tool) !== 'ask_user') return;
        questions.push(event);
        hasSaidMore ||= event.type === 'tool_result';
      }
      if (event.type !== 'ui_panel' || !event.blocking) return;
      clearTimeout(timer);
      timer = setTimeout(keep, SOON_ANSWERED_MS).unref();
    },
    end: () => clearTimeout(timer),
    /** Settled once nothing is being kept any more. */
    kept: () => kept,
  };
}

async function keepToldSoFar(
  { sessionId, messageId, task }: WaitingTurn,
  answers: readonly OwnersAnswer[],
): Promise<void> {
  const { workspaceId, userMessage, private: isPrivate } = task;
  const told = await whatOwnerHasTold(task, answers);
  // He may have deleted the chat meanwhile.
  if (!tellsAnything(told) || !findChatSession(sessionId)) return;
  const said = [userMessage, ...answers.map(({ answer }) => answer)];
  const text = said.map((words) => `User: ${words}`).join('\n\n');
  createExchangeMemory({ workspaceId, sessionId, messageId, text, private: isPrivate }, told);
}
