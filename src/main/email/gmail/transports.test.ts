import { expect, test } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { GMAIL_CONNECTION as C, OWNER, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { classifyInboundMessage, classifyOwnMailboxMessage } from '../inbound/classify.ts';
import {
  createGmailTransport,
  gmailPilotTransport as pilot,
  GmailThreadMissing,
  gmailTransport as channel,
} from './transports.ts';

useTestDatabase();
const gmail = useGmail();

const ANNA = 'anna@berg.example';
const INTAKE = 'owner+room1@example.com';
/**
 * `messageId` is only what is submitted, and the mailbox gives the mail another. `outboxId` is the
 * value by which `sentByHeader` finds it again.
 */
const envelope = {
  from: OWNER,
  to: ANNA,
  replyTo: INTAKE,
  subject: 'Grüße',
  body: 'Hello Anna',
  htmlBody: '<p>Hello Anna</p>',
  messageId: '<row1@mail.tavrin.invalid>',
  channelId: 'channel1',
  outboxId: 'row1',
};
const ids = (messages: { id: string }[] = []) => messages.map(({ id }) => id);
const file = (filename: string, content: string, mimeType = 'text/plain') => ({
  filename,
  content,
  mimeType,
});

test('a mail leaves, and the answer to it is known by the Message-ID that Gmail gave it', async () => {
  expect([await channel.ready(C), await channel.ready('other')]).toEqual([true, false]);
  const receipt = await channel.send(C, envelope);
  const sent = gmail.mailbox.sent[0]!;
  expect(sent).toMatchObject({ ...receipt, subject: 'Grüße', text: envelope.body, html: envelope.htmlBody });
  // The submitted Message-ID finds nothing. Whoever matches answers must therefore also know the
  // one that the sent mail really carries.
  expect(await channel.sent(C, envelope.messageId)).toEqual([]);
  expect(await channel.sent(C, sent.messageId)).toEqual([receipt]);

  const answer = gmail.mailbox.receive({ from: `Anna <${ANNA}>`, inReplyTo: sent, text: 'post' });
  expect(ids((await channel.inbound(C, INTAKE, 0)).messages)).toEqual([answer.id]);
  expect(await pilot.inbound(C, ANNA, 0)).toEqual([{ id: answer.id, threadId: receipt.threadId }]);
  // The answer stands before the mail it answers, so a thread must not be read as oldest first.
  expect(await pilot.thread(C, receipt.threadId)).toMatchObject([{ body: 'post' }, { id: receipt.id }]);
  const { message } = (await channel.message(C, answer.id, 'headers'))!;
  expect(message.body).toBe('');
  const rule = { account: OWNER, intakeAddress: INTAKE, admitFrom: '2020-01-01T00:00:00Z' };
  const senders = [{ address: ANNA, state: 'active' as const, inviteMessageIds: [] }];
  // Both ids are given as known, and the match is on the one that Gmail assigned.
  expect(classifyInboundMessage(message, rule, senders, [envelope.messageId, sent.messageId])).toEqual({
    kind: 'reply',
    repliesTo: sent.messageId,
    sender: ANNA,
  });

  // A mail sent to the intake address itself must not come back in as new work. It is skipped even
  // though the list of sent ids is empty.
  const note = await channel.send(C, { ...envelope, to: INTAKE });
  const own = (await pilot.message(C, note.id, 'headers'))!;
  expect(classifyOwnMailboxMessage(own, rule, [])).toEqual({ kind: 'skip', reason: 'own_message' });
});

// The failed call also changes the stored connection. `problemOf` in the channel status reads this
// `needs_reauth` as a need to sign in again.
test('a sign-in that Google has ended shows at the connection', async () => {
  gmail.isSignInOver = true;
  await expect(channel.profile(C)).rejects.toThrow('reconnect if required');
  expect(getDb().select().from(connections).get()).toMatchObject({ id: C, status: 'needs_reauth' });
});

test('a send that lost its receipt is not repeated, and is found behind later mail and in the bin', async () => {
  // The mail leaves and only the answer is lost, so the call rejects while the mailbox holds one
  // sent mail. Sending again on such an error would deliver it twice.
  gmail.fail('send', 'drop-after');
  await expect(channel.send(C, envelope)).rejects.toThrow('Gmail operation failed. Check the selected');
  expect(gmail.mailbox.sent).toHaveLength(1);
  const { id, threadId } = gmail.mailbox.sent[0]!;
  const find = (outboxId = 'row1') => channel.sentByHeader(C, { to: ANNA, afterEpochSeconds: 0, outboxId });

  // With the lost one this makes 26 mails to the same address, or three pages of ten, so a search
  // that stopped at the first page could miss it.
  for (let count = 0; count < 25; count++) gmail.mailbox.ownerWrites({ to: ANNA });
  gmail.mailbox.relabel(id, { add: ['TRASH'] });
  gmail.mailbox.pageSize = 10;
  expect(await find()).toEqual([{ id, threadId }]);
  expect(await find('row2')).toEqual([]);
  // One mail to a page would take up to 26 pages. The search then fails instead of answering with
  // an empty list, which a caller could take for proof that nothing was sent.
  gmail.mailbox.pageSize = 1;
  await expect(find()).rejects.toThrow('Gmail operation failed');
});

// The first answer lacks a `threadId`, and the second has a history id that is not all digits.
// Both calls succeed, and it is the schema check that rejects them.
test('an answer that does not fit is no answer', async () => {
  gmail.fail('send', { answer: { id: 'a1' } });
  await expect(channel.send(C, envelope)).rejects.toThrow('could not read');
  gmail.fail('profile', { answer: { emailAddress: OWNER, historyId: '12a' } });
  await expect(channel.profile(C)).rejects.toThrow('could not read');
});

// The signal belongs to the transport made here, so the shared `channel` goes on working. Waiting
// for `struck` makes sure that the send is under way before the abort. The mail is in the mailbox
// all the same: an aborted send may have left.
test('a call that hangs holds up no other, and ends with the signal', async () => {
  const stop = new AbortController();
  const { struck } = gmail.fail('send', 'hang-after');
  const hanging = createGmailTransport(stop.signal).send(C, envelope);
  await struck;
  expect(await channel.profile(C)).toMatchObject({ account: OWNER });
  stop.abort();
  await expect(hanging).rejects.toThrow();
  expect(gmail.mailbox.sent).toHaveLength(1);
});

test('history and searches go on page by page, and tell a forged sender by its labels', async () => {
  // Taken before any mail arrives, so the history from here holds exactly the three messages
  // below.
  const { historyId: cursor } = await channel.profile(C);
  const own = [1, 2].map(() => gmail.mailbox.ownerWrites({ to: INTAKE }));
  const forged = gmail.mailbox.receive({ from: OWNER, to: INTAKE, dmarc: 'fail' });
  gmail.mailbox.pageSize = 2;

  const first = await channel.history(C, cursor);
  const second = await channel.history(C, cursor, first.nextPageToken);
  expect([ids(first.messages), ids(second.messages)]).toEqual([ids(own), [forged.id]]);
  expect(second.nextPageToken).toBeUndefined();
  gmail.mailbox.expireHistory();
  // An expired cursor is an answer and not an error, so the caller has to look for `expired`.
  expect(await channel.history(C, second.historyId!)).toEqual({ expired: true });

  const newest = await channel.searchPage(C, `to:${INTAKE}`);
  // The newest page holds the forged mail and then the owner's second. Both name the owner as
  // sender, but only the real one has the `SENT` label.
  expect(newest.messages.map(({ labels }) => labels.includes('SENT'))).toEqual([false, true]);
  // A mail that arrives between two pages must not shift the next one. Counting by position, the
  // third and fourth places would now hold both of the owner's first mails; the token gives only
  // the one not yet seen.
  gmail.mailbox.ownerWrites({ to: INTAKE });
  const older = await channel.searchPage(C, `to:${INTAKE}`, newest.nextPageToken);
  expect(ids(older.messages)).toEqual([own[0]!.id]);
  expect(ids(await channel.search(C, `in:sent to:${INTAKE}`))).not.toContain(forged.id);
});

test('files of one name are read each for itself, and a cut is told', async () => {
  const { id } = gmail.mailbox.receive({
    from: ANNA,
    attachments: [
      file('invoice.txt', 'First'),
      file('photo', 'one', 'image/png'),
      file('invoice.txt', 'Second'),
      file('photo', 'two', 'image/jpeg'),
      file('long "1".txt', 'x'.repeat(50_001)),
      file('blank.txt', ' \n'),
      file('huge', 'x'.repeat(7_000_001), 'image/png'),
    ],
  });
  const { attachments } = (await channel.message(C, id, 'full'))!;
  // Occurrences count from 1 for each filename in the order of the files. The type plays no part:
  // the second `photo` is number 2 although it is a JPEG.
  expect(attachments.map(({ occurrence }) => occurrence)).toEqual([1, 1, 2, 2, 1, 1, 1]);
  expect(await channel.attachmentText(C, id, 'invoice.txt')).toEqual({ text: 'First', complete: true });
  expect(await pilot.attachmentText(C, id, 'invoice.txt', 2)).toEqual({ text: 'Second', complete: true });
  await expect(channel.attachmentText(C, id, 'invoice.txt', 3)).rejects.toThrow(
    'could not read the attachment',
  );
  // 50,001 characters are cut to 50,000 and `complete` turns false, without the note about the cut
  // staying in the text. The quotes in the filename must not end the heading early.
  expect(await channel.attachmentText(C, id, 'long "1".txt')).toEqual({
    text: 'x'.repeat(50_000),
    complete: false,
  });
  expect(await channel.attachmentText(C, id, 'blank.txt')).toBeNull();

  const image = (filename: string, occurrence = 1) => channel.attachmentImage(C, id, filename, occurrence);
  // Where the text reader throws for a file that is not there, the image reader answers with a
  // reason. `huge` is refused at 7,000,001 bytes, which is still below `MAX_ATTACHMENT_BYTES`.
  expect(
    await Promise.all([image('photo', 2), image('photo', 3), image('blank.txt'), image('huge')]),
  ).toEqual([
    { mimeType: 'image/jpeg', size: 3, base64: btoa('two') },
    { unavailable: 'missing' },
    { unavailable: 'not_image' },
    { unavailable: 'too_large' },
  ]);
});

// The declared charset is only a hint. Byte 80 becomes a euro sign, as in windows-1252; text that
// is really UTF-8 is read as such despite its label; and an unknown charset falls back to UTF-8,
// where the lone byte E9 turns into the replacement character.
test.each([
  ['iso-8859-1', Buffer.from('Caf\xE9 \x8012', 'latin1'), 'Café €12'],
  ['iso-8859-1', Buffer.from('Café €12'), 'Café €12'],
  ['iso-2022-jp', Buffer.from('\x1B$BF|K\\\x1B(B'), '日本'],
  ['klingon', Buffer.from('Caf\xE9', 'latin1'), 'Caf\uFFFD'],
])('a text declared as %s is read as well as it can be', async (charset, text, body) => {
  const { id } = gmail.mailbox.receive({ from: ANNA, charset, text });
  expect(await pilot.message(C, id, 'full')).toMatchObject({ body, attachments: [] });
});

// A deleted message is null in both transports, but a thread that is gone throws, so callers need
// to handle the two differently.
test('what was deleted is missing', async () => {
  const { id, threadId } = gmail.mailbox.receive({ from: ANNA });
  gmail.mailbox.delete(id);
  expect([await channel.message(C, id, 'full'), await pilot.message(C, id, 'full')]).toEqual([null, null]);
  await expect(pilot.thread(C, threadId)).rejects.toThrow(GmailThreadMissing);
});

// The owner's main address is in the list as well, and the schema lowercases what Gmail returns.
test("the pilot learns the owner's other addresses", async () => {
  gmail.mailbox.sendAs = [{ sendAsEmail: 'Bids@Example.com', verificationStatus: 'accepted' }];
  expect(await pilot.sendAs(C)).toEqual([OWNER, 'bids@example.com']);
});
