/*
 * Works out what each room got done in a span of time, as one headline figure with its words and a
 * list of labelled counts. Calling roomOutcomes with a workspace and a span gives back a function
 * to be called for each room. That function gathers the outcomes of the sources the room names,
 * adds those drawn from the cards of the room's program, and merges them into one. Source outcomes
 * and card counts are kept between calls, so rooms asked through the same function share one
 * reading of the database. A new call to roomOutcomes starts with nothing kept.
 */
import { and, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import { feedItems, getDb, rfpOpportunities } from '#main/db/index.ts';
import { inWindow, type TimeSpan } from './armWindow.ts';
import type { RoomEntry } from './rooms.ts';

/** What a program can count as its results. */
const PROGRAM_SOURCES: Readonly<Record<string, (workspaceId: string, span: TimeSpan) => RoomOutcome>> = {
  rfp_pipeline: rfpPipeline,
};

/**
 * The query takes every opportunity of the workspace without a time limit, because each line below
 * tests a different date. One opportunity can therefore count in several lines, or be found before
 * the span and won within it.
 */
function rfpPipeline(workspaceId: string, span: TimeSpan): RoomOutcome {
  const opportunities = getDb()
    .select({
      createdAt: rfpOpportunities.createdAt,
      stageHistory: rfpOpportunities.stageHistory,
      bidDecision: rfpOpportunities.bidDecision,
      bidDecidedAt: rfpOpportunities.bidDecidedAt,
      outcome: rfpOpportunities.outcome,
      outcomeAt: rfpOpportunities.outcomeAt,
    })
    .from(rfpOpportunities)
    .where(eq(rfpOpportunities.workspaceId, workspaceId))
    .all();
  const countOf = (matches: (opportunity: (typeof opportunities)[number]) => boolean) =>
    opportunities.filter(matches).length;
  // Counts opportunities, not moves: one that entered the same stage twice within the span counts
  // once. A missing history counts as no stage reached.
  const reached = (stage: string) =>
    countOf(({ stageHistory }) =>
      (stageHistory ?? []).some((entry) => entry?.to === stage && inWindow(entry.at, span)),
    );
  // Goes by the decision that stands on the record now and the time stored with it.
  const decided = (decision: string) =>
    countOf((row) => row.bidDecision === decision && inWindow(row.bidDecidedAt, span));

  const bids = decided('bid');
  const submitted = reached('submitted');
  return {
    used: bids,
    usedLabel: submitted > 0 ? `bids decided, ${submitted} submitted` : 'bids decided',
    lines: [
      { label: 'Found', count: countOf(({ createdAt }) => inWindow(createdAt, span)) },
      { label: 'Qualified', count: reached('qualified') },
      { label: 'You decided to bid', count: bids },
      { label: 'You passed on', count: decided('no_bid') },
      { label: 'Submitted', count: submitted },
      { label: 'Won', count: countOf((row) => row.outcome === 'won' && inWindow(row.outcomeAt, span)) },
    ],
  };
}

/** Says what each room got done in a span of time; null for a room without results to count. */
export function roomOutcomes(workspaceId: string, span: TimeSpan) {
  // Rooms share their records, which are read once, and only for who asks.
  const read = new Map<string, RoomOutcome>();
  // Stays undefined until the first room is asked for. An empty map is also kept, so a workspace
  // without cards is not queried again.
  let cards: ReadonlyMap<string, RoomCardCounts> | undefined;

  return ({ programId, outcomeSources }: RoomEntry): RoomOutcome | null => {
    // A source with no entry in PROGRAM_SOURCES adds nothing, and the room's other results still
    // count.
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

/**
 * Gives up to two parts, replies before expenses. A program whose cards all lie outside the span
 * can give none, and merged then turns the lack of parts into null.
 */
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
  // Tests the count of all expense cards, not of those filed in the span. A room with one expense
  // confirmed earlier thus still shows its expense lines, with 0 filed.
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

/** What a span of time brought among the cards of one program's room. */
interface RoomCardCounts {
  repliesSent: number;
  /**
   * Cards without an expense that were created in the span.
   */
  draftsPrepared: number;
  /** All cards of expenses, whatever their time. */
  expenses: number;
  expensesFiled: number;
  /**
   * Like expenses, this ignores the span: it tells what waits now.
   */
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

/**
 * Given several paths, json_extract returns one JSON array with null for each path that is absent.
 * The order of the paths must match the tuple in CardSchema, since values are told apart by
 * position alone.
 */
const countedParts = sql<string>`json_extract(${feedItems.payload},
  '$.programId', '$.actionReceipts', '$.expenseCandidate', '$.status')`;

/** By program. Reads only the parts that count: the cards hold whole drafts. */
function countRoomCards(workspaceId: string, span: TimeSpan): ReadonlyMap<string, RoomCardCounts> {
  // The json_valid condition keeps out rows whose payload is malformed, on which json_extract
  // would raise an error and fail the whole query.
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
    // Just a program id that is not text makes this fail and skips the card. Damaged receipts
    // become an empty list and a damaged expense becomes null, so such a card still counts for the
    // rest.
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
    // Adds receipts, not cards: a card with two completed replies in the span adds 2. Cards of
    // expenses are included here too.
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

/**
 * Adds up the figures and strings the labels and lines together in the order of the parts. With 3
 * from "bids decided, 1 submitted" and 4 from "replies you sent", used is 7 and the label reads
 * "bids decided, 1 submitted, replies you sent".
 */
function merged(parts: RoomOutcome[]): RoomOutcome | null {
  if (parts.length === 0) return null;
  return {
    used: parts.reduce((total, { used }) => total + used, 0),
    usedLabel: parts.map(({ usedLabel }) => usedLabel).join(', '),
    lines: parts.flatMap(({ lines }) => lines),
  };
}

/** What a room got done. */
export interface RoomOutcome {
  /** The figure that counts. */
  used: number;
  /** The words after it. */
  usedLabel: string;
  lines: { label: string; count: number }[];
}
