/** What the two passes share that add a missing member to answers which are stored already. */
import { desc, isNotNull, sql, type SQL } from 'drizzle-orm';
import { inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { resolveFixedModel } from '#main/models/index.ts';
import {
  INBOX_BACKGROUND_COST_CAP_USD,
  INBOX_MANUAL_TRIAGE_BATCHES,
  INBOX_TRIAGE_BATCH_SIZE,
  INBOX_TRIAGE_PARALLEL,
  readTriageAnswer,
} from '#shared/inbox/index.ts';
import { inboxCardsOn } from '../common.ts';
import { activeMailbox, releaseTriageLease, renewTriageLease, takeTriageLease } from '../ledger/mailboxes.ts';
import {
  inChunks,
  inState,
  inTransaction,
  ofMailbox,
  selectRows,
  storedLive,
  theRow,
  updateRows,
  type InboxMailbox,
  type InboxRow,
} from '../ledger/rows.ts';
import { inboxGatewayCall, ModelPass, type InboxModelCall, type PassStop } from './modelCalls.ts';
import { aliasAt, rowsByAlias } from './readReply.ts';

const log = createLogger('inbox');

/**
 * A run takes no more rows than this. `runFill` also compares with it to tell whether rows may be
 * left over.
 */
const LIMIT = INBOX_MANUAL_TRIAGE_BATCHES * INBOX_TRIAGE_BATCH_SIZE;
const MAX_OUTPUT_TOKENS = 3000;
const SUMMARY_CHARS = 240;

/**
 * Empty when the stored answer cannot be read, so a prompt can still be built for that row.
 */
export const promptSummary = (row: InboxRow): string =>
  readTriageAnswer(row.triageJson)?.summary.slice(0, SUMMARY_CHARS) ?? '';

/**
 * `json_type` gives SQL NULL for a member that is absent, but the text 'null' for a stored JSON
 * null. So `{"next":null}` does not lack `next` and counts as answered. Rows without a stored
 * answer do not match at all.
 */
export const answerLacks = (member: string): SQL =>
  sql`(${isNotNull(messages.triageJson)} AND json_type(${messages.triageJson}, ${`$.${member}`}) IS NULL)`;

export const sortedRows = (mailboxId: string, limit: number, ...conditions: SQL[]): InboxRow[] =>
  selectRows(ofMailbox(mailboxId), storedLive, inState('triaged', 'on_work'), ...conditions)
    .orderBy(desc(messages.receivedAt))
    .limit(limit)
    .all();

/** Leaves the other members as they are now, and does nothing unless `lacking` still holds. */
export const addToAnswer = (rowId: string, lacking: SQL, members: object): boolean => {
  // `json()` makes the value JSON; a bare parameter would be stored as a quoted string. `{ topics:
  // ['quotes'] }` becomes `'$.topics', json('["quotes"]')`. `members` needs at least one entry, or
  // `json_set` is left with a trailing comma.
  const pairs = Object.entries(members).map(
    ([name, value]) => sql`${`$.${name}`}, json(${JSON.stringify(value)})`,
  );
  // Computed inside the UPDATE from the column's present value, so a member written after the row
  // was read is kept.
  const triageJson = sql`json_set(${messages.triageJson}, ${sql.join(pairs, sql`, `)})`;
  return updateRows(theRow(rowId, lacking), { triageJson }, timestamp()) > 0;
};

export interface FillOptions {
  call?: InboxModelCall;
  model?: string;
  capUsd?: number;
}

export interface FillOutcome {
  /**
   * True once the lease was taken and the work ended without an exception, even when no call was
   * made.
   */
  ran: boolean;
  note: string | null;
  calls: number;
  costUsd: number;
  stoppedBy: PassStop | 'batch_limit' | null;
}

interface Fill {
  name: 'inbox-topics' | 'inbox-next';
  failureLine: string;
  /**
   * Asked before the lease with `LIMIT`, and perhaps again after the work with 1, so it has to
   * leave out the rows that `store` has settled.
   */
  waiting(mailboxId: string, limit: number): InboxRow[];
  /** Under the lease, when there is something to do. */
  begin(mailbox: InboxMailbox, rows: InboxRow[]): Promise<{ rows: InboxRow[]; system: string }>;
  /**
   * Has to name the rows by `aliasAt(index)` in the order given, because the replies are matched
   * to them that way.
   */
  user(rows: InboxRow[], mailbox: InboxMailbox): string;
  /** `answer` is undefined when the model had its chance and said nothing of this row. */
  store(row: InboxRow, answer: Record<string, unknown> | undefined, mailbox: InboxMailbox): void;
}

export async function runFill(workspaceId: string, options: FillOptions, fill: Fill): Promise<FillOutcome> {
  const notRun = (note: string | null) => ({ ran: false, note, calls: 0, costUsd: 0, stoppedBy: null });
  if (!inboxCardsOn(workspaceId)) return notRun('The Inbox ledger is off.');
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox || mailbox.pausedReason) return notRun('No mailbox to tag.');
  const waiting = fill.waiting(mailbox.id, LIMIT);
  if (waiting.length === 0) return notRun(null);
  const worker = `${fill.name}-${process.pid}-${crypto.randomUUID().slice(0, 8)}`;
  if (!takeTriageLease(mailbox.id, worker)) return notRun('A sorting run holds this mailbox.');

  try {
    const pass = new ModelPass({
      workspaceId,
      call: options.call ?? inboxGatewayCall(fill.name),
      model: options.model ?? resolveFixedModel('inbox_triage'),
      capUsd: options.capUsd ?? INBOX_BACKGROUND_COST_CAP_USD,
      runId: `${fill.name}/${mailbox.id}/${Date.now()}/background`,
    });
    const { rows, system } = await fill.begin(mailbox, waiting);
    // One iterator for all workers: each batch is taken once.
    const batches = inChunks(rows, INBOX_TRIAGE_BATCH_SIZE).values();
    const work = async () => {
      // An array's iterator has no `return()`, so a worker that leaves this loop does not end it
      // for the others. A generator would be closed for all of them.
      for (const batch of batches) {
        if (pass.stoppedBy || !renewTriageLease(mailbox.id, worker)) return;
        const asked = await pass.ask({
          system,
          user: fill.user(batch, mailbox),
          maxTokens: MAX_OUTPUT_TOKENS,
        });
        // After a budget stop or a passing failure the rows stay untouched and wait for a later
        // run. A refused request goes on with an empty reply instead, so `store` hears of each row
        // without an answer. `pass.stoppedBy` is set by then, and the next batch is not begun.
        if (!asked.reply) {
          const { error, isRefused } = asked;
          if (error) log.warn({ mailboxId: mailbox.id, rows: batch.length, error }, fill.failureLine);
          if (!isRefused) return;
        }
        const answers = rowsByAlias(asked.reply?.text ?? '');
        inTransaction(() =>
          batch.forEach((row, index) => fill.store(row, answers.get(aliasAt(index)), mailbox)),
        );
      }
    };
    // The lease is held until the last call is back, also when another's answer could not be stored.
    const workers = await Promise.allSettled(Array.from({ length: INBOX_TRIAGE_PARALLEL }, work));
    for (const ended of workers) if (ended.status === 'rejected') throw ended.reason;

    // Fewer rows than `LIMIT` means that the first query already had them all. Only a full one is
    // worth a second look, after the answers are stored.
    const hasMore = waiting.length === LIMIT && fill.waiting(mailbox.id, 1).length > 0;
    const stoppedBy = pass.stoppedBy ?? (hasMore ? 'batch_limit' : null);
    return { ran: true, note: null, calls: pass.calls, costUsd: pass.budget.spentUsd, stoppedBy };
  } finally {
    releaseTriageLease(mailbox.id, worker);
  }
}
