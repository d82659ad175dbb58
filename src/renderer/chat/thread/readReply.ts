import type { ActivityState } from '../model/activity/activityState.ts';

export interface Reply {
  /** What was done and said, as far as it is told in order. */
  traceState?: ActivityState;
  /** Text of the reply that stands after that: a report, or all of it when there is no trace. */
  text: string;
  /** How a reply ended that is not whole. */
  note?: { text: string; isFailure: boolean };
}

/** The last line of an answer that broke off, as the agents' runtime words it. */
const NOTE =
  /(?:^|\n\n)_((?:This answer (could not be|was not)|Stopped before this answer was) finished\b[^]*)_$/;

/** Takes a saved reply apart into what its trace tells already and what only its text says. */
export function readReply(content: string, traceState: ActivityState | undefined): Reply {
  const noted = NOTE.exec(content);
  const note = noted?.[1] ? { text: noted[1], isFailure: noted[2] === 'could not be' } : undefined;
  const text = (noted ? content.slice(0, noted.index) : content).trim();
  if (!traceState) return { text, note };

  const { narration } = traceState;
  const last = narration.findLast((node) => node.kind === 'prose')?.content.trim();
  const at = last === undefined ? -1 : text.lastIndexOf(last);
  if (last !== undefined && at !== -1) {
    return { traceState, text: text.slice(at + last.length).trim(), note };
  }
  if (text === '') return { traceState, text, note };
  // The text was changed after it had been told: it holds, and what was told in its place goes.
  const end = narration.findLastIndex(({ kind }) => kind !== 'prose') + 1;
  return { traceState: { ...traceState, narration: narration.slice(0, end) }, text, note };
}
