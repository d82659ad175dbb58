/** When a person gets a digest, and what it lists. Each digest opens a conversation of that person. */
import { and, eq, isNull, sql } from 'drizzle-orm';
import { getDb, rfpEmailConversations as conversations, timestamp } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { opportunityFit } from '#shared/rfp/index.ts';
import { DAY_MS } from '../../discovery/assessment/relevance.ts';
import type { OpportunityRow } from '../../opportunities/opportunityRows.ts';
import { timeLabel } from '../clock.ts';
import {
  activeRecipients,
  isRunning,
  localTime,
  recipientView,
  requirePilot,
  type Pilot,
} from '../pilotRows.ts';
import { enqueueEmail } from '../sending/enqueueEmail.ts';
import { digestEmail } from './emails.ts';
import {
  deadlineTime,
  demandsOf,
  eligibleOpportunity,
  opportunitiesOf,
  opportunitySnapshot,
  threadRef,
} from './snapshots.ts';

/**
 * For daily and manual digests: an opportunity already sent is a cause to write again in its last
 * seven days.
 */
const DEADLINE_SOON_MS = 7 * DAY_MS;
/**
 * For weekly ones: the reminder becomes due three days before the deadline.
 */
const REMINDER_MS = 3 * DAY_MS;
const MAX_DIGEST_CHARS = 200_000;

/**
 * When `searched` is false, the digest says that no search ran and names `retryAt`, or tomorrow if
 * that is null.
 */
export interface SearchResult {
  searched: boolean;
  retryAt: string | null;
  checked?: readonly string[];
}

interface DigestOptions {
  /** Whatever the cadence. */
  manual?: boolean;
  /**
   * Changes the wording only. It does not make a digest due.
   */
  welcome?: boolean;
  /** A colleague's address. */
  recipient?: string | null;
}

const SEARCHED: SearchResult = { searched: true, retryAt: null };

/**
 * The main recipient is stored as NULL, which `=` never matches in SQL; hence the separate test.
 */
const ofPerson = (pilotId: string, recipient: string | null) =>
  and(
    eq(conversations.pilotId, pilotId),
    recipient === null ? isNull(conversations.recipient) : eq(conversations.recipient, recipient),
  );

/** What this person has been told, and when. Only the ids are read: a year of snapshots is many megabytes. */
function historyOf(pilotId: string, recipient: string | null) {
  const all = getDb()
    .select({
      origin: conversations.origin,
      createdAt: conversations.createdAt,
      ids: sql<string>`(SELECT json_group_array(value ->> 'id') FROM json_each(snapshots))`,
    })
    .from(conversations)
    .where(ofPerson(pilotId, recipient))
    .all()
    .map(({ origin, createdAt, ids }) => ({
      origin,
      at: Date.parse(createdAt),
      ids: JSON.parse(ids) as string[],
    }));
  // Anything in a conversation of this person counts as sent, whatever opened it. Only digests
  // count for the daily and reminder rules, oldest first, so that the last one is the latest.
  return {
    sent: new Set(all.flatMap(({ ids }) => ids)),
    digests: all.filter(({ origin }) => origin === 'digest').toSorted((a, b) => a.at - b.at),
  };
}

/**
 * An unscored row ranks as 0. At equal fit the earlier deadline comes first; `|| 0` turns a NaN,
 * as two infinite times would give, into a tie.
 */
const bestFirst = (a: OpportunityRow, b: OpportunityRow): number =>
  (opportunityFit(b) ?? 0) - (opportunityFit(a) ?? 0) || deadlineTime(a) - deadlineTime(b) || 0;

/** Null when none is due. `pilot` is the recipient's view of it. */
export function composePilotDigest(
  pilot: Pilot,
  coverage: string,
  { searched, retryAt, checked = [] }: SearchResult,
  now = Date.now(),
  { manual = false, welcome = false, recipient = null }: DigestOptions = {},
) {
  const { timezone, digestCadence, summaryDay } = pilot.config;
  const { sent, digests } = historyOf(pilot.id, recipient);
  const eligible = opportunitiesOf(pilot).filter((row) => eligibleOpportunity(pilot, row, now));
  const freshRows = eligible.filter(({ id }) => !sent.has(id)).toSorted(bestFirst);
  const openRows = eligible.filter(({ id }) => sent.has(id));

  // Days are those of the recipient's zone, or a digest late in the evening could count for the
  // next day.
  const today = localTime(timezone, now).day;
  const latest = digests.at(-1);
  const sentToday = latest !== undefined && localTime(timezone, latest.at).day === today;
  // Any cadence but "daily" is weekly, unless the digest is asked for by hand.
  const weekly = digestCadence !== 'daily' && !manual;
  // The day is a bare date and parses as midnight UTC, so its weekday must be read in UTC too.
  const summary = weekly && !sentToday && new Date(today).getUTCDay() === summaryDay;
  // Any digest sent since the window opened counts as the reminder if it listed the row. For a
  // deadline on the 15th, one of the 10th is too early to count, and one of the 12th settles it.
  const needsReminder = (row: OpportunityRow) => {
    const since = deadlineTime(row) - REMINDER_MS;
    return since <= now && !digests.some(({ at, ids }) => at >= since && ids.includes(row.id));
  };
  // New rows always suffice. Without them a weekly digest needs its summary day or a reminder; a
  // daily one also goes out for a coverage note, a search that didn't run or a deadline within a
  // week. Coverage alone never causes a weekly one.
  const hasOtherCause = weekly
    ? summary || openRows.some(needsReminder)
    : coverage !== '' || !searched || openRows.some((row) => deadlineTime(row) - now <= DEADLINE_SOON_MS);
  if (freshRows.length === 0 && !hasOtherCause) return null;

  // Fresh and open rows share this map, so that no reference is given twice within one mail.
  const taken = new Map<string, string>();
  const demands = demandsOf(eligible);
  const snapshotOf = (row: OpportunityRow) => opportunitySnapshot(pilot, row, threadRef(row, taken), demands);
  const fresh = freshRows.map(snapshotOf);
  const open = openRows.map(snapshotOf);
  const earlierDigests = digests.length > 0;
  const input = { fresh, open, earlierDigests, coverage, searched, retryAt, checked, summary, welcome };
  const email = digestEmail(pilot, input, now);
  // Thrown before anything is stored, so the opportunities remain unsent.
  if (email.markdown.length > MAX_DIGEST_CHARS)
    throw new Error('The digest is too large for one email. Review the source data of its opportunities.');
  const subject = sentToday ? `${email.subject} · ${timeLabel(timezone, now)}` : email.subject;
  // Holds every eligible row, also those the mail only counts: of 50 new ones it shows 38, but all
  // 50 are recorded and won't be new again.
  return { subject, email, snapshots: [...fresh, ...open] };
}

/** Answers its conversation; null when none is due. A key is sent once. */
function createRecipientDigest(
  pilot: Pilot,
  recipient: string | null,
  digestKey: string,
  coverage: string,
  search: SearchResult,
  options: DigestOptions = {},
): string | null {
  // The lookup ignores the recipient, so keys must differ between people. A repeated key answers
  // the earlier conversation and queues nothing.
  const known = getDb()
    .select({ id: conversations.id })
    .from(conversations)
    .where(and(eq(conversations.pilotId, pilot.id), eq(conversations.digestKey, digestKey)))
    .get();
  if (known) return known.id;
  const view = recipientView(pilot, recipient);
  const digest = composePilotDigest(view, coverage, search, Date.now(), { ...options, recipient });
  if (!digest) return null;

  const { subject, email, snapshots } = digest;
  const { companyMaterial, template } = pilot.config;
  const id = generateId();
  const told = { subject, snapshots, coverage, companyMaterial, template };
  // Conversation and mail are stored together or not at all. A conversation alone would mark its
  // opportunities as sent though no mail was queued.
  getDb().transaction((db) => {
    db.insert(conversations)
      .values({
        id,
        pilotId: pilot.id,
        digestKey,
        origin: 'digest',
        recipient,
        createdAt: timestamp(),
        ...told,
      })
      .run();
    enqueueEmail(pilot, {
      ...email,
      key: `digest:${digestKey}:0`,
      kind: 'digest',
      conversationId: id,
      subject,
    });
  });
  return id;
}

/** One person's failure costs the others nothing: it is thrown once all have had their turn. */
function forEachPerson<Person>(
  people: readonly Person[],
  create: (person: Person) => string | null,
): string[] {
  const failures: unknown[] = [];
  const created = people.flatMap((person) => {
    try {
      return create(person) ?? [];
    } catch (err) {
      failures.push(err);
      return [];
    }
  });
  // Only the first failure is thrown. The digests of the others are already stored by then and
  // stay.
  if (failures.length > 0) throw failures[0];
  return created;
}

/** Answers the first conversation; null when nobody got a digest. */
export function createPilotDigest(
  pilotId: string,
  digestKey: string,
  coverage = '',
  search = SEARCHED,
): string | null {
  const pilot = requirePilot(pilotId);
  if (!isRunning(pilot)) throw refusal('Enable the verified pilot first');
  // The main recipient gets the bare key and a colleague the key with their id added, so one call
  // can serve everybody and be repeated without a second mail.
  const [first] = forEachPerson(activeRecipients(pilot), ({ address, colleagueId }) =>
    colleagueId
      ? createRecipientDigest(pilot, address, `${digestKey}:${colleagueId}`, coverage, search)
      : createRecipientDigest(pilot, null, digestKey, coverage, search),
  );
  return first ?? null;
}

/** Answers how many were queued. */
export function sendWelcomeDigests(pilotId: string): number {
  const pilot = requirePilot(pilotId);
  if (!isRunning(pilot)) return 0;
  // Any earlier digest counts, not just a welcome: whoever had one is no newcomer.
  const hasDigest = (address: string) =>
    getDb()
      .select({ id: conversations.id })
      .from(conversations)
      .where(and(ofPerson(pilotId, address), eq(conversations.origin, 'digest')))
      .get() !== undefined;
  const newcomers = activeRecipients(pilot).filter(
    ({ address, colleagueId }) => colleagueId && !hasDigest(address),
  );
  // The key allows one welcome per colleague. `manual` lifts the weekly rules. Someone for whom
  // nothing is open gets none, isn't counted and is tried again at the next call.
  return forEachPerson(newcomers, ({ address, colleagueId }) =>
    createRecipientDigest(pilot, address, `welcome:${colleagueId}`, '', SEARCHED, {
      manual: true,
      welcome: true,
    }),
  ).length;
}
