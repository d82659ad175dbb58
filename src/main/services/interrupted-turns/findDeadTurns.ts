import { inArray } from 'drizzle-orm';
import { authoringSessions, getDb, getSqlite, timestamp } from '#main/db/index.ts';

/** How far back a message still waits for its answer. */
const NOTE_WINDOW_MS = 24 * 60 * 60 * 1000;

/** A message of the owner that nobody has answered. */
export interface DeadTurn {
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
export function findDeadTurns(now: number): DeadTurn[] {
  const dead = getSqlite()
    .prepare<[string], Omit<DeadTurn, 'authoring'>>(
      `SELECT message.id AS messageId, message.content, message.created_at AS createdAt,
         chat.id AS chatSessionId, chat.workspace_id AS workspaceId, chat.agent_id AS agentId
       FROM chat_sessions chat JOIN chat_messages message ON message.rowid = (
         SELECT max(rowid) FROM chat_messages WHERE session_id = chat.id
       )
       WHERE message.role = 'user' AND message.created_at >= ? AND NOT chat.incognito
       ORDER BY message.created_at DESC`,
    )
    .all(timestamp(now - NOTE_WINDOW_MS));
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
