import { getSqlite, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { programForRoomSession } from '#main/rooms/definitions/index.ts';
import { askAgain, QUIT_NOTE, type WaitingCall } from '#main/runtime/index.ts';
import { BROWSER_INTEGRATION_ID } from '#shared/browser/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';

const log = createLogger('chat-recovery');

/** Longer than a holiday. What is older has been settled in another way. */
const ASK_WINDOW_MS = 30 * 24 * 60 * 60 * 1000;

/** Puts the approvals back that waited in chats when Tavrin closed. Says in which chats. */
export async function askAgainAfterClosing(now: number): Promise<Set<string>> {
  const asked = new Set<string>();
  for (const call of findWaitingCalls(now)) {
    const { sessionId } = call;
    try {
      await askAgain(call);
      asked.add(sessionId);
    } catch (err) {
      log.warn({ err, sessionId }, 'An approval that waited could not be asked for again');
    }
  }
  return asked;
}

/**
 * The last question of each chat whose last turn ended with Tavrin, unless the owner has written since. Runs ask again
 * by themselves, and so do planners.
 */
function findWaitingCalls(now: number): WaitingCall[] {
  return getSqlite()
    .prepare<unknown[], { workspaceId: string; sessionId: string; inputId: string; props: string }>(
      `SELECT chat.workspace_id AS workspaceId, chat.id AS sessionId, gate.input_id AS inputId, gate.props
       FROM chat_input_gates gate
       JOIN chat_sessions chat ON chat.id = gate.session_id
       JOIN chat_messages last ON last.rowid = (SELECT max(rowid) FROM chat_messages WHERE session_id = chat.id)
       WHERE gate.status = 'cancelled' AND gate.panel_type = 'tool_approval' AND gate.created_at >= ?
         AND gate.rowid = (SELECT max(rowid) FROM chat_input_gates WHERE session_id = chat.id)
         AND (last.role = 'user' OR last.ending ->> 'note' = ?)
         AND gate.created_at >= (
           SELECT max(created_at) FROM chat_messages WHERE session_id = chat.id AND role = 'user'
         )
         AND chat.id NOT IN (SELECT chat_session_id FROM authoring_sessions WHERE chat_session_id IS NOT NULL)`,
    )
    .all(timestamp(now - ASK_WINDOW_MS), QUIT_NOTE)
    .flatMap(({ props: stored, ...chat }) => {
      const props = parseJson(stored);
      const toolName = isRecord(props) && textOf(props.toolName);
      if (!toolName || !isRecord(props.args) || programForRoomSession(chat.workspaceId, chat.sessionId))
        return [];
      // The page that it was about is gone, and of a secret only a mark was stored.
      const isLost = props.integrationId === BROWSER_INTEGRATION_ID || stored.includes('[REDACTED:');
      return isLost ? [] : [{ ...chat, toolName, args: props.args }];
    });
}
