import { getSqlite } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { programForRoomSession } from '#main/rooms/definitions/index.ts';
import {
  askAgain,
  QUIT_NOTE,
  readApproval,
  saveCutOffAnswers,
  type WaitingCall,
} from '#main/runtime/index.ts';
import { BROWSER_INTEGRATION_ID } from '#shared/browser/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';
import { NEVER_RAN } from '#shared/schemas/agentEvent.ts';

const log = createLogger('chat-recovery');

/** Puts the approvals back that waited in chats when Tavrin closed. Says in which chats. */
export async function askAgainAfterClosing(): Promise<Set<string>> {
  saveCutOffAnswers();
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

interface LastQuestion {
  workspaceId: string;
  sessionId: string;
  inputId: string;
  props: string;
  /** Of the owner. Null where he has given none. */
  answer: string | null;
  askedAt: string;
  /** What the answer that Tavrin's end cut off had done, and when that was stored. */
  trace: string;
  storedAt: string;
}

/** What each chat was asking when Tavrin closed. Runs ask again by themselves, and so do planners. */
function findWaitingCalls(): WaitingCall[] {
  return getSqlite()
    .prepare<unknown[], LastQuestion>(
      `SELECT chat.workspace_id AS workspaceId, chat.id AS sessionId, gate.input_id AS inputId, gate.props,
         gate.answer, gate.created_at AS askedAt, last.execution_trace AS trace, last.created_at AS storedAt
       FROM chat_input_gates gate
       JOIN chat_sessions chat ON chat.id = gate.session_id
       JOIN chat_messages last ON last.rowid = (SELECT max(rowid) FROM chat_messages WHERE session_id = chat.id)
       WHERE gate.status IN ('expired', 'answered') AND gate.panel_type = 'tool_approval'
         AND gate.rowid = (SELECT max(rowid) FROM chat_input_gates WHERE session_id = chat.id)
         AND last.ending ->> 'note' = ?
         AND chat.id NOT IN (SELECT chat_session_id FROM authoring_sessions WHERE chat_session_id IS NOT NULL)`,
    )
    .all(QUIT_NOTE)
    .flatMap((question) => {
      const { workspaceId, sessionId, inputId, answer } = question;
      const props = parseJson(question.props);
      const toolName = isRecord(props) && textOf(props.toolName);
      if (!toolName || !isRecord(props.args) || programForRoomSession(workspaceId, sessionId)) return [];
      const { approved, args = props.args } = readApproval(answer);
      if (!isOfLastAnswer(question) || (answer !== null && !(approved && hasNotLeft(question)))) return [];
      // The page that it was about is gone, and of a secret only a mark was stored.
      const isLost =
        props.integrationId === BROWSER_INTEGRATION_ID ||
        JSON.stringify([props, args]).includes('[REDACTED:');
      return isLost ? [] : [{ workspaceId, sessionId, inputId, toolName, args }];
    });
}

const eventsOf = ({ trace }: LastQuestion): Record<string, unknown>[] => {
  const events = parseJson(trace);
  return Array.isArray(events) ? events.filter(isRecord) : [];
};

/** An earlier question that came to nothing is over. After a crash the answer was stored before it asked. */
const isOfLastAnswer = (question: LastQuestion): boolean =>
  question.askedAt >= question.storedAt ||
  eventsOf(question).some(({ type, inputId }) => type === 'ui_panel' && inputId === question.inputId);

/** Who says yes and closes Tavrin at once may be faster than the call. */
function hasNotLeft(question: LastQuestion): boolean {
  const result = eventsOf(question).findLast(({ type }) => type === 'tool_result');
  return isRecord(result?.output) && result.output.error === NEVER_RAN;
}
