import type { ListedChatMessage } from '#main/runtime/index.ts';
import type { AnswerEnding } from '#shared/schemas/answerEnding.ts';
import type { ActivityState } from '../model/activity/activityState.ts';
import { executionTraceToEvents } from '../model/activity/traceEvents.ts';
import { reduceTraceEvents, traceReducer } from '../model/activity/traceReducer.ts';

/** A message as the thread shows it. */
export interface SessionMessage {
  id: string;
  /** Stays the same when a message that was just sent gets its real id. */
  key: string;
  role: 'user' | 'assistant' | 'system';
  content: string;
  timestamp: string;
  /** The events of the turn that wrote it. */
  executionTrace?: unknown[] | null;
  /** The events are there, too many to come along. */
  traceOmitted?: boolean;
  /** Of a reply that is not whole. */
  ending?: AnswerEnding | null;
  /** A reply that the store could not take yet. */
  unsaved?: true;
  /** It waited for a turn that ended before reading it. */
  notSent?: boolean;
}

/** A message that was just sent: shown at once, before the main process has it. */
export interface Echo {
  key: string;
  sessionId: string | null;
  content: string;
  timestamp: string;
  /** Known once the main process has stored it. */
  userMessageId?: string;
}

/** The stored messages, and after them what was sent and is not among them yet. */
export function withEchoes(
  stored: readonly ListedChatMessage[],
  echoes: readonly Echo[],
  sessionId: string | null,
): SessionMessage[] {
  const keys = new Map(echoes.map(({ userMessageId, key }) => [userMessageId, key]));
  const unread = new Set(stored.flatMap(({ ending }) => ending?.unreadIds ?? []));
  const messages = stored.map(
    ({ id, role, content, createdAt, executionTrace, traceOmitted, ending, unsaved }): SessionMessage => ({
      id,
      key: keys.get(id) ?? id,
      role,
      content,
      timestamp: createdAt,
      executionTrace,
      traceOmitted,
      ending,
      unsaved,
      notSent: unread.has(id),
    }),
  );
  const known = new Set(messages.map(({ key }) => key));
  const sent = echoes
    .filter((echo) => echo.sessionId === sessionId && !known.has(echo.key))
    .map(({ key, content, timestamp, userMessageId }) => ({
      id: userMessageId ?? key,
      key,
      role: 'user' as const,
      content,
      timestamp,
    }));
  return sent.length > 0 ? [...messages, ...sent] : messages;
}

const states = new WeakMap<unknown[], ActivityState>();

/** What a saved reply did; undefined when its events are not here. Read once for each trace. */
export function traceStateOf({
  executionTrace,
}: Pick<SessionMessage, 'executionTrace'>): ActivityState | undefined {
  if (!executionTrace || executionTrace.length === 0) return undefined;
  let state = states.get(executionTrace);
  if (!state) {
    // Its turn is over, whatever it had not come to.
    state = traceReducer(reduceTraceEvents(executionTraceToEvents(executionTrace)), {
      type: 'TRACE_RUN_ENDED',
    });
    states.set(executionTrace, state);
  }
  return state;
}
