import { isRecord } from '#shared/isRecord.ts';
import type { SessionMessage } from '../session/sessionMessages.ts';

interface Thread {
  /** Above the reply that is coming. */
  rows: SessionMessage[];
  /** Sent into the running turn, which has not read them yet: they stand below it. */
  queued: SessionMessage[];
}

interface RunningTurn {
  /** What it has read of what was sent into it. */
  told: readonly string[];
  queuedMessageIds: ReadonlySet<string>;
  queuedTexts: readonly string[];
}

/**
 * Puts the messages in the order of the conversation. What the owner said while a reply was coming is told
 * inside that reply, at the point where the agent read it, and not a second time as a message of its own.
 */
export function arrangeMessages(messages: readonly SessionMessage[], turn: RunningTurn | null): Thread {
  const rows: SessionMessage[] = [];
  let asked: SessionMessage[] = [];
  for (const message of messages) {
    if (message.role === 'user') {
      asked.push(message);
      continue;
    }
    const sent = asked.filter(({ notSent }) => !notSent);
    rows.push(...(message.role === 'assistant' ? withoutTold(sent, steersIn(message)) : sent), message);
    // The reply never read them, so they stay where they waited: below it.
    rows.push(...asked.filter(({ notSent }) => notSent));
    asked = [];
  }
  if (!turn) return { rows: [...rows, ...asked], queued: [] };

  const [opening, ...later] = withoutTold(asked, turn.told);
  const isQueued = ({ id, key, content }: SessionMessage) =>
    turn.queuedMessageIds.has(id) || turn.queuedTexts.includes(content) || id === key;
  const queued = later.filter(isQueued);
  return {
    rows: [...rows, ...(opening ? [opening] : []), ...later.filter((message) => !isQueued(message))],
    queued,
  };
}

/** The first message is the one that the reply answers; each text that was told takes one of the others. */
function withoutTold(asked: SessionMessage[], told: readonly string[]): SessionMessage[] {
  if (asked.length < 2 || told.length === 0) return asked;
  const left = [...told];
  return asked.filter(({ content }, index) => {
    const at = index === 0 ? -1 : left.indexOf(content);
    if (at !== -1) left.splice(at, 1);
    return at === -1;
  });
}

const steersIn = ({ executionTrace }: SessionMessage): string[] =>
  (executionTrace ?? []).flatMap((event) =>
    isRecord(event) && event.type === 'user_steer_message' && typeof event.content === 'string'
      ? [event.content]
      : [],
  );
