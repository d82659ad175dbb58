/** What the pilot says when it has no results to send. */
import { eq, like, or } from 'drizzle-orm';
import { getDb, rfpEmailMessages as messages, rfpEmailOutbox as outbox } from '#main/db/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { dailySearchAt, dateLabel, daysBetween } from './clock.ts';
import { literal } from './digests/blocks.ts';
import { sourcesText } from './digests/emails.ts';
import { draftsAhead } from './drafts.ts';
import { localTime, type Pilot } from './pilotRows.ts';
import { plainFailureReason } from './plainWords.ts';
import { enqueueEmail } from './sending/enqueueEmail.ts';
import { listMail } from './sending/mailRows.ts';

/**
 * The seventh day itself is enough: after a sign on the 1st, the note goes out on the 8th.
 */
const QUIET_DAYS_BEFORE_NOTE = 7;
const REASON_CHARS = 300;

/**
 * The cut comes before literal, so the limit applies to the raw message. toWellFormed repairs a
 * character that the cut split in two.
 */
const reason = (err: unknown) =>
  `The reason: ${literal(messageOf(err).slice(0, REASON_CHARS).toWellFormed())}`;

export const scanFailedNotice = (err: unknown, retryTime: string | null) => ({
  subject: "Today's RFP search couldn't start",
  text: `I couldn't start today's search, and will try again ${retryTime ? `at ${retryTime}` : 'tomorrow'}.\n\n${reason(err)}`,
});

export const digestFailedNotice = (err: unknown) => ({
  subject: "I couldn't send an RFP digest",
  text: `I couldn't put the results of a search into an email. Whatever it found is in Tavrin's RFP room.\n\n${reason(err)}`,
});

/** A colleague may read it, so it holds no error as it stands. */
export const searchResultsFailedNotice = (err: unknown): string =>
  `I couldn't get you the results of that search. ${plainFailureReason(messageOf(err))} Ask me again and I'll try once more.`;

const signedOutNotice = () => ({
  subject: 'Tavrin is signed out',
  text: "I can't search, answer or draft while Tavrin is signed out on your computer. Open Tavrin and sign in, and I'll pick up what is waiting.",
});

/**
 * A date without a time parses as midnight UTC, so the label is made in UTC as well. In a zone
 * behind UTC, 4 March would be printed as 3 March.
 */
const stillWatchingNotice = (sources: readonly string[], sinceDay: string) => ({
  subject: 'Still watching for RFPs',
  text: `Nothing new has cleared your fit bar since ${dateLabel('UTC', Date.parse(sinceDay))}. I check ${literal(sourcesText(sources))} every day, and will write as soon as something fits.`,
});

/** Once a day, and only when something waits for the sign-in. */
export function noteSignedOut(pilot: Pilot): void {
  const { day, due } = dailySearchAt(pilot);
  // Distinct states are enough to tell whether something waits, and give one row per state instead
  // of one per mail.
  const hasMail = getDb()
    .selectDistinct({ state: messages.state })
    .from(messages)
    .where(eq(messages.pilotId, pilot.id))
    .all()
    .some(({ state }) => state === 'pending' || state === 'coordinating');
  // Any one of the three is reason enough: a search that is due, a mail not yet handled, or a
  // draft ahead. Calls on the same day carry the same key, which is what holds the notice to one a
  // day.
  if (due || hasMail || draftsAhead(pilot.id) > 0)
    enqueueEmail(pilot, { key: `signed-out:${day}`, kind: 'notice', ...signedOutNotice() });
}

/** So that a long silence is not taken for a pilot that has stopped. */
export function noteQuietDays(pilot: Pilot, sources: readonly string[]): void {
  // An earlier note counts as a sign too, so after one note the next waits seven more days. The
  // pattern starts with the pilot's id because stored keys do, although enqueueEmail is given the
  // key without it.
  const isSign = or(eq(outbox.kind, 'digest'), like(outbox.logicalKey, `${pilot.id}:still-watching:%`));
  // Taking the last entry as the newest relies on listMail returning the oldest first.
  const last = listMail(pilot.id, isSign).at(-1);
  // Without an earlier sign there is no day to count from, so a new pilot sends no such note.
  if (!last) return;
  // Both days are read in the pilot's time zone, so the count follows the calendar there and not
  // elapsed hours.
  const since = localTime(pilot.config.timezone, Date.parse(last.createdAt)).day;
  const { day } = localTime(pilot.config.timezone);
  if (daysBetween(since, day) >= QUIET_DAYS_BEFORE_NOTE)
    enqueueEmail(pilot, {
      key: `still-watching:${day}`,
      kind: 'notice',
      ...stillWatchingNotice(sources, since),
    });
}
