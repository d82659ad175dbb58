/*
 * Finds chats by title with one SQL statement and then gives direct chats the title they have at
 * home. Chats that belong to planning, agent building or rooms are left out, by the prefix of
 * their title or by their session id. The rows keep their order, the last updated first, through
 * the renaming.
 */
import { getSqlite } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { roomChats } from '#main/rooms/directory/index.ts';
import { escapeLike } from '#shared/escapeLike.ts';
import {
  AGENT_BUILDER_SESSION_TITLE_PREFIX,
  DIRECT_SESSION_TITLE_PREFIX,
  PLANNING_SESSION_TITLE_PREFIX,
  ROOM_SESSION_TITLE_PREFIX,
} from '#shared/schemas/chatSessionTitles.ts';

export interface FoundChat {
  id: string;
  name: string;
  /**
   * The highest id among the authoring sessions tied to the chat, null when there is none.
   */
  authoringSessionId: string | null;
}

type ChatRow = FoundChat & { agentId: string | null };

/**
 * Compares the first characters exactly. With LIKE, case would be ignored and a % or _ in a prefix
 * would match other characters.
 */
const begins = (prefix: string) => `substr(title, 1, ${prefix.length}) = '${prefix}'`;
const ELSEWHERE = [
  PLANNING_SESSION_TITLE_PREFIX,
  AGENT_BUILDER_SESSION_TITLE_PREFIX,
  ROOM_SESSION_TITLE_PREFIX,
]
  .map(begins)
  .join(' OR ');

/** The chats that the chat's own list has. */
const CHAT_SQL = `
  SELECT id, title AS name, agent_id AS agentId,
    (SELECT max(authoring.id) FROM authoring_sessions authoring WHERE authoring.chat_session_id = chat.id)
      AS authoringSessionId
  FROM chat_sessions chat
  WHERE workspace_id = @workspaceId AND title LIKE @pattern ESCAPE '\\'
    AND NOT (${ELSEWHERE}) AND (@oneTeammate OR NOT ${begins(DIRECT_SESSION_TITLE_PREFIX)})
    AND id NOT IN (SELECT value FROM json_each(@roomChats))
  ORDER BY updated_at DESC LIMIT @limit`;

/** The workspace's chats whose title holds the typed text, the last one used first. */
export function findChats(workspaceId: string, typed: string, limit: number): FoundChat[] {
  // Direct chats are found just when this flag is on. It is bound as 1 or 0, since SQLite has no
  // boolean to bind.
  const oneTeammate = getProgramFlag(workspaceId, 'programs.oneTeammate');
  const rows = getSqlite()
    .prepare<[object], ChatRow>(CHAT_SQL)
    .all({
      workspaceId,
      limit,
      pattern: `%${escapeLike(typed.trim())}%`,
      oneTeammate: oneTeammate ? 1 : 0,
      roomChats: JSON.stringify([...roomChats.roomSessionIds(workspaceId)]),
    });
  const isDirect = ({ name }: ChatRow) => name.startsWith(DIRECT_SESSION_TITLE_PREFIX);
  // Saves looking up the home titles when no direct chat was found.
  if (!rows.some(isDirect)) return rows;
  const homeTitle = roomChats.directSessionHomeTitles(workspaceId);
  return rows.map((row) =>
    isDirect(row) ? { ...row, name: homeTitle({ title: row.name, agentId: row.agentId }) } : row,
  );
}
