/** Cards about one mail, which the owner clears away by marking that mail read. */
import { and, eq } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { beforeSourceWrite, callGmailTool, selectedGmailConnection } from '#main/rooms/cards/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { SourceLinkSchema } from '#shared/schemas/sourceLink.ts';

/**
 * The keys are the action names under which a write is announced, the values the Gmail tools that
 * perform it.
 */
const TOOLS = { mark_read: 'gmail_mark_read', mark_unread: 'gmail_mark_unread' } as const;

/**
 * Finds the card and the one mail it stands for, or throws. Id, workspace and record type must all
 * match, so a card of another workspace looks the same as one that does not exist.
 */
function emailFeedItem(workspaceId: string, id: string) {
  const row = getDb()
    .select({ state: feedItems.state, sourceRef: feedItems.sourceRef, payload: feedItems.payload })
    .from(feedItems)
    .where(
      and(
        eq(feedItems.id, id),
        eq(feedItems.workspaceId, workspaceId),
        eq(feedItems.recordType, 'email_triage'),
      ),
    )
    .get();
  if (!row) throw new ServiceError('NOT_FOUND', 'Inbox item not found.');
  // A link that fails the schema leaves `data` undefined and is refused below like a link to
  // another source.
  const source = SourceLinkSchema.safeParse(row.sourceRef).data;
  if (source?.kind !== 'gmail')
    throw new ServiceError('PRECONDITION_FAILED', 'This Inbox item is not connected to a Gmail message.');
  const { messageId } = source.threadRef;
  if (!messageId)
    throw new ServiceError('PRECONDITION_FAILED', 'This Inbox item does not have a Gmail message ID.');
  // The payload may repeat the message id. If it has none, the link's id is used and the check
  // passes; if it names another mail, nothing is changed, since the card shown and the mail to be
  // marked would differ.
  if ((textOf(row.payload?.messageId) ?? messageId) !== messageId)
    throw new ServiceError('CONFLICT', 'The Inbox item source changed. Refresh it before changing Gmail.');
  return { state: row.state, messageId };
}

/** The program of the Inbox hears of it, since it keeps an account of its mails. */
async function changeInGmail(
  workspaceId: string,
  id: string,
  action: keyof typeof TOOLS,
  messageId: string,
): Promise<void> {
  // Selected before the write is announced, so an error here leaves no announced write without an
  // outcome.
  const connectionId = selectedGmailConnection(workspaceId, INBOX_PROGRAM_ID, TOOLS[action]);
  const { refuse, settle } = beforeSourceWrite(workspaceId, INBOX_PROGRAM_ID, id, action, messageId);
  // A refusal ends here, before Gmail is called and without settling.
  if (refuse) throw new ServiceError('CONFLICT', refuse);
  try {
    await callGmailTool(connectionId, TOOLS[action], { messageIds: [messageId] });
  } catch (error) {
    // Settled on both paths, 'failed' here and 'done' below. The error is rethrown so that the
    // callers do not go on to change the card.
    settle('failed');
    throw error;
  }
  settle('done');
}

const setCard = (id: string, changes: Partial<typeof feedItems.$inferInsert>): void =>
  void getDb().update(feedItems).set(changes).where(eq(feedItems.id, id)).run();

/** The card goes only when Gmail has confirmed. */
export async function markFeedEmailRead(
  workspaceId: string,
  id: string,
): Promise<{ id: string; messageId: string; markedReadAt: string }> {
  const { state, messageId } = emailFeedItem(workspaceId, id);
  // Tested before Gmail is called, so a second click on a cleared card sends no request.
  if (state !== 'active')
    throw new ServiceError('PRECONDITION_FAILED', 'This Inbox item is no longer active.');
  // Must be awaited before setCard: if it rejects, the row keeps its state and the owner can try
  // again.
  await changeInGmail(workspaceId, id, 'mark_read', messageId);
  // Taken once, so both columns and the returned value carry the same time.
  const markedReadAt = timestamp();
  setCard(id, { state: 'dismissed', dismissedAt: markedReadAt, actedAt: markedReadAt });
  return { id, messageId, markedReadAt };
}

/**
 * The reverse of marking, in the same order: Gmail first, then the card. Both times are set back
 * to null, so the row is again like one that was never cleared.
 */
export async function undoFeedEmailRead(
  workspaceId: string,
  id: string,
): Promise<{ id: string; messageId: string }> {
  const { state, messageId } = emailFeedItem(workspaceId, id);
  if (state !== 'dismissed') throw new ServiceError('PRECONDITION_FAILED', 'This Inbox item is not cleared.');
  await changeInGmail(workspaceId, id, 'mark_unread', messageId);
  setCard(id, { state: 'active', dismissedAt: null, actedAt: null });
  return { id, messageId };
}
