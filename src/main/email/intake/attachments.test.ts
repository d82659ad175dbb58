/*
 * Sends mails with files through whole intake passes over a test mailbox and checks the record
 * stored for each file. Most cases go through takeIn, which may swap single transport methods. The
 * size limit and the photos in replies are checked on collectAttachments directly, and the scaling
 * on modelReadyImage. Mailbox, database and model answers are set up for the file as a whole, so
 * the queued answers must match the photos that really reach the model.
 */
import { Transformer } from '@napi-rs/image';
import { beforeEach, expect, it } from 'vitest';
import { getDb, llmUsage, upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import type { MailFile } from '#tests/support/standIns/gmail/mime.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { INTAKE, openChannel, received } from '../channel/channel.fixture.ts';
import type { EmailChannel } from '../channel/channels.ts';
import { gmailTransport, MAX_ATTACHMENT_BYTES, type GmailTransport } from '../gmail/transports.ts';
import {
  collectAttachments,
  MAX_ATTACHMENT_TEXT_CHARS,
  MAX_ATTACHMENTS,
  PARTIAL_NOTE,
} from './attachments.ts';
import { runEmailChannelCycle } from './channelWorker.ts';
import { modelReadyImage } from './receiptPhoto.ts';

useTestDatabase();
const { models } = useModelStandIns();
const gmail = useGmail();

let channel: EmailChannel;
beforeEach(async () => {
  channel = await openChannel();
});

/**
 * Answers the file records of the newest stored mail, or undefined when the pass stored none at
 * all.
 */
async function takeIn(attachments: MailFile[], instead: Partial<GmailTransport> = {}) {
  gmail.mailbox.ownerWrites({ to: INTAKE, text: 'Attached', attachments });
  await runEmailChannelCycle(channel.id, { ...gmailTransport, ...instead });
  return received().at(-1)?.attachmentsJson;
}
const text = (filename: string, content: string) => ({ filename, mimeType: 'text/plain', content });
/**
 * Zeroed pixels are black with no opacity, so white in the result can only come from a background
 * laid beneath them.
 */
const transparent = (width: number, height: number) =>
  Transformer.fromRgbaPixels(Buffer.alloc(width * height * 4), width, height);

it('reads each file of one name, says what is cut, and keeps a record of what it does not read', async () => {
  // Seven small files after the four named ones make eleven, one above the limit of ten. The
  // broken PDF takes a place as well.
  const more = Array.from({ length: MAX_ATTACHMENTS - 3 }, (_, n) => text(`${n}.txt`, 'x'));
  const records = await takeIn([
    text('invoice.txt', 'first'),
    text('invoice.txt', 'second'),
    text('long.txt', 'a'.repeat(MAX_ATTACHMENT_TEXT_CHARS + 1)),
    { filename: 'broken.pdf', mimeType: 'application/pdf', content: 'no PDF' },
    ...more,
  ]);
  expect(records?.slice(0, 2)).toMatchObject([{ text: 'first' }, { text: 'second' }]);
  // The text is one character too long. The note stands first, so the cut at the end cannot remove
  // it.
  expect(records?.[2]?.text?.split('\n')[0]).toBe(PARTIAL_NOTE);
  expect(records?.[3]).toMatchObject({ text: null, unreadReason: expect.stringContaining('the file') });
  expect(records?.slice(-2)).toMatchObject([
    { text: 'x' },
    { unreadReason: expect.stringContaining('only the first') },
  ]);

  // One byte over the limit is refused by the listed size, before anything is fetched.
  const huge = {
    filename: 'huge.pdf',
    mimeType: 'application/pdf',
    size: MAX_ATTACHMENT_BYTES + 1,
    occurrence: 1,
  };
  // A photo left alone on purpose has no reason, since a reason would count as a failed read.
  const photo = { ...huge, filename: 'in-a-reply.png', mimeType: 'image/png', size: 1 };
  const unread = await collectAttachments(channel, 'id', [huge, photo], gmailTransport, {
    readPhotos: false,
  });
  expect(unread.map(({ unreadReason }) => unreadReason)).toEqual([
    'the file is too large to read',
    undefined,
  ]);
});

it('stores no mail whose files were cut off by a closing connection', async () => {
  let isOpen = true;
  const closing: Partial<GmailTransport> = {
    // Ready at the start of the pass, and closed once the file is asked for. Ingest then sees a
    // failed read without a connection and throws instead of storing.
    ready: async () => isOpen,
    attachmentText() {
      isOpen = false;
      return Promise.reject(new Error('Not connected'));
    },
  };
  expect(await takeIn([text('invoice.txt', 'Flour')], closing)).toBeUndefined();
  // Naming the channel skips the back-off that the failed pass has just set.
  await runEmailChannelCycle(channel.id);
  expect(received()).toMatchObject([{ attachmentsJson: [{ text: 'Flour' }] }]);
});

it("transcribes photos on the room's account, and within the budget", async () => {
  const photo = { filename: 'a.png', mimeType: 'image/png', content: await transparent(4, 4).png() };
  // Three answers for four photos: the last cannot be opened, so it uses up no answer and books no
  // usage.
  for (const answer of ['Mill\nTotal 12.00', 'This photo shows no receipt.', ' ']) models.reply(answer);
  expect(
    await takeIn([photo, photo, photo, { ...photo, mimeType: 'image/heic', content: 'junk' }]),
  ).toMatchObject([
    { text: 'Mill\nTotal 12.00', fromPhoto: true },
    { text: null, unreadReason: 'the photo does not look like a receipt' },
    { text: null, unreadReason: 'the photo came back empty' },
    { text: null, unreadReason: "the photo's format (image/heic) could not be opened" },
  ]);
  expect(JSON.stringify(models.requests[0]?.body)).toContain(photo.content.toString('base64'));
  const usage = { usageType: 'receipt_photo', roomId: 'room-expenses' };
  expect(getDb().select().from(llmUsage).all()).toMatchObject([usage, usage, usage]);

  // The usage booked above already exceeds this limit, so the photo is not read but keeps its
  // record.
  upsertSetting('default', 'monthly_budget_usd', '0.0000001');
  expect(await takeIn([photo])).toMatchObject([{ unreadReason: expect.stringContaining('budget') }]);
});

it.each([
  [2000, 1500, 1568, 1176],
  [1500, 2000, 1176, 1568],
  [40, 30, 40, 30],
])('turns a %i by %i picture of another format into a JPEG on white', async (wide, high, width, height) => {
  const bytes = await transparent(wide, high).tiff();
  const image = await modelReadyImage({
    mimeType: 'image/TIFF',
    size: bytes.length,
    base64: bytes.toString('base64'),
  });
  const jpeg = new Transformer(Buffer.from('base64' in image ? image.base64 : '', 'base64'));
  expect(await jpeg.metadata()).toMatchObject({ format: 'jpeg', width, height });
  // The first byte is the red of the top left pixel. JPEG is lossy, so it need not be exactly 255.
  expect((await jpeg.rawPixels())[0]).toBeGreaterThan(250);
});
