/** What the room's first look at the inbox does and did, and how much older mail it left. */
import { timestamp } from '#main/db/index.ts';
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import {
  INBOX_DRAFT_PARALLEL,
  INBOX_FIRST_RUN_LIMIT,
  INBOX_GMAIL_TAB_NAMES,
  INBOX_MANUAL_DRAFTS,
  INBOX_TRIAGE_BATCH_SIZE,
  INBOX_TRIAGE_PARALLEL,
  readsEveryTab,
  type InboxFirstRunState,
} from '#shared/inbox/index.ts';
import { coverageStart } from '../ledger/mailboxes.ts';
import type { InboxMailbox } from '../ledger/rows.ts';
import { rowsJoined, rowsWaitingToSort } from './firstRunMarks.ts';
import { count, counted, list, needYouPhrase } from './words.ts';

/**
 * These three are rough rates for the promised minutes only. They steer no actual work.
 */
const INBOX_TRIAGE_ROUND_SECONDS = 30;
const INBOX_DRAFT_ROUND_SECONDS = 12;
const INBOX_REPLIES_PER_100 = 8;
/** Beyond one page of a listing, Gmail only estimates. */
const COUNTED_EXACTLY = 500;

const WAITING: InboxFirstRunState = {
  phase: 'waiting',
  message: `Tavrin hasn’t read this inbox yet. The first check reviews your ${INBOX_FIRST_RUN_LIMIT} most recent unread emails.`,
  canReviewMore: false,
  olderLeft: 0,
  olderEstimated: false,
  reviewed: 0,
  joined: 0,
  since: null,
  startedAt: null,
  startMessage: null,
  finishedAt: null,
};

interface Scope {
  /** The names of the tabs that are read. None for the whole inbox. */
  tabs: readonly string[];
  /**
   * True from COUNTED_EXACTLY on. It puts "about" before the number in the messages.
   */
  estimated: boolean;
  account: string;
}

/**
 * The result starts with a space, so callers append it directly to a word or a number.
 */
const whereOf = ({ tabs, account }: Scope): string =>
  tabs.length > 0 ? ` in ${list(tabs)} at ${account}` : ` at ${account}`;

/**
 * Estimates by rounds, since batches and drafts run in parallel. For 100 emails, if the limit
 * allows that many, 100 * 8 / 100 expects 8 drafts, before the cap of INBOX_MANUAL_DRAFTS. Three
 * sorting rounds and two draft rounds make 3 * 30 + 2 * 12 = 114 seconds, which rounds up to 2
 * minutes. The result is at least 1.
 */
function inboxFirstRunMinutes(unread: number): number {
  const emails = Math.min(Math.max(unread, 0), INBOX_FIRST_RUN_LIMIT);
  const rounds = Math.ceil(Math.ceil(emails / INBOX_TRIAGE_BATCH_SIZE) / INBOX_TRIAGE_PARALLEL);
  const drafts = Math.min(INBOX_MANUAL_DRAFTS, Math.ceil((emails * INBOX_REPLIES_PER_100) / 100));
  const seconds =
    rounds * INBOX_TRIAGE_ROUND_SECONDS +
    Math.ceil(drafts / INBOX_DRAFT_PARALLEL) * INBOX_DRAFT_ROUND_SECONDS;
  return Math.max(1, Math.ceil(seconds / 60));
}

function inboxFirstRunStartMessage(unread: number, scope: Scope): string {
  if (unread <= 0) return 'Your inbox has no unread email to review.';
  const all = `you have ${scope.estimated ? 'about ' : ''}${count(unread)} unread${whereOf(scope)}`;
  // Over the limit, the sentence names the limit and puts the full count in brackets. Otherwise
  // the count itself is what gets reviewed, and no brackets are needed.
  const what =
    unread > INBOX_FIRST_RUN_LIMIT
      ? `${INBOX_FIRST_RUN_LIMIT} most recent unread emails (${all})`
      : `${counted(unread, 'unread email')}${whereOf(scope)}`;
  return `Reviewing your ${what}. About ${counted(inboxFirstRunMinutes(unread), 'minute')}.`;
}

function inboxFirstRunDoneMessage(
  done: Scope & {
    reviewed: number;
    /** Of those, what has not been sorted. */
    unsorted: number;
    needYou: number;
    olderLeft: number;
    couldNotRead: number;
  },
): string {
  const { reviewed, unsorted, needYou, olderLeft, couldNotRead, estimated } = done;
  // With 20 reviewed and 5 unsorted this reads "15 of 20 unread emails". With everything sorted it
  // reads "all 20", unless older mail is left: then "all" would claim too much and the plain
  // number stands.
  const extent =
    unsorted > 0 ? `${count(Math.max(0, reviewed - unsorted))} of ` : olderLeft > 0 ? '' : 'all ';
  const older = `${estimated ? 'About ' : ''}${counted(olderLeft, 'older unread email')}${whereOf(done)}`;
  // Conditions that do not hold leave `false` in the list, which the filter drops before the
  // sentences are joined.
  const sentences = [
    reviewed === 0
      ? 'No unread email to review.'
      : `Reviewed ${extent}${counted(reviewed, 'unread email')}: ${needYouPhrase(needYou)}.`,
    olderLeft > 0 && `${older} ${olderLeft === 1 ? 'was' : 'were'} not reviewed yet.`,
    couldNotRead > 0 && `${count(couldNotRead)} couldn’t be read.`,
  ];
  return sentences.filter(Boolean).join(' ');
}

/**
 * Starts with a space because it is appended to the done message, and is empty when nothing waits.
 */
function stillWaiting(rows: number): string {
  if (rows === 0) return '';
  return rows === 1
    ? ' 1 is still waiting to be sorted; Check now sorts it.'
    : ` ${count(rows)} are still waiting to be sorted; Check now sorts them.`;
}

/** Whether a sync or a sorting pass holds the mailbox. */
export function mailboxIsBusy(mailbox: InboxMailbox): boolean {
  // A lease counts only with both an owner and an end that has not passed, so one left behind by a
  // stopped pass frees itself. The times are compared as strings, which needs both in the same
  // sortable format.
  const isHeld = (owner: string | null, until: string | null) =>
    Boolean(owner && until && until >= timestamp());
  return (
    isHeld(mailbox.syncLeaseOwner, mailbox.syncLeaseUntil) ||
    isHeld(mailbox.triageLeaseOwner, mailbox.triageLeaseUntil)
  );
}

export function inboxFirstRun(
  mailbox: InboxMailbox | undefined,
  facts: { needYou: number; couldNotRead: number; liveHeld: number; tabs: readonly GmailTab[] },
): InboxFirstRunState {
  // Compares with null on purpose: 0 is a real count from an inbox without unread mail, and must
  // not read as "waiting".
  if (!mailbox || mailbox.unreadAtFirstRun === null) return WAITING;
  const { account, unreadAtFirstRun, firstRunDoneAt, lastTriageAt, reviewedCount: reviewed } = mailbox;
  const tabs = readsEveryTab(facts.tabs) ? [] : facts.tabs.map((tab) => INBOX_GMAIL_TAB_NAMES[tab]);
  const scopeOf = (unread: number): Scope => ({ tabs, account, estimated: unread >= COUNTED_EXACTLY });

  // The latest count from Gmail wins; the count of the first run stands in until there is one.
  const unread = mailbox.unreadInGmail ?? unreadAtFirstRun;
  const scope = scopeOf(unread);
  // The ledger can hold more than Gmail last counted, so the difference is kept from going below
  // 0. With 120 unread and 50 held, 70 are older.
  const olderLeft = Math.max(0, unread - facts.liveHeld);
  // Built from the first count, not the latest, so this text keeps its numbers while the mailbox
  // changes. Its "about" is judged by that first count too.
  const startMessage = inboxFirstRunStartMessage(unreadAtFirstRun, scopeOf(unreadAtFirstRun));
  const since = coverageStart(mailbox);
  const state = {
    olderLeft,
    olderEstimated: scope.estimated,
    reviewed,
    joined: rowsJoined(mailbox.id),
    since,
    startedAt: mailbox.createdAt,
    startMessage,
  };

  const waiting = rowsWaitingToSort(mailbox.id);
  const isBusy = mailboxIsBusy(mailbox);
  // Two things must hold: there is something left to do, and either a pass holds the mailbox or
  // none has ever sorted it. Mail that waits while nothing runs therefore falls through to
  // "finished", where the message points to Check now.
  if ((!firstRunDoneAt || waiting > 0) && (isBusy || !lastTriageAt)) {
    const message = firstRunDoneAt ? inboxFirstRunStartMessage(unread, scope) : startMessage;
    return { ...state, phase: 'running', message, canReviewMore: false, finishedAt: null };
  }
  // Once it was over, what waits has come since.
  const unsorted = firstRunDoneAt ? 0 : waiting;
  // The order of the spreads matters. `facts.tabs` holds Gmail's tab keys, and `scope.tabs` must
  // overwrite it with the names shown to the owner, or with none for the whole inbox.
  const done = { ...facts, ...scope, reviewed, unsorted, olderLeft };
  return {
    ...state,
    phase: 'finished',
    message: inboxFirstRunDoneMessage(done) + stillWaiting(waiting),
    canReviewMore: olderLeft > 0 && !isBusy,
    finishedAt: firstRunDoneAt ?? lastTriageAt,
  };
}
