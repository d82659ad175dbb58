/** The pilot's hours in its own zone, and the schedule that its screen and its coordinator both tell. */
import { signInRequired } from '#main/models/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { DAY_MS } from '../discovery/assessment/relevance.ts';
import { dateFormat, localTime, type Pilot } from './pilotRows.ts';
import { lastSentDigest } from './sending/mailRows.ts';

const HOUR_MS = 3_600_000;
const AVAILABILITY_NOTE =
  'Searches and replies happen while Tavrin is open on your computer; what arrives while it is closed is taken up when it opens.';

/**
 * Intl may put no-break spaces into its text, for instance before AM. They become plain spaces, so
 * that labels look and compare like typed text.
 */
const format = (at: number, options: Intl.DateTimeFormatOptions): string =>
  dateFormat(options)
    .format(at)
    .replace(/[\u00a0\u202f]/g, ' ');

/** "Mon, Oct 12" */
export const dateLabel = (timeZone: string, at: number): string =>
  format(at, { timeZone, weekday: 'short', month: 'short', day: 'numeric' });

/** "8:00 AM" */
export const timeLabel = (timeZone: string, at: number): string =>
  format(at, { timeZone, timeStyle: 'short' });

/** "8:00 AM CDT" */
export const clockTime = (timeZone: string, at: number): string =>
  format(at, { timeZone, hour: 'numeric', minute: '2-digit', timeZoneName: 'short' });

/** Days are written YYYY-MM-DD. */
export const nextDay = (day: string): string => new Date(Date.parse(day) + DAY_MS).toISOString().slice(0, 10);
/**
 * Both days are read as midnight UTC, so clock changes cannot make the result a fraction. From
 * 2031-03-01 to 2031-03-05 is 4, and the other way round -4.
 */
export const daysBetween = (from: string, to: string): number => (Date.parse(to) - Date.parse(from)) / DAY_MS;

/** How far the zone's wall clock is ahead of UTC. */
function offsetMs(timeZone: string, at: number): number {
  // The h23 cycle writes midnight as 00; with 24 the text below could not be parsed as the start
  // of that day.
  const time = format(at, { timeZone, timeStyle: 'medium', hourCycle: 'h23' });
  // The local time is read as if it were UTC and the true instant taken away. Where 13:00 UTC
  // shows as 08:00, that gives -5 hours. The instant is cut to whole seconds because the formatted
  // time has no milliseconds.
  return Date.parse(`${localTime(timeZone, at).day}T${time}Z`) - Math.floor(at / 1000) * 1000;
}

/** When that hour begins: after the gap if a clock change skips it, the first time if one repeats it. */
export function zonedInstant(day: string, hour: number, timeZone: string): number {
  const wall = Date.parse(day) + hour * HOUR_MS;
  // The inner call guesses the offset at the wrong instant, and the outer one asks again at the
  // corrected one, which matters near a clock change. For 8:00 five hours behind UTC, 08:00Z
  // becomes 13:00Z.
  const at = wall - offsetMs(timeZone, wall - offsetMs(timeZone, wall));
  const hasBegun = (instant: number) => {
    const local = localTime(timeZone, instant);
    return local.day === day && local.hour >= hour;
  };
  // The earliest candidate that fits wins. The hour before finds the first run of a repeated hour,
  // and the hour after steps over a gap. On an ordinary day the first one is still in the previous
  // hour and fails.
  return [at - HOUR_MS, at, at + HOUR_MS].find(hasBegun) ?? at;
}

/** Where today's search stands. `due` holds whether or not another search is in its way. */
export function dailySearchAt({ config, lastDigestDay, scanRetryAt }: Pilot, at = Date.now()) {
  const { day, hour } = localTime(config.timezone, at);
  const admitted = lastDigestDay === day;
  // A retry time left over from an earlier day is ignored, as the new day has its own search.
  const retry = admitted && scanRetryAt ? Date.parse(scanRetryAt) : null;
  // With a daily hour of 8, the search is not due at 7 but is at 8 and also at 15, so a late start
  // of the app still gets it. Once today's is admitted, only a retry whose time has come makes one
  // due.
  return { day, admitted, retry, due: admitted ? retry !== null && retry <= at : hour >= config.dailyHour };
}

/**
 * The order of the tests is the order of what stands in the way: a pause outweighs the hour, the
 * hour outweighs a missing sign-in, and that outweighs a wait after a problem.
 */
function nextSearch(pilot: Pilot, signedIn: boolean, at: number): string {
  const { timezone, dailyHour } = pilot.config;
  const { day, admitted, retry, due } = dailySearchAt(pilot, at);
  const told = (instant: number) => `${dateLabel(timezone, instant)} at ${timeLabel(timezone, instant)}`;
  if (!pilot.enabled) return 'after you resume the email pilot';
  // Today's search is settled, or its retry is already running, so the next one to tell is
  // tomorrow's.
  if (admitted && (retry === null || pilot.scanState))
    return told(zonedInstant(nextDay(day), dailyHour, timezone));
  if (!due) return told(retry ?? zonedInstant(day, dailyHour, timezone));
  if (!signedIn) return 'as soon as you sign in to Tavrin';
  const backoff = Date.parse(pilot.retryAfter ?? '');
  if (backoff > at) return `${told(backoff)}, after a problem made Tavrin wait`;
  return pilot.scanState ? 'as soon as the search running now finishes' : 'within the next minute';
}

export function pilotSetup(pilot: Pilot, at = Date.now()) {
  const { recipient, sender, timezone, dailyHour, minimumFit } = pilot.config;
  // The same instant is handed on to nextSearch, so the two cannot fall on different sides of
  // midnight.
  const { day, retry } = dailySearchAt(pilot, at);
  const signedIn = !signInRequired();
  const digestAt = lastSentDigest(pilot.id);
  return {
    answers: recipient,
    sendsFrom: sender,
    runs: AVAILABILITY_NOTE,
    paused: !pilot.enabled,
    signedIn,
    dailySearch: {
      time: timeLabel(timezone, zonedInstant(day, dailyHour, timezone)),
      timezone,
      next: nextSearch(pilot, signedIn, at),
      runningNow: pilot.scanState !== null,
      retryAt: retry !== null && retry > at ? timeLabel(timezone, retry) : null,
    },
    lastDigest: digestAt ? dateLabel(timezone, Date.parse(digestAt)) : null,
    minimumFit,
    newEmailsStartConversations: getProgramFlag(pilot.workspaceId, 'programs.rfpEmailInboundThreads'),
  };
}
