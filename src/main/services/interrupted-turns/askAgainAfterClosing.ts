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
import { MAY_HAVE_RUN, NEVER_RAN } from '#shared/schemas/agentEvent.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';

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
      const { workspaceId, sessionId } = question;
      const props = parseJson(question.props);
      const toolName = isRecord(props) && textOf(props.toolName);
      if (!toolName || !isRecord(props.args) || programForRoomSession(workspaceId, sessionId)) return [];
      const call = stillWaiting(question, { toolName, args: props.args });
      // The page that it was about is gone, and of a secret only a mark was stored.
      const isLost =
        props.integrationId === BROWSER_INTEGRATION_ID ||
        JSON.stringify([props, call?.args]).includes('[REDACTED:');
      return call && !isLost ? [{ workspaceId, sessionId, ...call }] : [];
    });
}

type AskedCall = Pick<WaitingCall, 'toolName' | 'args'>;

/** Of the calls that the answer had written, the one from which the owner goes on. */
function stillWaiting(
  question: LastQuestion,
  asked: AskedCall,
): Omit<WaitingCall, 'workspaceId' | 'sessionId'> | undefined {
  const { inputId, answer, askedAt, storedAt } = question;
  const events = eventsOf(question);
  const shownAt = events.findIndex((event) => event.type === 'ui_panel' && event.inputId === inputId);
  const last = events.findLast(({ type }) => type === 'tool_call');
  const result = events.findLast(({ type }) => type === 'tool_result');
  const end = isRecord(result?.output) && result.output.error;
  // The answer was stored before it asked, or is one that was about to ask again.
  const isAsked =
    shownAt === -1
      ? askedAt >= storedAt || (last !== undefined && last.repeats === inputId)
      : events.indexOf(last ?? {}) < shownAt;
  const { approved, args = asked.args } = readApproval(answer);
  // Who says yes and closes Tavrin at once may be faster than the call. Where that may have left, its record says so.
  const isOpen =
    answer === null || (approved && (end === NEVER_RAN || (end === MAY_HAVE_RUN && isOutward(asked))));
  if (isAsked && isOpen) return { ...asked, args, inputId };
  // An earlier question that came to nothing is over.
  if (answer === null || !(isAsked || shownAt !== -1)) return undefined;
  // Of several mails the owner has answered for the first, and was not shown the next.
  const next = !isAsked && end === NEVER_RAN ? last : events.find(({ type }) => type === 'tool_requested');
  const id = textOf(next?.id);
  return id && next?.tool === asked.toolName && isRecord(next.input)
    ? { ...asked, args: next.input, inputId: id }
    : undefined;
}

const isOutward = ({ toolName }: AskedCall): boolean => connectionIdOfTool(toolName) !== undefined;

const eventsOf = ({ trace }: LastQuestion): Record<string, unknown>[] => {
  const events = parseJson(trace);
  return Array.isArray(events) ? events.filter(isRecord) : [];
};
