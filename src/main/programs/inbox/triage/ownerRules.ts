/** What the owner says about senders and topics. Each word is a row of its own, so that a click can be undone. */
import { and, eq, inArray, type SQL } from 'drizzle-orm';
import { getDb, inboxFeedback as feedback, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { INBOX_RULE_LIMITS, normalizeInboxTopic, readTriageAnswer } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import type { OwnerRank } from '#shared/rooms/reviews/rankingSignals.ts';
import { InboxActionRefused } from '../common.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import type { InboxMailbox, InboxRow } from '../ledger/rows.ts';
import { forgetInboxPreferenceCache, isRankable } from './ownerRanking.ts';

/**
 * The columns a caller decides. The five left out here are filled in by `record`, so all rows of
 * one click carry the same mailbox and the same time.
 */
type Word = Omit<typeof feedback.$inferInsert, 'id' | 'workspaceId' | 'programId' | 'account' | 'createdAt'>;

interface Ranked {
  /** Null takes it back to its usual rank. */
  rank: OwnerRank | null;
  /**
   * Stored with the word. Left out, it becomes 'work' in `wordOf`.
   */
  origin?: string;
}

/**
 * Throws instead of returning null, because a word cannot be stored without the program and
 * account that the mailbox supplies.
 */
export function mailboxOrRefuse(workspaceId: string): InboxMailbox {
  const mailbox = activeMailbox(workspaceId);
  if (mailbox) return mailbox;
  throw new InboxActionRefused(
    'This room has not read your Gmail yet. Check your mail first, then try again.',
  );
}

/**
 * Inserts all words in one statement and answers their ids in the order of `words`, which is what
 * a later undo or note needs. Callers pass at least one word. The preference cache is dropped
 * after the insert, or the next ranking could still use the old rules.
 */
function record({ workspaceId, programId, account }: InboxMailbox, words: Word[]): string[] {
  const createdAt = timestamp();
  const rows = words.map((word) => ({
    ...word,
    id: generateId(),
    workspaceId,
    programId,
    account,
    createdAt,
  }));
  getDb().insert(feedback).values(rows).run();
  forgetInboxPreferenceCache();
  return rows.map(({ id }) => id);
}

/**
 * Taking a rank back adds a row too: a null rank gives `{ kind: 'clear', origin: 'work' }`, and
 * earlier words stay in the table.
 */
const wordOf = ({ rank, origin = 'work' }: Ranked) => ({ kind: rank ?? ('clear' as const), origin });

export function rankInboxSender(
  workspaceId: string,
  input: Ranked & { keys: readonly string[]; name?: string | null },
): { ids: string[] } {
  const mailbox = mailboxOrRefuse(workspaceId);
  // Keys that cannot be ranked are dropped without a word. The refusal comes only when none is
  // left.
  const keys = input.keys.map((key) => key.trim().toLowerCase()).filter((key) => isRankable(key, mailbox));
  if (keys.length === 0) throw new InboxActionRefused('This sender can’t be ranked.');
  const word = { ...wordOf(input), scope: 'sender', senderName: input.name?.trim() || null } as const;
  const words = [...new Set(keys)].map((senderKey) => ({ ...word, senderKey }));
  return { ids: record(mailbox, words) };
}

/**
 * Hands back the normalized topic beside the ids, since it can differ from what was typed.
 */
export function rankInboxTopic(workspaceId: string, input: Ranked & { topic: string }) {
  const mailbox = mailboxOrRefuse(workspaceId);
  const topic = normalizeInboxTopic(input.topic);
  if (!topic) throw new InboxActionRefused('Type a few words for the topic.');
  return { ids: record(mailbox, [{ ...wordOf(input), scope: 'topic', topic }]), topic };
}

/** Once Gmail has confirmed it. */
export function recordInboxUnsubscribe(workspaceId: string, row: InboxRow): void {
  // No refusal here: without an active mailbox, with a row of another mailbox or with no sender
  // address, nothing is recorded.
  const mailbox = activeMailbox(workspaceId);
  const senderKey = row.senderAddress?.trim().toLowerCase();
  if (mailbox?.id !== row.mailboxId || !senderKey) return;
  const { id: messageRowId, senderName, triagePromptVersion } = row;
  const category = readTriageAnswer(row.triageJson)?.category;
  const word = { scope: 'message', kind: 'unsubscribed', origin: 'work' } as const;
  record(mailbox, [{ ...word, messageRowId, senderKey, senderName, category, triagePromptVersion }]);
}

/**
 * Ids come from the caller, so each change is also tied to the workspace and the program. An id
 * from elsewhere matches no row.
 */
const own = (workspaceId: string, ids: readonly string[], condition: SQL) =>
  and(
    eq(feedback.workspaceId, workspaceId),
    eq(feedback.programId, INBOX_PROGRAM_ID),
    inArray(feedback.id, [...ids]),
    condition,
  );

/** Answers how many words were taken back. An unsubscribe has happened, and stays. */
export function undoInboxRank(workspaceId: string, ids: readonly string[]): number {
  // Words of scope 'message' are left out, so an unsubscribe's id deletes nothing and is not
  // counted.
  const where = own(workspaceId, ids, inArray(feedback.scope, ['sender', 'topic']));
  const { changes } = getDb().delete(feedback).where(where).run();
  forgetInboxPreferenceCache();
  return changes;
}

/**
 * Only a 'raise' or 'lower' takes a reason; ids of other words are passed over. A reason of
 * nothing but spaces removes the note that was there. The answer is the number of rows changed.
 */
export function noteInboxRules(workspaceId: string, ids: readonly string[], reason: string): number {
  const { noteChars } = INBOX_RULE_LIMITS;
  const note = reason.trim();
  if (note.length > noteChars) throw new InboxActionRefused(`Keep the reason under ${noteChars} characters.`);
  const { changes } = getDb()
    .update(feedback)
    .set({ note: note || null })
    .where(own(workspaceId, ids, inArray(feedback.kind, ['raise', 'lower'])))
    .run();
  forgetInboxPreferenceCache();
  return changes;
}
