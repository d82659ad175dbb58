/** The order of one check: sync, sort, place, draft, align, fill in. */
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { accountCause } from '#main/rooms/setup/index.ts';
import { type ProgramCycleSummary } from '#main/rooms/definitions/index.ts';
import { INBOX_SYNC_ON_OPEN_DEBOUNCE_MS } from '#shared/inbox/index.ts';
import { adoptInboxCards } from '../cards/adoptCards.ts';
import { applyInboxTabs, reconcileInboxCards } from '../cards/cardSync.ts';
import { runInboxDrafts, type InboxDraftsOutcome } from '../cards/drafts.ts';
import { placeDueReminders, placeInboxRows, type PlacementCounts } from '../cards/placeRows.ts';
import { inboxCardsOn } from '../common.ts';
import { activeMailbox, releaseTriageLease, renewTriageLease, takeTriageLease } from '../ledger/mailboxes.ts';
import { settleUnsubscribedLines } from '../ledger/receipts.ts';
import { later, type InboxMailbox } from '../ledger/rows.ts';
import { gmailInboxTransport, type InboxTransport } from '../sync/transport.ts';
import type { InboxModelCall } from '../triage/modelCalls.ts';
import { runInboxNextStepFill } from '../triage/nextStepFill.ts';
import { runInboxTriage, type InboxTriageOutcome } from '../triage/runInboxTriage.ts';
import { runInboxTopicFill } from '../triage/topicFill.ts';
import { verifiedConnectionId } from '../views/connection.ts';
import { noteInboxFirstRunDone, refreshInboxUnreadCount, rowsWaitingToSort } from '../views/firstRunMarks.ts';
import { reportInboxCheck } from '../views/reports.ts';
import { recordFailure, runInboxSync, workerId, type InboxTrigger } from './runInboxSync.ts';

/**
 * Shared by the steps below whose failure is logged and does not end the check.
 */
const log = createLogger('inbox');

/** What is left out is the Inbox's own. */
export interface InboxDeps {
  /**
   * These parts pass through the whole check unchanged: `call` goes to the sort, `draftCall` to
   * the drafts, `topicsCall` and `nextCall` to the two fills at the end.
   */
  transport?: InboxTransport;
  call?: InboxModelCall;
  draftCall?: InboxModelCall;
  topicsCall?: InboxModelCall;
  nextCall?: InboxModelCall;
}

/**
 * Both fields stay null when cards are off, when the sort did not run or met a sign-in error, and
 * when another run holds the lease.
 */
type TriageJobOutcome = InboxTriageOutcome & {
  placement: PlacementCounts | null;
  drafts: InboxDraftsOutcome | null;
};

/**
 * Turns a rejection into a warning and `undefined`, so that the steps after it still run and
 * callers must expect `undefined`. It sees only the promise: what throws before there is one
 * escapes it, so synchronous work has to be wrapped in an async function first.
 */
const orLogged = <Result>(work: Promise<Result>, warning: string): Promise<Result | undefined> =>
  work.catch((err: unknown) => {
    log.warn({ err }, warning);
    return undefined;
  });

const adopt = (workspaceId: string, transport?: InboxTransport) =>
  orLogged(adoptInboxCards(workspaceId, transport), 'Inbox card adoption failed; the next run tries again');

/** Null when another run has the lease. The cards are aligned after `work`. */
async function underLease<Result>(
  { id, workspaceId }: InboxMailbox,
  worker: string,
  work: (renewLease: () => boolean) => Promise<Result>,
): Promise<Result | null> {
  // Nothing has been taken at this point, so the early return stands outside the `try` and
  // releases nothing.
  if (!takeTriageLease(id, worker)) return null;
  try {
    // The work gets a way to renew the lease under the same worker id, for placing and drafting
    // can take long. The boolean tells it whether the renewal held.
    const result = await work(() => renewTriageLease(id, worker));
    // Aligned while the lease is still held, so that no other holder places cards in between. When
    // `work` throws, this is passed over and the error goes on to the caller.
    await reconcileInboxCards(workspaceId);
    return result;
  } finally {
    // Released on failure too, or the next run would find the lease still taken.
    releaseTriageLease(id, worker);
  }
}

/**
 * Rows come first, then the reminders that are due, both with the same transport and lease
 * renewal. Only the counts of the rows are returned.
 */
async function place(workspaceId: string, options: Parameters<typeof placeInboxRows>[1]) {
  const placement = await placeInboxRows(workspaceId, options);
  await placeDueReminders(workspaceId, options);
  return placement;
}

export async function runInboxTriageJob(
  workspaceId: string,
  { trigger, transport, call, draftCall }: InboxDeps & { trigger: InboxTrigger },
): Promise<TriageJobOutcome | null> {
  const mailbox = activeMailbox(workspaceId);
  // The mailbox must belong to the connection that is verified now. Null means that no sort was
  // tried, unlike an outcome whose `ran` is false.
  if (!mailbox || verifiedConnectionId(workspaceId) !== mailbox.connectionId) return null;
  applyInboxTabs(workspaceId);
  // Cards are adopted ahead of the sort, and a failure there does not hold the sort back. A paused
  // mailbox skips the adoption but still goes on to `runInboxTriage`.
  if (!mailbox.pausedReason) await adopt(workspaceId, transport);

  const triage = await runInboxTriage(workspaceId, {
    transport,
    call,
    mode: trigger === 'manual' ? 'manual' : undefined,
  });
  // The answer for each way out that places nothing, and the base that the placed result is laid
  // over.
  const unplaced = { ...triage, placement: null, drafts: null };
  // A sign-in error met while sorting is put on record for the mailbox, and the next line then
  // ends the job before any card is touched.
  if (triage.signInError) recordFailure(mailbox.id, triage.signInError);
  if (!inboxCardsOn(workspaceId) || !triage.ran || triage.signInError) return unplaced;

  const placed = await underLease(mailbox, workerId('cards'), async (renewLease) => {
    const placement = await place(workspaceId, { transport, renewLease });
    // Drafts get only what the sort has left of the budget: with a cap of 0.50 and 0.20 spent,
    // they may use 0.30. They begin after the placement, in the same lease.
    const left = { mode: triage.mode, capUsd: triage.capUsd - triage.costUsd };
    return {
      placement,
      drafts: await runInboxDrafts(workspaceId, { ...left, call: draftCall, transport, renewLease }),
    };
  });
  // When the lease was held elsewhere `placed` is null, and spreading null adds nothing, so the
  // nulls of `unplaced` stand.
  return { ...unplaced, ...placed };
}

/**
 * The path for an opened room with nothing to sort: rows and reminders are placed, with no sort
 * and no drafts. Here the adoption runs inside the lease, and its failure is only logged, so the
 * placing follows all the same.
 */
async function placeWithoutModel(
  workspaceId: string,
  transport: InboxTransport,
): Promise<PlacementCounts | null> {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox || mailbox.pausedReason || !inboxCardsOn(workspaceId)) return null;
  return underLease(mailbox, workerId('open'), async (renewLease) => {
    await adopt(workspaceId, transport);
    return place(workspaceId, { transport, renewLease });
  });
}

/**
 * True while the first run is not marked done and either no sort has happened or rows still wait.
 * Once it is marked done, waiting rows no longer count here; callers ask for them separately.
 */
const firstRunUnsorted = (mailbox: InboxMailbox): boolean =>
  !mailbox.firstRunDoneAt && (!mailbox.lastTriageAt || rowsWaitingToSort(mailbox.id) > 0);

/**
 * Keeps counts of different steps apart in one flat record: `triage` with `{ sorted: 3 }` gives `{
 * triage_sorted: 3 }`. Null or undefined gives an empty record.
 */
const prefixed = (prefix: string, counts: Record<string, number> | null | undefined) =>
  Object.fromEntries(Object.entries(counts ?? {}).map(([key, count]) => [`${prefix}_${key}`, count]));

const countsOfJob = (job: TriageJobOutcome | null) => ({
  ...prefixed('triage', job?.ran ? job.counts : null),
  ...prefixed('placed', job?.placement),
  ...(job?.drafts && { drafts_written: job.drafts.drafted, drafts_failed: job.drafts.failed }),
});

/**
 * The two fills run one after the other, and each is caught by itself, so a failed topic fill does
 * not cost the next steps. A fill that threw or did not run leaves its keys out, where zeros would
 * read as a run that found nothing.
 */
async function fillIn(workspaceId: string, { transport, topicsCall, nextCall }: InboxDeps) {
  const topics = await orLogged(
    runInboxTopicFill(workspaceId, { call: topicsCall }),
    'Inbox topic fill threw',
  );
  const next = await orLogged(
    runInboxNextStepFill(workspaceId, { call: nextCall, transport }),
    'Inbox next-step fill threw',
  );
  return {
    ...(topics?.ran && { topics_filled: topics.filled, topics_missed: topics.missed }),
    ...(next?.ran && { next_steps_given: next.stepped, next_steps_none: next.none }),
  };
}

interface CycleInput extends InboxDeps {
  workspaceId: string;
  trigger: InboxTrigger;
  /** The sync lists the next older unread mail in place of the new. */
  reviewMore?: boolean;
}

/**
 * Holds the last check in line for each workspace, not the one now running. It lives in this
 * process only; the lease is what keeps separate holders apart.
 */
const underWay = new Map<string, Promise<ProgramCycleSummary>>();

/**
 * One check after the other: to open the room begins one, and the owner who then presses "Check now" is not to read
 * that another has the mailbox.
 */
export async function runInboxCycle(input: CycleInput): Promise<ProgramCycleSummary> {
  const { workspaceId } = input;
  const run = () => runCycle(input);
  // `run` is given for both outcomes, so a failed check does not block the one behind it. With A
  // running, B waits on A, and C then finds B in the map and waits on B. No `await` may come
  // between this read and the `set`, or two callers could join behind the same check.
  const cycle = underWay.get(workspaceId)?.then(run, run) ?? run();
  underWay.set(workspaceId, cycle);
  try {
    return await cycle;
  } finally {
    // Only the last in line clears the entry. If A removed it while B waited, a third caller would
    // start at once beside B.
    if (underWay.get(workspaceId) === cycle) underWay.delete(workspaceId);
  }
}

async function runCycle(input: CycleInput): Promise<ProgramCycleSummary> {
  const { workspaceId, trigger, transport = gmailInboxTransport } = input;
  // Taken before the sync, so that the report at the end reaches back to the start of this check.
  const since = timestamp();
  const before = activeMailbox(workspaceId);
  if (before) settleUnsubscribedLines(before.id);
  // Judged when the check's turn comes, not when it was asked for. If the debounce is 60,000 ms, a
  // sync at 10:00:00 counts as fresh until 10:01:00. A mailbox that has not synced yet is not
  // fresh.
  const isFresh =
    before?.lastSyncAt && later(before.lastSyncAt, INBOX_SYNC_ON_OPEN_DEBOUNCE_MS) > timestamp();
  // Only opening the room is held back like this. A first run with mail still unsorted goes ahead
  // however fresh the sync is.
  if (trigger === 'open' && isFresh && !firstRunUnsorted(before)) {
    return { ran: false, note: 'Synced less than a minute ago.', counts: {} };
  }

  const sync = await runInboxSync(workspaceId, {
    trigger,
    transport,
    mode: input.reviewMore ? 'review_next' : undefined,
  });
  // Read anew, since `before` dates from ahead of the sync and can be missing or out of date.
  const mailbox = activeMailbox(workspaceId);
  // A note ends the check even if the sync ran, and its counts are still handed back.
  if (!sync.ran || sync.note || !mailbox) {
    const connectionId = verifiedConnectionId(workspaceId);
    const heldBy = connectionId ? accountCause(connectionId) : undefined;
    return { ran: sync.ran, note: sync.note, heldBy, counts: sync.counts };
  }
  const hasCards = inboxCardsOn(workspaceId);
  if (hasCards) await refreshInboxUnreadCount(workspaceId, transport);

  // Any trigger but `open` sorts. An open sorts only with cards on and something to do: 0 rows
  // waiting after a finished first run means no sort, while a mailbox that was never sorted gets
  // one even with 0 rows.
  const isSorting =
    trigger !== 'open' || (hasCards && (firstRunUnsorted(mailbox) || rowsWaitingToSort(mailbox.id) > 0));
  const job = isSorting ? await runInboxTriageJob(workspaceId, input) : null;
  if (job) noteInboxFirstRunDone(workspaceId);
  if (job?.ran && hasCards) {
    // The async wrapper turns a synchronous throw into a rejection, which `orLogged` can catch. A
    // failed report thus leaves the result of the check intact.
    const report = async () => reportInboxCheck(workspaceId, { since, isReview: input.reviewMore === true });
    await orLogged(report(), 'The room could not say what a check has found');
  }
  // The sorting job does its own placing, so only one of the two paths runs. That is why both can
  // use the `placed` prefix below without one overwriting the other.
  const placement = isSorting ? null : await placeWithoutModel(workspaceId, transport);
  const fills = hasCards ? await fillIn(workspaceId, input) : {};
  const counts = { ...sync.counts, ...countsOfJob(job), ...prefixed('placed', placement), ...fills };
  return { ran: true, note: job?.note ?? null, heldBy: job?.heldBy, hasMore: job?.hasMore, counts };
}

/** "Review the next 200". */
export async function runInboxReviewNext(
  workspaceId: string,
  deps: InboxDeps = {},
): Promise<{ note: string | null }> {
  // Goes through the same line as other checks, so it waits for one under way. The `manual`
  // trigger also keeps it clear of the debounce.
  const { note } = await runInboxCycle({ ...deps, workspaceId, trigger: 'manual', reviewMore: true });
  return { note };
}
