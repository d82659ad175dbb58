/*
 * Puts a build's messages into the planner's chat and, where an answer is wanted, starts the
 * planner's agent on them. tellPlanner stores the text as a user message and then dispatches it
 * together with the earlier chat. The closing word after a build is only stored. A set of build
 * ids, filled and emptied from outside, silences that closing word for the builds in it.
 */
import { eq } from 'drizzle-orm';
import { agents, chatMessages, chatSessions, getDb, timestamp } from '#main/db/index.ts';
import { chatHistory, isOnPrivateRoute, agentRuntime } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { chatChannel } from '#shared/schemas/agentEvent.ts';
import { hasPassed, isLeftToRehearsal } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { log, type BuildRun } from './buildRun.ts';

const ALL_TESTED =
  'Every step is ready. Now the whole workflow is tried once, without sending or changing anything.';
const SOME_TESTED = 'The test has ended. The flow shows which steps still need a look.';

type PlannerChat = Pick<BuildRun, 'workspaceId' | 'authoringSessionId' | 'chatSessionId'>;

/** The builds whose result a call of `build_step` reports itself. */
const ownedSessions = new Set<string>();
/**
 * Takes the compile session id, not the authoring session id. Nothing here removes an id by
 * itself, so each registration needs its unregister call; until then the build gets no closing
 * message.
 */
export const registerBuildStepOwnedSession = (id: string): void => void ownedSessions.add(id);
export const unregisterBuildStepOwnedSession = (id: string): void => void ownedSessions.delete(id);
const isBuildStepOwnedSession = (id: string): boolean => ownedSessions.has(id);

export function appendChatMessage(
  sessionId: string,
  message: Pick<typeof chatMessages.$inferInsert, 'role' | 'content' | 'model' | 'mode'>,
): string {
  const id = generateId();
  getDb()
    .insert(chatMessages)
    .values({ ...message, id, sessionId, createdAt: timestamp() })
    .run();
  // Emitted after the insert, because the event carries only the session id and a listener has to
  // read the message from the database.
  agentRuntime.emit(chatChannel(sessionId), { type: 'chat_message_appended', sessionId });
  return id;
}

/**
 * Starts the planner's turn or joins the one that runs; false when the chat has no agent. Not `sendChatMessage`:
 * these are not the owner's words, and nothing may be learnt from them as if they were.
 */
async function dispatchPlannerEscalation({
  workspaceId,
  authoringSessionId,
  chatSessionId,
  userMessage,
  excludeMessageId,
}: PlannerChat & { userMessage: string; excludeMessageId: string }): Promise<boolean> {
  const { id, enabledSkills, permissions, tools } = agents;
  // The inner join gives no row both for an unknown chat and for one whose agent is missing, so
  // the two cases end in the same warning.
  const planner = getDb()
    .select({ id, enabledSkills, permissions, tools })
    .from(chatSessions)
    .innerJoin(agents, eq(agents.id, chatSessions.agentId))
    .where(eq(chatSessions.id, chatSessionId))
    .get();
  if (!planner) {
    log.warn({ chatSessionId }, 'planner escalation dispatch skipped — no agent on chat session');
    return false;
  }
  // The new message travels as userMessage, and its id is kept out of the history so that the
  // planner does not read it twice. A rejection passes on to the caller of tellPlanner; false is
  // returned only when there is no agent.
  await agentRuntime.sendMessage({
    type: 'chat',
    mode: 'action',
    workspaceId,
    authoringSessionId,
    agentId: planner.id,
    sessionId: chatSessionId,
    userMessage,
    userMessageId: excludeMessageId,
    conversationHistory: chatHistory(chatSessionId, excludeMessageId),
    ...(planner.enabledSkills && { enabledSkills: planner.enabledSkills }),
    agentPermissions: planner.permissions,
    agentToolWhitelist: planner.tools,
    ...(isOnPrivateRoute(chatSessionId) && { private: true }),
  });
  log.info({ chatSessionId }, 'planner escalation dispatched (sendMessage in flight)');
  return true;
}

/** Stores the message in the planner's chat and has it answered. */
export async function tellPlanner(chat: PlannerChat, userMessage: string): Promise<boolean> {
  const stored = { role: 'user', mode: 'action', content: userMessage } as const;
  // Stored first, because the dispatch needs the id. The message therefore stays in the chat even
  // when the planner is not reached.
  const excludeMessageId = appendChatMessage(chat.chatSessionId, stored);
  return dispatchPlannerEscalation({ ...chat, userMessage, excludeMessageId });
}

/** The planner's last word on a build is always the same, so no model is asked for it. */
export function maybeFirePostBuildNarration({
  compileSessionId,
  authoringSessionId,
  chatSessionId,
}: BuildRun): void {
  if (isBuildStepOwnedSession(compileSessionId)) return;
  try {
    // Demoted steps have left the plan and must not hold back the good news. One remaining step
    // that has neither passed nor been left to the rehearsal is enough for SOME_TESTED, while an
    // empty list counts as done.
    const steps = stepStateService.list(authoringSessionId).filter(({ state }) => state !== 'demoted');
    const isDone = steps.every((step) => hasPassed(step) || isLeftToRehearsal(step));
    const content = isDone ? ALL_TESTED : SOME_TESTED;
    appendChatMessage(chatSessionId, { role: 'assistant', content, mode: 'action' });
  } catch (err) {
    log.warn({ err }, 'the end of the build could not be told in the chat (non-fatal)');
  }
}
