/*
 * Checks that each incoming mail is answered once although the worker is killed again and again.
 * In every round the test sets a trap at Gmail's send, writes a few mails, kills the worker and
 * starts the next one on the same database. The subjects expected in return collect in `answers`
 * and are compared at the end with what the mailbox sent and with the sender's own outbox table.
 * Test, mailbox and worker share a clock that letTimePass moves on through a file beside the
 * database, so that file has to exist before the first worker starts.
 */
import { mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import { expect, it, onTestFinished } from 'vitest';
import { OUTBOX_MAX_SEND_ATTEMPTS, OUTBOX_RESEND_AFTER_MS } from '#main/email/outbox/outbox.ts';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import type { Mailbox } from '#tests/support/standIns/gmail/mailbox.ts';
import { kill, KILLS, PATIENCE_MS, preloadWorkers, random, ready, SEED } from './processes.ts';

/** Kills the process that runs an outbox and starts it again, while mail arrives. Only Gmail is played. */
const LIFE_MS = 500;
/** A kill after Gmail took the mail, one before it did, and two that fall anywhere. */
const AIMS = ['hang-after', 'hang', undefined, undefined] as const;

/**
 * Both queries below name their columns to fit this. `attempts` counts the sends that were not
 * seen to succeed: a pilot mail sent at the second attempt has 2 - 1 = 1, one sent at the first
 * has 1 - 1 = 0.
 */
interface StoredMail {
  subject: string;
  state: string;
  attempts: number;
}

/** What ran out of attempts is reported to the owner. */
const isSettled = ({ state, attempts }: StoredMail) =>
  state === 'sent' || (state === 'unconfirmed' && attempts >= OUTBOX_MAX_SEND_ATTEMPTS);

const SENDERS = [
  {
    sender: 'channel',
    query: `SELECT envelope ->> 'subject' AS subject, state, context ->> 'sendAttempts' AS attempts FROM email_channel_outbox`,
    // The channel forms its answer from the subject, so the text may be the same for all.
    writeTo: (mailbox: Mailbox, subject: string) =>
      mailbox.ownerWrites({ to: 'owner+receipts@example.com', subject, text: 'Flour' }),
  },
  {
    sender: 'pilot',
    // It counts the attempt that succeeded too.
    query: `SELECT subject, state, send_attempts - (state = 'sent') AS attempts FROM rfp_email_outbox`,
    // The subject is repeated as text because the pilot's worker forms its answer from the body.
    writeTo: (mailbox: Mailbox, subject: string) =>
      mailbox.receive({ from: 'rita@firm.example', to: mailbox.account, subject, text: subject }),
  },
];

it.each(SENDERS)(
  'the $sender answers every mail exactly once, however often the process is killed',
  async ({ sender, query, writeTo }) => {
    const folder = mkdtempSync(join(tmpdir(), 'tavrin-outbox-'));
    // Vitest runs these hooks in reverse order, so the folder goes last, after the workers are
    // killed and the database is closed.
    onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const gmail = await new GmailStandIn().start();
    onTestFinished(() => gmail.stop());
    const { mailbox } = gmail;
    const dbPath = join(folder, 'workspace.db');

    let aheadMs = 0;
    mailbox.now = () => Date.now() + aheadMs;
    // Makes every sent mail searchable again and moves the clock on by one full resend wait. The
    // file is written under another name and then renamed, so a worker never reads half a number.
    const letTimePass = () => {
      mailbox.searchableUpTo = Infinity;
      aheadMs += OUTBOX_RESEND_AFTER_MS;
      writeFileSync(`${dbPath}.next`, String(aheadMs));
      renameSync(`${dbPath}.next`, `${dbPath}.clock`);
    };
    const nextWorker = preloadWorkers(
      new URL('outboxProcess.ts', import.meta.url),
      [dbPath, sender],
      gmail.env,
    );
    const start = async () => {
      const worker = nextWorker();
      await ready(worker);
      return worker;
    };
    // Writes the clock file for the first time; the worker reads it as it starts and would fail
    // without it.
    letTimePass();
    let worker = await start();
    // Opened after the first worker is ready, because a read-only connection cannot create the
    // database, and the query needs its tables.
    const database = new Sqlite(dbPath, { readonly: true });
    onTestFinished(() => void database.close());
    const stored = database.prepare<[], StoredMail>(query);

    const answers: string[] = [];
    for (let kills = 0; kills < KILLS; kills++) {
      const aim = AIMS[kills % AIMS.length];
      // Set before the mails are written, so that their sends can already run into it. Without an
      // aim there is no trap, and the kill falls at a random moment.
      const trap = aim && gmail.fail('send', aim).struck;
      // Two to four mails a round: a random 0.7 gives 2 + 2 = 4.
      for (let left = 2 + Math.floor(random() * 3); left > 0; left--) {
        // Numbered through all rounds, so no subject occurs twice: the sixth mail is "receipt 5"
        // and its answer "Filed receipt 5".
        const subject = `receipt ${answers.length}`;
        writeTo(mailbox, subject);
        answers.push(`Filed ${subject}`);
      }
      // What leaves from now on is not found in Sent for a while.
      if (random() < 0.5) mailbox.delaySearch();
      // Waits until a send has met the trap, but not for ever. The unreferenced timer does not
      // keep the test process alive afterwards.
      await (trap
        ? Promise.race([trap, delay(PATIENCE_MS, undefined, { ref: false })])
        : delay(random() * LIFE_MS));
      // Throws if the worker has already ended, so a crash of its own is not taken for a kill.
      await kill(worker);
      gmail.requests.length = 0;
      // In about half the rounds the clock is not moved, so that the next worker may find an
      // unfinished send whose wait is not over.
      if (random() < 0.5) letTimePass();
      worker = await start();
    }

    const deadline = performance.now() + PATIENCE_MS;
    // Each turn grants another resend wait, so mails in doubt can be confirmed, sent again or
    // given up. Reaching the deadline throws nothing here; the faults below then name the
    // unsettled mails.
    while (stored.all().filter(isSettled).length < answers.length && performance.now() < deadline) {
      letTimePass();
      await delay(200);
    }
    // Stopped before counting, so that nothing leaves between reading the rows and the mailbox.
    await kill(worker);

    const rows = stored.all();
    // A sent mail must have left once, and one given up not at all. A mail that left although its
    // row says unconfirmed is a fault, as is one without a row.
    const faults = answers.flatMap((subject) => {
      const copies = mailbox.sent.filter((mail) => mail.subject === subject).length;
      const row = rows.find((mail) => mail.subject === subject);
      const isSound = row && isSettled(row) && copies === (row.state === 'sent' ? 1 : 0);
      return isSound ? [] : [`"${subject}" left ${copies} times and is ${row?.state ?? 'unknown'}`];
    });
    expect(faults).toEqual([]);
    const doubted = rows.filter(({ attempts }) => attempts > 0).length;
    const givenUp = rows.filter(({ state }) => state !== 'sent').length;
    // Each attempt of such a mail must have met a kill of its own.
    expect(givenUp * OUTBOX_MAX_SEND_ATTEMPTS).toBeLessThanOrEqual(KILLS);
    // Unless some kill left a mail in doubt, the run would have shown nothing about recovery.
    expect(doubted).toBeGreaterThan(0);
    process.stdout.write(
      `${sender}: ${KILLS} kills, seed ${SEED}: ${rows.length} mails, ${doubted} in doubt, ${givenUp} given up\n`,
    );
  },
  3 * PATIENCE_MS + KILLS * 20_000,
);
