import { getSqlite } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { programForRoomSession } from '#main/rooms/definitions/index.ts';
import { askAgain, QUIT_NOTE, type WaitingCall } from '#main/runtime/index.ts';
import { BROWSER_INTEGRATION_ID } from '#shared/browser/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';

const log = createLogger('chat-recovery');

/** Puts the approvals back that waited in chats when Tavrin closed. Says in which chats. */
export async function askAgainAfterClosing(): Promise<Set<string>> {
  const asked = new Set<string>();
  for (const call of findWaitingCalls()) {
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

/** What each chat was asking when Tavrin closed. Runs ask again by themselves, and so do planners. */
function findWaitingCalls(): WaitingCall[] {
  return getSqlite()
    .prepare<unknown[], { workspaceId: string; sessionId: string; inputId: string; props: string }>(
      `SELECT chat.workspace_id AS workspaceId, chat.id AS sessionId, gate.input_id AS inputId, gate.props
       FROM chat_input_gates gate
       JOIN chat_sessions chat ON chat.id = gate.session_id
       JOIN chat_messages last ON last.rowid = (SELECT max(rowid) FROM chat_messages WHERE session_id = chat.id)
       WHERE gate.status = 'expired' AND gate.panel_type = 'tool_approval'
         AND gate.rowid = (SELECT max(rowid) FROM chat_input_gates WHERE session_id = chat.id)
         AND (last.role = 'user' OR last.ending ->> 'note' = ?)
         AND chat.id NOT IN (SELECT chat_session_id FROM authoring_sessions WHERE chat_session_id IS NOT NULL)`,
    )
    .all(QUIT_NOTE)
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
