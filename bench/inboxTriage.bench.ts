/*
 * Measures a triage run over 200 new mails, first in a nearly empty table and then beside 50,000
 * finished rows. `sortNewMail` adds the mails, runs the triage and returns both the whole time and
 * the longest delay of the event loop. The transport and the model call answer without a network,
 * but each passes through `setImmediate`, so the loop gets its turns as it would with real
 * requests.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { sql } from 'drizzle-orm';
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, inboxMessages, timestamp } from '#main/db/index.ts';
import { addRow, answerOf, sortRow, UNREAD, WORKSPACE } from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { inTransaction } from '#main/programs/inbox/ledger/rows.ts';
import { gmailInboxTransport, type InboxTransport } from '#main/programs/inbox/sync/transport.ts';
import { runInboxTriage } from '#main/programs/inbox/triage/runInboxTriage.ts';
import { sensibleCall } from '#main/programs/inbox/triage/triage.fixture.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import type { Figure } from './measuring.ts';

const NEW_MAILS = 200;
const OLD_ROWS = 50_000;
const TEXT = 'Could you send a quote for two banners? '.repeat(40);

const FACTS = {
  listUnsubscribe: false,
  precedenceBulk: false,
  autoSubmitted: false,
  categories: [],
  latestFromUser: false,
  userRepliedAt: null,
  latestInboundAt: null,
  calendarInvite: null,
  fromAddress: null,
  fromName: null,
};

/** Gmail and the model answer at once, so that only the run's own share is measured. */
const transport: InboxTransport = {
  ...gmailInboxTransport,
  // An answer that was merely a resolved promise would continue in the microtask queue, and the
  // steps of many mails would then count as one long block.
  excerpt: (_, id) =>
    nextTurn({
      id,
      threadId: id,
      labels: UNREAD,
      body: TEXT,
      attachments: [],
      facts: FACTS,
      replyAddressOk: true,
    }),
};

/**
 * Yields once before the answer is worked out and once after it.
 */
const call: typeof sensibleCall = async (request) => nextTurn(await sensibleCall(await nextTurn(request)));

async function sortNewMail(name: string) {
  inTransaction(() => Array.from({ length: NEW_MAILS }, () => addRow()));
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  // Gives the monitor's timer time to start, so that a block at the very beginning is noticed.
  await wait(5);
  const start = performance.now();
  const { counts } = await runInboxTriage(WORKSPACE, { transport, call, mode: 'manual' });
  const value = performance.now() - start;
  // A block at the end is only recorded when the timer fires again, so the monitor must outlive
  // the run a little.
  await wait(5);
  delay.disable();
  // A run that skipped mails would look fast, so it fails instead of giving a figure.
  if (counts.triaged !== NEW_MAILS) throw new Error(`Only ${counts.triaged} mails were sorted`);
  return [
    { name, value, unit: 'ms', limit: 1500 },
    { name: `${name}, longest block`, value: delay.max / 1e6, unit: 'ms', limit: 50 },
  ];
}

export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const first = await sortNewMail('sorting the first 200 mails');
    // The old rows go in as done, since the second run must again count exactly 200 sorted mails.
    const read = { state: 'done', gmailUnread: false, excerpt: TEXT } as const;
    const old = { ...sortRow(addRow()), ...read, triageJson: answerOf({ topics: ['quotes'] }) };
    // One statement: collecting fifty thousand of them would be the longest block.
    const [id, triagedAt] = [sql.placeholder('id'), sql.placeholder('triagedAt')];
    // The same `id` placeholder fills three columns, so each execution binds just two values.
    const insert = getDb()
      .insert(inboxMessages)
      .values({ ...old, id, messageId: id, threadId: id, triagedAt })
      .prepare();
    inTransaction(() => {
      // Thirty a day, for years.
      for (let i = 0; i < OLD_ROWS; i++)
        insert.run({ id: `r${i}`, triagedAt: timestamp(Date.now() - i * 48 * 60_000) });
    });
    return [...first, ...(await sortNewMail('sorting 200 beside 50,000 rows'))];
  } finally {
    connection.sqlite.close();
  }
}
