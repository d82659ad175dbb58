import { eq, inArray } from 'drizzle-orm';
import { agents, authoringSessions, chatMessages, getDb, getSqlite, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { chatHistory, isOnPrivateRoute, agentRuntime } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { askAgainAfterClosing } from './askAgainAfterClosing.ts';

const log = createLogger('chat-recovery');

const INTERRUPTED_NOTE =
  'This reply was interrupted by an app restart before it finished. Send your message again (or ask me to continue) and I will pick it back up.';

const MINUTE_MS = 60_000;
const DEFAULT_RESUME_WINDOW_MS = 60 * MINUTE_MS;
const LONGEST_RESUME_WINDOW_MS = 6 * 60 * MINUTE_MS;

/** How far back a message still waits for its answer. */
const NOTE_WINDOW_MS = 24 * 60 * 60 * 1000;

/**
 * Answers the messages whose turns ended with the last process: an approval that waited is asked for again, a planner's
 * recent turn starts again, every other gets a note. To be called before the owner can write.
 */
export async function recoverDeadChatTurns(
  now: number = Date.now(),
): Promise<{ rekicked: number; noted: number }> {
  const askedAgain = await askAgainAfterClosing();
  const turns = findDeadTurns(now).filter(({ chatSessionId }) => !askedAgain.has(chatSessionId));
  const resumeWindowMs = getAuthoringResumeWindowMs();
  const counts = { rekicked: 0, noted: 0 };
  for (const turn of turns) {
    const ageMs = now - Date.parse(turn.createdAt);
    if (ageMs <= resumeWindowMs && (await startAgain(turn, ageMs))) counts.rekicked++;
    else if (insertNote(turn)) counts.noted++;
  }
  if (counts.rekicked + counts.noted > 0) {
    log.info({ deadTurns: turns.length, ...counts }, 'dead chat turns recovered on boot');
  }
  return counts;
}

/** How old a planner's turn may be to be started again. */
export function getAuthoringResumeWindowMs(): number {
  const lever = process.env.TAVRIN_AUTHORING_RESUME_WINDOW_MS;
  const asked = lever ? Number(lever) : Number.NaN;
  if (!Number.isFinite(asked)) return DEFAULT_RESUME_WINDOW_MS;
  return Math.min(Math.max(asked, MINUTE_MS), LONGEST_RESUME_WINDOW_MS);
}

/** False for every turn that no planner was drafting in. */
async function startAgain(turn: DeadTurn, ageMs: number): Promise<boolean> {
  const { authoring, agentId, chatSessionId, workspaceId } = turn;
  if (authoring?.state !== 'drafting' || !agentId) return false;
  const ids = { chatSessionId, authoringSessionId: authoring.id };
  try {
    await rekickDraftingTurn({
      ...ids,
      workspaceId,
      plannerAgentId: agentId,
      pendingMessageId: turn.messageId,
      userMessage: turn.content,
    });
    log.info({ ...ids, ageMs }, 'dead drafting turn re-dispatched on boot');
    return true;
  } catch (err) {
    log.warn({ err, ...ids }, 'drafting turn re-dispatch failed — falling back to interrupted note');
    return false;
  }
}

interface DraftingTurn {
  workspaceId: string;
  chatSessionId: string;
  authoringSessionId: string;
  plannerAgentId: string;
  /** The message that waits; it is stored already. */
  pendingMessageId: string;
  userMessage: string;
}

/** Starts a planner's turn again. Fails when it cannot be started. */
async function rekickDraftingTurn(turn: DraftingTurn): Promise<void> {
  const planner = getDb()
    .select({ enabledSkills: agents.enabledSkills, permissions: agents.permissions, tools: agents.tools })
    .from(agents)
    .where(eq(agents.id, turn.plannerAgentId))
    .get();
  await agentRuntime.sendMessage({
    type: 'chat',
    workspaceId: turn.workspaceId,
    agentId: turn.plannerAgentId,
    mode: 'action',
    sessionId: turn.chatSessionId,
    userMessage: turn.userMessage,
    conversationHistory: chatHistory(turn.chatSessionId, turn.pendingMessageId),
    ...(planner?.enabledSkills && { enabledSkills: planner.enabledSkills }),
    agentPermissions: planner?.permissions ?? [],
    agentToolWhitelist: planner?.tools ?? [],
    authoringSessionId: turn.authoringSessionId,
    ...(isOnPrivateRoute(turn.chatSessionId) && { private: true }),
  });
}

function insertNote({ chatSessionId }: DeadTurn): boolean {
  try {
    getDb()
      .insert(chatMessages)
      .values({
        id: generateId(),
        sessionId: chatSessionId,
        role: 'assistant',
        content: INTERRUPTED_NOTE,
        model: 'system-recovery',
        mode: 'action',
        executionTrace: [],
        tokenUsage: { input: 0, output: 0 },
        createdAt: timestamp(),
      })
      .run();
    return true;
  } catch (err) {
    log.warn({ err, chatSessionId }, 'failed to insert interrupted-turn note');
    return false;
  }
}

/** A message of the owner that nobody has answered. */
interface DeadTurn {
  messageId: string;
  content: string;
  createdAt: string;
  chatSessionId: string;
  workspaceId: string;
  agentId: string | null;
  /** The playbook session whose planner was to answer. */
  authoring: { id: string; state: string } | undefined;
}

/** The newest first. Incognito chats are left alone: they were not to outlive the window. */
function findDeadTurns(now: number): DeadTurn[] {
  const dead = getSqlite()
    .prepare<{ since: string }, Omit<DeadTurn, 'authoring'>>(
      `SELECT message.id AS messageId, message.content, message.created_at AS createdAt,
         chat.id AS chatSessionId, chat.workspace_id AS workspaceId, chat.agent_id AS agentId
       FROM chat_sessions chat JOIN chat_messages message ON message.rowid = (
         SELECT max(rowid) FROM chat_messages WHERE session_id = chat.id
       )
       -- First by the index on times: the last messages of all chats lie all over the file.
       WHERE chat.id IN (SELECT session_id FROM chat_messages WHERE created_at >= @since)
         AND message.role = 'user' AND message.created_at >= @since AND NOT chat.incognito
       ORDER BY message.created_at DESC`,
    )
    .all({ since: timestamp(now - NOTE_WINDOW_MS) });
  const { id, state, chatSessionId } = authoringSessions;
  const authoring = getDb()
    .select({ id, state, chatSessionId })
    .from(authoringSessions)
    .where(
      inArray(
        chatSessionId,
        dead.map((turn) => turn.chatSessionId),
      ),
    )
    .all();
  const byChat = new Map(authoring.map((session) => [session.chatSessionId, session]));
  return dead.map((turn) => ({ ...turn, authoring: byChat.get(turn.chatSessionId) }));
}
