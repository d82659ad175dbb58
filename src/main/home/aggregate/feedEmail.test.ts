import { eq } from 'drizzle-orm';
import { beforeEach, expect, it } from 'vitest';
import { feedItems, getDb } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { bindGmail } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { addRoom, WORKSPACE } from '#main/rooms/definitions/room.fixture.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import type { Mail } from '#tests/support/standIns/gmail/mailbox.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { markFeedEmailRead, undoFeedEmailRead } from './feedEmail.ts';

useTestDatabase();
const gmail = useGmail(WORKSPACE);

let mail: Mail;
let id: string;
beforeEach(() => {
  // The room of the Inbox program is bound to Gmail first, since a change in Gmail goes through
  // the connection selected for that program.
  bindGmail(addRoom({ programId: INBOX_PROGRAM_ID }));
  mail = gmail.mailbox.receive({ from: 'Dana <dana@example.com>', subject: 'Chairs' });
  const payload = { messageId: mail.id, threadId: mail.threadId, url: 'https://mail.google.com/mail/u/0' };
  const card = { workspaceId: WORKSPACE, recordType: 'email_triage', title: 'Chairs', runId: null, payload };
  id = upsertRecordFeedItem(card)?.id ?? '';
});

/**
 * Reads the row anew on each call, so a card taken before a change can be compared with the one
 * after it.
 */
const card = () => getDb().select().from(feedItems).where(eq(feedItems.id, id)).get();
const isUnread = () => mail.labels.includes('UNREAD');
/**
 * Marking read and marking unread both go through 'modify', so this counts either.
 */
const writes = () => gmail.requests.filter(({ route }) => route === 'modify').length;

it('marks the mail read and clears its card, and takes both back', async () => {
  const { messageId, markedReadAt } = await markFeedEmailRead(WORKSPACE, id);
  expect(messageId).toBe(mail.id);
  expect(isUnread()).toBe(false);
  expect(card()).toMatchObject({ state: 'dismissed', dismissedAt: markedReadAt, actedAt: markedReadAt });
  // The card is already dismissed, so the state check refuses before Gmail is asked.
  await expect(markFeedEmailRead(WORKSPACE, id)).rejects.toThrow('This Inbox item is no longer active.');

  await undoFeedEmailRead(WORKSPACE, id);
  expect(isUnread()).toBe(true);
  expect(card()).toMatchObject({ state: 'active', dismissedAt: null, actedAt: null });
  await expect(undoFeedEmailRead(WORKSPACE, id)).rejects.toThrow('This Inbox item is not cleared.');
  // One write for marking and one for undoing. The two refused calls added none.
  expect(writes()).toBe(2);
});

it('leaves the card as it is when Gmail refuses, or when it names another mail', async () => {
  const before = card();
  gmail.fail('modify', { status: 400 });
  await expect(markFeedEmailRead(WORKSPACE, id)).rejects.toThrow('Gmail could not complete this request');
  expect(card()).toEqual(before);
  // Counted after the refused request, so the last line proves that the calls below sent nothing
  // more.
  const asked = writes();

  // Only the payload changes, while the card's source link still names the first mail. The two ids
  // now disagree, which must stop the change.
  const payload = { ...before?.payload, messageId: 'other' };
  getDb().update(feedItems).set({ payload }).run();
  await expect(markFeedEmailRead(WORKSPACE, id)).rejects.toThrow('The Inbox item source changed.');
  // A card of another workspace is reported as not found, before its content is looked at.
  await expect(markFeedEmailRead('elsewhere', id)).rejects.toThrow('Inbox item not found.');
  expect([isUnread(), writes()]).toEqual([true, asked]);
});
