import { withoutNote } from '#shared/schemas/answerEnding.ts';
import type { ActivityState } from '../model/activity/activityState.ts';
import type { SessionMessage } from '../session/sessionMessages.ts';

interface Reply {
  /** What was done and said, as far as it is told in order. */
  traceState?: ActivityState;
  /** Text of the reply that stands after that: a report, or all of it when there is no trace. */
  text: string;
}

/** Takes a saved reply apart into what its trace tells already and what only its text says. */
export function readReply(
  { content, ending }: Pick<SessionMessage, 'content' | 'ending'>,
  traceState: ActivityState | undefined,
): Reply {
  const text = (ending ? withoutNote(content, ending) : content).trim();
  if (!traceState) return { text };

  const { narration } = traceState;
  const last = narration.findLast((node) => node.kind === 'prose')?.content.trim();
  const at = last === undefined ? -1 : text.lastIndexOf(last);
  if (last !== undefined && at !== -1) {
    return { traceState, text: text.slice(at + last.length).trim() };
  }
  if (text === '') return { traceState, text };
  // The text was changed after it had been told: it holds, and what was told in its place goes.
  const end = narration.findLastIndex(({ kind }) => kind !== 'prose') + 1;
  return { traceState: { ...traceState, narration: narration.slice(0, end) }, text };
}
