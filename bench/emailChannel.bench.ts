/*
 * Measures two costs of an email channel. The first is finding the parent and the thread of a
 * reply among 10,000 sent mails, averaged over 200 replies. The second is the longest pause of the
 * main thread while a photo of 12 megapixels is made ready for a model, once as JPEG and once as
 * WebP. The lookup finishes and closes its database before the photos begin.
 */
import { randomBytes } from 'node:crypto';
import { Transformer } from '@napi-rs/image';
import { setConnection } from '#main/db/connection/current.ts';
import { emailChannelOutbox, emailChannels, getDb, timestamp } from '#main/db/index.ts';
import { queue, SETTINGS } from '#main/email/channel/channel.fixture.ts';
import {
  channelThread,
  sentChannelMailById,
  sentChannelMessageIds,
} from '#main/email/channel/channelMail.ts';
import { modelReadyImage } from '#main/email/intake/receiptPhoto.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { sql } from 'drizzle-orm';
import { computed, type Figure } from './measuring.ts';

const SENT = 10_000;
const CANDIDATES = 200;

/** What a reply costs in a channel that has sent much, and how long a large photo holds up the main process. */
export const run = async (): Promise<Figure[]> => [replyLookup(), ...(await photos())];

function replyLookup(): Figure {
  const connection = createTestDatabase();
  setConnection(connection, true);
  const addresses = { account: 'o@example.com', intakeAddress: 'o+r@example.com' };
  const row = { id: 'c', principalId: 'p', purpose: 'expense_intake', approvalCapCents: 0 };
  const channel = getDb()
    .insert(emailChannels)
    .values({ ...SETTINGS, ...addresses, ...row, createdAt: timestamp(), updatedAt: timestamp() })
    .returning()
    .get();
  for (let n = 0; n < SENT; n++) queue(channel, `${n}`, { htmlBody: 'x'.repeat(3000) });
  // Without a condition this marks every queued mail as sent. Message and thread ids are derived
  // from the row number, so row 41 becomes `<41@gmail>` in thread 41, and the loop below can
  // compute ids that exist.
  getDb()
    .update(emailChannelOutbox)
    .set({ state: 'sent', deliveredMessageId: sql`'<' || rowid || '@gmail>'`, providerThreadId: sql`rowid` })
    .run();

  const start = computed();
  for (let n = 1; n <= CANDIDATES; n++) {
    // Half of the ten references match a sent mail. For reply 1 they run from `<40@other>` to
    // `<49@gmail>`, and the five odd ones exist. The highest number, 8,009 for reply 200, is still
    // below 10,000.
    const references = Array.from({ length: 10 }, (_, k) => `<${n * 40 + k}@${k % 2 ? 'gmail' : 'other'}>`);
    const [parent = ''] = sentChannelMessageIds('c', {
      headers: [{ name: 'References', value: references.join(' ') }],
    });
    if (!sentChannelMailById('c', parent) || !channelThread('c', `${n}`))
      throw new Error('No parent was found');
  }
  // The time for one reply, not for all 200.
  const value = (computed() - start) / CANDIDATES;
  setConnection(undefined, false);
  connection.sqlite.close();
  return { name: 'a reply with ten references among 10,000 sent mails', value, unit: 'ms', limit: 5 };
}

async function photos(): Promise<Figure[]> {
  // Random pixels, four bytes each, compress badly, so the enlarged photos stay heavy to decode,
  // as real ones are.
  const grain = await Transformer.fromRgbaPixels(randomBytes(800 * 600 * 4), 800, 600).png();
  const large = () => new Transformer(grain).resize(4000, 3000);
  const figures: Figure[] = [];
  // Both photos are encoded while this list is built, before any timer runs, so their making is
  // not measured.
  for (const [mimeType, bytes] of [
    ['image/jpeg', await large().jpeg(92)],
    ['image/webp', await large().webp(80)],
  ] as const) {
    const base64 = bytes.toString('base64');
    let longest = 0;
    let last = performance.now();
    // Keeps the longest gap between two ticks. While the thread is busy the timer cannot fire, and
    // the gap grows by as much.
    const tick = () => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    };
    const timer = setInterval(tick, 1);
    const image = await modelReadyImage({ mimeType, size: Infinity, base64 });
    // A last tick by hand counts a block that lasted until the image was ready, before the timer
    // had its turn.
    tick();
    clearInterval(timer);
    if ('reason' in image) throw new Error(image.reason);
    figures.push({
      name: `longest pause, 12 megapixels as ${mimeType}`,
      value: longest,
      unit: 'ms',
      limit: 100,
    });
  }
  return figures;
}
