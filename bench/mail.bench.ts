/*
 * Measures the lookup of claims among 100,000 and the reading of very large or oddly repetitive
 * mail texts. The texts come first and need no database; `claims` then opens its own and releases
 * it again. All figures count the computing time of this thread, not the time on the clock.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { getDb } from '#main/db/index.ts';
import { blockingClaim, claimSourceItem, findClaim, readReply } from '#main/email/index.ts';
import { htmlToText } from '#shared/email/htmlToText.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { computed, type Figure } from './measuring.ts';

const CLAIMS = 100_000;

/**
 * Gives the average over all rounds, not the middle one. The work must be synchronous, since
 * nothing is awaited.
 */
function measure(name: string, limit: number, times: number, work: (round: number) => unknown): Figure {
  const start = computed();
  for (let round = 0; round < times; round++) work(round);
  return { name, value: (computed() - start) / times, unit: 'ms', limit };
}

/**
 * `repeat` drops a fraction, so the text never exceeds `length`. The paragraph of 497 characters
 * fits 10,060 times into 5,000,000, which makes about 20,000 tags.
 */
const filled = (piece: string, length = 5_000_000) => piece.repeat(length / piece.length);

/** Claims in a full mailbox, and what a large or hostile mail costs to read. */
export const run = (): Figure[] => [...reading(), ...claims()];

function claims(): Figure[] {
  const connection = createTestDatabase();
  setConnection(connection, true);
  const own = { workspaceId: 'w', account: 'owner@example.com', origin: 'email_channel' } as const;
  const owner = { kind: 'tavrin_outbound' } as const;
  getDb().transaction(() => {
    // Four messages in a row share a thread: m0 to m3 belong to t0. That makes 25,000 threads.
    for (let n = 0; n < CLAIMS; n++)
      claimSourceItem({ ...own, owner, messageId: `m${n}`, threadId: `t${n >> 2}` });
  });
  // The highest message asked for is 499 × 97 = 48,403, so every lookup finds a claim. In the
  // blocking case the messages are unknown, and only the thread `t${n}` can match.
  const figures = [
    measure('a claim by its message', 1, 500, (n) => findClaim('w', { messageId: `m${n * 97}` })),
    measure('a blocking claim by message and thread', 1, 500, (n) =>
      blockingClaim('w', { ...own, programId: 'p', messageIds: ['new', 'newer'], threadIds: [`t${n}`, 't'] }),
    ),
  ];
  setConnection(undefined, false);
  connection.sqlite.close();
  return figures;
}

function reading(): Figure[] {
  const figures: Figure[] = [];
  const pages = {
    '20,000 tags': filled(`<p class="a">${'Fish &amp; chips, twice a week. '.repeat(15)}</p>`),
    'open brackets': filled('<'),
    'open scripts': filled('<script>'),
    'line breaks': filled('\n '),
    'blank lines': filled('a\n\n'),
  };
  for (const [name, html] of Object.entries(pages)) {
    figures.push(measure(`5 MB of HTML to text: ${name}`, 200, 1, () => htmlToText(html)));
  }
  for (const piece of ['On a ', `On ${'a'.repeat(290)}\n${'a'.repeat(290)}\n`, 'From: a\n', '!']) {
    // The final "x" ends the repetition with something that does not fit it, so a pattern that has
    // run through the whole text cannot simply match up to the end.
    const reply = `${filled(piece, 200_000)}x`;
    // `JSON.stringify` keeps a line break in the piece from breaking the name of the figure.
    const name = `a reply of 200 KB: ${JSON.stringify(piece.slice(0, 8))}`;
    figures.push(measure(name, 200, 1, () => readReply(reply, { address: 'owner@example.com' })));
  }
  return figures;
}
