/*
 * Measures how long opening a mail with large inline images takes and blocks the thread, and how
 * much memory stays in use afterwards. The real transport is kept except for `original`, which
 * builds the same newsletter for any id. One mail is opened three ways, then 24 others once each,
 * between two readings of the memory.
 */
import { randomBytes } from 'node:crypto';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { setConnection } from '#main/db/connection/current.ts';
import { addRow, WORKSPACE } from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { inboxOriginalEmail } from '#main/programs/inbox/original/originalEmail.ts';
import { gmailInboxTransport, type InboxTransport } from '#main/programs/inbox/sync/transport.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { measureBlocks, type Figure } from './measuring.ts';

const PARTS = ['a', 'b', 'c'];
/**
 * Each part turns these 1,000,000 bytes into about 1.33 million characters of base64.
 */
const IMAGE = randomBytes(1_000_000);

/** A newsletter with 3 MB of inline images. */
const transport: InboxTransport = {
  ...gmailInboxTransport,
  original: async (_, id) => ({
    id,
    threadId: id,
    html: `${PARTS.map((part) => `<img src="cid:${part}">`).join('')}<img src="https://shop.example/a.png">${'<p>An offer — for you.</p>'.repeat(2000)}`,
    htmlTooLarge: false,
    text: null,
    inline: PARTS.map((contentId) => ({
      contentId,
      mimeType: 'image/png',
      base64: IMAGE.toString('base64'),
    })),
    authResults: [],
    from: null,
  }),
};

const open = (rowId: string, images = true) => inboxOriginalEmail(WORKSPACE, rowId, { images, transport });

function heldMb(): number {
  // The flag only reaches contexts created after it is set, so `gc` is called in a new one.
  setFlagsFromString('--expose-gc');
  runInNewContext('gc(); gc()');
  // Buffers lie outside the V8 heap and are counted under `external`.
  return (process.memoryUsage().heapUsed + process.memoryUsage().external) / 2 ** 20;
}

export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const { id } = addRow();
    // Read before the first opening, so that `IMAGE` and the database are not charged to the
    // mails.
    const before = heldMb();
    // The order matters: only the first of these openings finds nothing prepared by an earlier
    // one.
    const figures = [
      ...(await measureBlocks('opening a mail with 3 MB of images, cold', () => open(id, false), 20)),
      ...(await measureBlocks('showing its remote images', () => open(id), 20)),
      ...(await measureBlocks('opening it again', () => open(id), 20)),
    ];
    // With the mail opened above, these make 25.
    for (let mail = 0; mail < 24; mail++) await open(addRow().id);
    return [
      ...figures,
      { name: 'memory held after 25 such mails', value: heldMb() - before, unit: 'MB', limit: 64 },
    ];
  } finally {
    connection.sqlite.close();
  }
}
