import type { TimeSpan } from './armWindow.ts';
import { rfpPipeline } from './rfpPipeline.ts';
import { countRoomCards, type RoomCardCounts } from './roomCards.ts';
import type { RoomEntry } from './rooms.ts';
import type { RoomOutcome } from './RoomOutcome.ts';

/** What a program can count as its results. */
const PROGRAM_SOURCES: Readonly<Record<string, (workspaceId: string, span: TimeSpan) => RoomOutcome>> = {
  rfp_pipeline: rfpPipeline,
};

/** Says what each room got done in a span of time; null for a room without results to count. */
export function roomOutcomes(workspaceId: string, span: TimeSpan) {
  // Rooms share their records, which are read once, and only for who asks.
  const read = new Map<string, RoomOutcome>();
  let cards: ReadonlyMap<string, RoomCardCounts> | undefined;

  return ({ programId, outcomeSources }: RoomEntry): RoomOutcome | null => {
    const parts = outcomeSources.flatMap((source) => {
      const outcome = read.get(source) ?? PROGRAM_SOURCES[source]?.(workspaceId, span);
      if (!outcome) return [];
      read.set(source, outcome);
      return outcome;
    });
    cards ??= countRoomCards(workspaceId, span);
    return merged([...parts, ...cardOutcomes(cards.get(programId))]);
  };
}

function cardOutcomes(counts: RoomCardCounts | undefined): RoomOutcome[] {
  if (!counts) return [];
  const { repliesSent, draftsPrepared, expenses, expensesFiled, expensesWaiting } = counts;
  const parts: RoomOutcome[] = [];
  if (draftsPrepared > 0 || repliesSent > 0) {
    parts.push({
      used: repliesSent,
      usedLabel: 'replies you sent',
      lines: [
        { label: 'Drafts prepared', count: draftsPrepared },
        { label: 'Replies you sent', count: repliesSent },
      ],
    });
  }
  if (expenses > 0) {
    parts.push({
      used: expensesFiled,
      usedLabel: 'expenses filed',
      lines: [
        { label: 'Expenses filed', count: expensesFiled },
        { label: 'Waiting on you', count: expensesWaiting },
      ],
    });
  }
  return parts;
}

function merged(parts: RoomOutcome[]): RoomOutcome | null {
  if (parts.length === 0) return null;
  return {
    used: parts.reduce((total, { used }) => total + used, 0),
    usedLabel: parts.map(({ usedLabel }) => usedLabel).join(', '),
    lines: parts.flatMap(({ lines }) => lines),
  };
}
