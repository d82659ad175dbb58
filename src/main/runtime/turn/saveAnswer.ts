import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { chatSessions, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { cutAtWord } from '#shared/cutAtWord.ts';
import type { AnswerEnding } from '#shared/schemas/answerEnding.ts';
import { incognitoChatStore } from '../chat/IncognitoChatStore.ts';
import { saveAnswerOrKeep } from '../chat/unsavedAnswers.ts';
import { traceForSaving } from '../events/traceForSaving.ts';
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import { roomChats } from '#main/rooms/directory/index.ts';
import type { Turn } from './turn.ts';

const log = createLogger('agent-runtime');

const TITLE_CHARS = 60;

/** A chat's turns are its messages; a run's step is one only in the chat of the room that it works for. */
const chatOf = ({ type, sessionId, roomScope }: AgentTask): string | undefined =>
  type === 'chat' || roomScope?.sessionId === sessionId ? sessionId : undefined;

/** Writes the turn's answer into its chat. Never fails: the owner has read the answer already. */
export function saveAssistantMessage(turn: Turn, content: string, ending?: AnswerEnding): void {
  const { id, task, model, usage } = turn;
  const { authoringSessionId, secretsAccessed, mode = 'action' } = task;
  const sessionId = chatOf(task);
  if (!sessionId) return;
  try {
    const message = {
      id,
      sessionId,
      role: 'assistant' as const,
      content: turn.redact(content),
      model,
      mode,
      executionTrace: traceForSaving(turn.trace, secretsAccessed).map((event) => ({ ...event })),
      tokenUsage: { ...usage },
      ending: ending ? turn.redact(ending) : null,
      createdAt: timestamp(),
    };
    if (task.incognito) {
      incognitoChatStore.append(message);
      return;
    }
    saveAnswerOrKeep({ ...message, private: task.private ?? false, roomSource: roomSourceOf(task) });
    if (authoringSessionId && message.content) {
      mirrorAuthoringChatMessage({
        authoringSessionId,
        chatSessionId: sessionId,
        messageId: id,
        content: message.content,
      });
    }
  } catch (err) {
    log.error(
      { err, sessionId, messageId: id },
      'Failed to save assistant message — UI will show it as disappeared',
    );
  }
}

/** What the owner has read of a room's reply stays when it is stopped, unless its request has gone with it. */
export function saveStoppedRoomReply(turn: Turn, words: string): void {
  try {
    if (words && roomSourceOf(turn.task)) saveAssistantMessage(turn, words);
  } catch (err) {
    log.warn({ err, runId: turn.task.runId }, 'The last words of a stopped reply were not saved');
  }
}

/** The request that a message in a room's chat answers. */
function roomSourceOf({
  type,
  workspaceId,
  runId,
  sessionId,
  stepId,
  roomScope,
  executionAttempt,
}: AgentTask) {
  const requestId = roomScope?.requestId;
  if (type !== 'playbook-step' || !runId || !requestId || roomScope.sessionId !== sessionId) return null;
  const request = roomChats.findRequest(workspaceId, roomScope.roomId, requestId);
  return (
    request && {
      requestId,
      runId: request.runId,
      correlationId: runId,
      stepId: executionAttempt?.stepId ?? stepId ?? null,
    }
  );
}

/** Copies an answer into the log of events that the view of a playbook being written follows. */
export function mirrorAuthoringChatMessage(message: {
  authoringSessionId: string;
  chatSessionId: string;
  messageId: string;
  content: string;
}): void {
  const { authoringSessionId, ...payload } = message;
  try {
    if (!planAuthoring.hasSingleBus(authoringSessionId)) return;
    planAuthoring.recordAndPublish(authoringSessionId, 'chat_message', { ...payload, role: 'assistant' });
  } catch (err) {
    log.warn({ err, authoringSessionId }, 'mirror authoring chat message failed (non-fatal)');
  }
}

/** What a chat is called until there is a better name. */
export const titleFromMessage = (message: string): string => cutAtWord(message.trim(), TITLE_CHARS);

/** Moves the chat to the top of the list, and names it after its first message. */
export function maybeUpdateSessionTitle({ sessionId, userMessage, incognito }: AgentTask): void {
  if (!sessionId) return;
  try {
    const session = getDb()
      .select({ title: chatSessions.title })
      .from(chatSessions)
      .where(eq(chatSessions.id, sessionId))
      .get();
    if (!session) return;
    // The words of an incognito chat stay off the disk, its title included.
    const isUnnamed = session.title === 'New Chat' && !incognito;
    const title = isUnnamed && titleFromMessage(userMessage ?? '');
    getDb()
      .update(chatSessions)
      .set({ updatedAt: timestamp(), ...(title && { title }) })
      .where(eq(chatSessions.id, sessionId))
      .run();
  } catch (err) {
    log.debug({ err, sessionId }, 'Could not update the chat session (non-fatal)');
  }
}

/** Whether a turn of the planner brought its plan to an end, for the records of the session. */
export function recordAuthoringDraftOutcome({ task, trace }: Turn): void {
  const { authoringSessionId, runId } = task;
  if (!authoringSessionId) return;
  const finalized = trace.some(
    (event) =>
      event.type === 'tool_result' && event.tool === 'propose_semantic_plan' && event.outcome === 'ok',
  );
  setImmediate(() => {
    try {
      planAuthoring.recordDraftAttempt({ authoringSessionId, runId, finalized });
    } catch (err) {
      log.warn({ err, authoringSessionId }, 'recordDraftAttemptOutcome failed (non-fatal)');
    }
  });
}
