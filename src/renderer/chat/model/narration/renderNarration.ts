import { isBrowserToolName } from '#shared/browser/tools.ts';
import type { NarrationNode, ToolCallEntry } from '../activity/activityState.ts';
import { groupCalls, type ToolCallGroup } from './getGroupNarration.ts';
import { CARD_KEEPING_TOOLS } from './toolWords.ts';

/** One thing that a reply shows, in the order in which it happened. */
export type NarrationPiece =
  /** Live while more text is coming to it. */
  | { kind: 'prose'; content: string; live: boolean }
  | { kind: 'user_steer'; content: string }
  | { kind: 'reasoning'; blockIndex: number }
  | { kind: 'browser'; run: number }
  | { kind: 'action'; toolCall: ToolCallEntry | ToolCallGroup };

/** Turns a narration into what is drawn: like calls in one line, and the text that is still coming at the end. */
export function renderNarration(
  narration: NarrationNode[],
  flatToolCalls: ToolCallEntry[],
  isStreaming: boolean,
  hasBrowserRuns: boolean,
  streamingText: string,
): NarrationPiece[] {
  const take = createFinder(flatToolCalls);
  const isKeeping = ({ tool }: ToolCallEntry) => CARD_KEEPING_TOOLS.has(tool);
  const keptUntil = flatToolCalls.findLastIndex((call) => isKeeping(call) && call.status === 'done');
  /** While the agent is at work it may still find another way. */
  const isMadeUpFor = (call: ToolCallEntry) =>
    call.status === 'error' &&
    !call.declined &&
    isKeeping(call) &&
    (isStreaming || flatToolCalls.indexOf(call) < keptUntil);
  const pieces: NarrationPiece[] = [];

  for (let index = 0; index < narration.length; index++) {
    const node = narration[index];
    if (!node) break;
    if (node.kind !== 'action') {
      pieces.push(node.kind === 'prose' ? { ...node, live: false } : node);
      continue;
    }
    const calls: ToolCallEntry[] = [];
    for (let next: NarrationNode | undefined = node; ; next = narration[++index]) {
      if (next?.kind !== 'action' || next.tool !== node.tool) break;
      const call = take(next);
      const hasOwnRow = hasBrowserRuns && call !== undefined && isBrowserToolName(call.tool);
      if (call && !hasOwnRow && !isMadeUpFor(call)) calls.push(call);
    }
    // The node that ended the run is looked at again.
    index--;
    const [first, second] = calls;
    if (first) pieces.push({ kind: 'action', toolCall: second ? groupCalls(node.tool, calls) : first });
  }
  return isStreaming ? withStreamedText(pieces, streamingText) : pieces;
}

/** Finds the call that an action node stands for: by its id, else the next of its tool that is not taken. */
function createFinder(calls: ToolCallEntry[]) {
  const byId = new Map(calls.flatMap((call) => (call.id === undefined ? [] : [[call.id, call] as const])));
  const taken = new Set<ToolCallEntry>();
  // Where the search for a tool goes on: what stands before is taken already.
  const nextOf = new Map<string, number>();

  return ({ tool, id }: { tool: string; id?: string }): ToolCallEntry | undefined => {
    let found = id === undefined ? undefined : byId.get(id);
    if (!found) {
      let next = nextOf.get(tool) ?? 0;
      while (next < calls.length && (calls[next]?.tool !== tool || taken.has(calls[next] as ToolCallEntry))) {
        next++;
      }
      nextOf.set(tool, next);
      found = calls[next];
    }
    if (found) taken.add(found);
    return found;
  };
}

function withStreamedText(pieces: NarrationPiece[], streamingText: string): NarrationPiece[] {
  const text = streamingText.trim() === '' ? '' : streamingText;
  const last = pieces.at(-1);
  if (last?.kind === 'prose') {
    return pieces.with(-1, { kind: 'prose', content: last.content + text, live: true });
  }
  return text === '' ? pieces : [...pieces, { kind: 'prose', content: text, live: true }];
}

/** Parts a finished reply into what was done for it and what it says. */
export function splitFinishedNarration(pieces: NarrationPiece[]): {
  work: NarrationPiece[];
  answer: NarrationPiece[];
} {
  const end = pieces.findLastIndex(({ kind }) => kind === 'action') + 1;
  const hasAnswer = pieces.slice(end).some(({ kind }) => kind === 'prose');
  return end > 0 && hasAnswer
    ? { work: pieces.slice(0, end), answer: pieces.slice(end) }
    : { work: [], answer: pieces };
}
