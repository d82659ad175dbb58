import { and, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import { feedItems, getDb } from '#main/db/index.ts';
import { inWindow, type TimeSpan } from './armWindow.ts';

/** What a span of time brought among the cards of one program's room. */
export interface RoomCardCounts {
  repliesSent: number;
  draftsPrepared: number;
  /** All cards of expenses, whatever their time. */
  expenses: number;
  expensesFiled: number;
  expensesWaiting: number;
}

/** The parts of a card's record that count, in the order in which they are read. */
const CardSchema = z.tuple([
  z.string(),
  z.array(z.object({ action: z.unknown(), status: z.unknown(), at: z.unknown() }).partial()).catch([]),
  z
    .object({ action: z.object({ state: z.unknown(), resolvedAt: z.unknown() }).partial().catch({}) })
    .nullable()
    .catch(null),
  z.unknown(),
]);

const countedParts = sql<string>`json_extract(${feedItems.payload},
  '$.programId', '$.actionReceipts', '$.expenseCandidate', '$.status')`;

/** By program. Reads only the parts that count: the cards hold whole drafts. */
export function countRoomCards(workspaceId: string, span: TimeSpan): ReadonlyMap<string, RoomCardCounts> {
  const cards = getDb()
    .select({ parts: countedParts, createdAt: feedItems.createdAt })
    .from(feedItems)
    .where(
      and(
        eq(feedItems.workspaceId, workspaceId),
        eq(feedItems.recordType, 'room_result'),
        sql`json_valid(${feedItems.payload})`,
      ),
    )
    .all();

  const counts = new Map<string, RoomCardCounts>();
  for (const { parts, createdAt } of cards) {
    const card = CardSchema.safeParse(JSON.parse(parts));
    if (!card.success) continue;
    const [programId, receipts, expense, status] = card.data;
    const program = counts.get(programId) ?? {
      repliesSent: 0,
      draftsPrepared: 0,
      expenses: 0,
      expensesFiled: 0,
      expensesWaiting: 0,
    };
    counts.set(programId, program);
    program.repliesSent += receipts.filter(
      (receipt) =>
        receipt.action === 'send_source_reply' &&
        receipt.status === 'completed' &&
        inWindow(receipt.at, span),
    ).length;
    if (expense) {
      program.expenses++;
      if (expense.action.state === 'confirmed' && inWindow(expense.action.resolvedAt, span)) {
        program.expensesFiled++;
      }
      if (status === 'needs_input') program.expensesWaiting++;
    } else if (inWindow(createdAt, span)) program.draftsPrepared++;
  }
  return counts;
}
