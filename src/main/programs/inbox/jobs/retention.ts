/** What the ledger forgets: the words of mail that was dealt with long ago, and whole mailboxes. */
import { and, eq, inArray, isNotNull, lte, sql, type SQL } from 'drizzle-orm';
import {
  deleteSetting,
  feedItems,
  getDb,
  inboxFeedback as feedback,
  inboxMailboxes as mailboxes,
  inboxMessages as messages,
  timestamp,
  type QueryBuilder,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { INBOX_TEXT_RETENTION_DAYS } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { inState, inTransaction, later } from '../ledger/rows.ts';
import { forgetInboxOriginals } from '../original/store.ts';
import { INBOX_TABS_KEY } from '../sync/readTabs.ts';
import { DAY_MS } from '../triage/days.ts';
import { forgetInboxPreferenceCache } from '../triage/ownerRanking.ts';

/**
 * Empties the text of mail handled long ago, and deletes whole mailboxes when a room or a
 * connection goes. Pruning opens its own transaction and keeps the rows and cards themselves. The
 * two removals work on the database handle they are given and share one deletion step, which also
 * forgets the preference cache and the originals. Whatever is found by way of a mailbox has to be
 * looked up before that step, because the link is gone afterwards.
 */
const log = createLogger('inbox');

/**
 * Running it again with the same `now` changes nothing, since both updates pick only records that
 * still hold text. The counts returned are therefore the texts dropped by this run.
 */
export function pruneInboxLedger(now = timestamp()): { texts: number; cards: number } {
  // With a retention of 30 days, a run on 31 March has its cutoff on 1 March at the same time of
  // day.
  const cutoff = later(now, -INBOX_TEXT_RETENTION_DAYS * DAY_MS);
  const isDue = and(inState('done'), lte(messages.handledAt, cutoff));
  // Left open at its end so that each use can add a condition; `feedItems.id` refers to the card
  // of the surrounding update.
  const rowsOfCard = sql`SELECT 1 FROM ${messages} WHERE ${messages.resultId} = ${feedItems.id}`;
  // A card passes from row to row of its thread, and shows the text of the last.
  const isStillHeld = sql`(${messages.state} <> 'done' OR ${messages.handledAt} > ${cutoff})`;
  const db = getDb();
  // A card loses its body only if one of its rows is due and none is still held: a row handled
  // long ago does not empty a card that a newer mail of the thread now uses. The CASE keeps the
  // JSON operator away from a malformed payload, which would make the whole update fail.
  const counts = inTransaction(() => ({
    texts: db
      .update(messages)
      .set({ excerpt: null })
      .where(and(isDue, isNotNull(messages.excerpt)))
      .run().changes,
    cards: db
      .update(feedItems)
      .set({ payload: sql`json_set(payload, '$.gmail.body', '')` })
      .where(
        and(
          sql`${feedItems.id} IN (SELECT ${messages.resultId} FROM ${messages} WHERE ${messages.resultId} > '')`,
          sql`CASE WHEN json_valid(payload) THEN payload ->> '$.gmail.body' END <> ''`,
          sql`EXISTS (${rowsOfCard} AND ${isDue})`,
          sql`NOT EXISTS (${rowsOfCard} AND ${isStillHeld})`,
        ),
      )
      .run().changes,
  }));
  if (counts.texts + counts.cards > 0)
    log.info(counts, 'Inbox ledger dropped the text of emails handled 30 days ago');
  return counts;
}

/**
 * Finds messages through their mailbox, so it matches nothing once the mailbox rows are deleted.
 * Messages must go first.
 */
const rowsOf = (db: QueryBuilder, which: SQL | undefined) =>
  inArray(messages.mailboxId, db.select({ id: mailboxes.id }).from(mailboxes).where(which));

/** Nothing that was read before is served afterwards. */
function deleteMailboxes(db: QueryBuilder, which: SQL | undefined) {
  // Both are forgotten as a whole, whichever mailboxes `which` selects.
  forgetInboxPreferenceCache();
  forgetInboxOriginals();
  return {
    messages: db.delete(messages).where(rowsOf(db, which)).run().changes,
    mailboxes: db.delete(mailboxes).where(which).run().changes,
  };
}

/** It belongs inside the caller's transaction. */
export function forgetInboxRoom(
  db: QueryBuilder,
  { workspaceId, keepConfiguration }: { workspaceId: string; keepConfiguration: boolean },
): void {
  deleteMailboxes(db, and(eq(mailboxes.workspaceId, workspaceId), eq(mailboxes.programId, INBOX_PROGRAM_ID)));
  // With `keepConfiguration` only the mail goes; the owner's feedback and the choice of tabs stay.
  if (keepConfiguration) return;
  db.delete(feedback)
    .where(and(eq(feedback.workspaceId, workspaceId), eq(feedback.programId, INBOX_PROGRAM_ID)))
    .run();
  deleteSetting(workspaceId, INBOX_TABS_KEY);
}

/** Follows the connection's Gmail addresses into every workspace. The cards are left to the caller. */
export function purgeInboxConnection(db: QueryBuilder, { connectionId }: { connectionId: string }) {
  // The addresses are loaded into an array here, so the later conditions do not depend on mailbox
  // rows that are about to go. A mailbox with the same address under another connection is matched
  // too.
  const accounts = db
    .select({ account: mailboxes.account })
    .from(mailboxes)
    .where(eq(mailboxes.connectionId, connectionId))
    .all()
    .map(({ account }) => account);
  const which = inArray(mailboxes.account, accounts);
  const linked = db.select({ id: messages.resultId }).from(messages).where(rowsOf(db, which)).all();
  // Several rows can share one card and some have none: the ids a, null, a, b become a and b, and
  // `cards` is 2.
  const cardIds = [...new Set(linked.flatMap(({ id }) => id ?? []))];
  const forgotten = db.delete(feedback).where(inArray(feedback.account, accounts)).run().changes;
  return { ...deleteMailboxes(db, which), feedback: forgotten, cards: cardIds.length, cardIds };
}
