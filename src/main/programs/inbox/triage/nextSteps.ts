/**
 * The one click that a mail may offer. A model proposes it after reading a stranger's text, so nothing of the
 * proposal is stored as it came: the step is built anew from checked fields, and can lead only where the mail does.
 */
import { clipLine } from '#main/rooms/reviews/index.ts';
import {
  INBOX_ACTION_HORIZON_DAYS,
  INBOX_CALENDAR_HORIZON_DAYS,
  INBOX_NEXT_STEP_KINDS,
  INBOX_NEXT_STEP_TITLE_CHARS,
  INBOX_PROMPT_LINKS,
  INBOX_TODO_TITLE_CHARS,
  type InboxNextStep,
} from '#shared/inbox/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { daysOut, isRealDay } from './days.ts';
import type { HandoffRoom } from './handoffRooms.ts';

/** Stored with each step. Raise it when the rules below change. */
export const INBOX_NEXT_STEP_RULES = 1;

/**
 * The carrier type is derived from this list, so a carrier added here does not compile until it
 * has a name, a number pattern and a tracking address below.
 */
export const INBOX_PACKAGE_CARRIERS = ['ups', 'usps', 'fedex', 'dhl'] as const;
type Carrier = (typeof INBOX_PACKAGE_CARRIERS)[number];

const CARRIER_NAMES: Record<Carrier, string> = { ups: 'UPS', usps: 'USPS', fedex: 'FedEx', dhl: 'DHL' };

/**
 * These are tested on numbers that `compact` has stripped of blanks and hyphens and put in
 * capitals. Patterns overlap: 20 or 22 digits fit both USPS and FedEx, so the carrier has to come
 * from the proposal and cannot be told from the number.
 */
const TRACKING_PATTERNS: Record<Carrier, RegExp> = {
  ups: /^1Z[A-Z\d]{16}$/,
  usps: /^(?:\d{20}|\d{22}|\d{26}|[A-Z]{2}\d{9}US)$/,
  fedex: /^(?:\d{12}|\d{15}|\d{20}|\d{22})$/,
  dhl: /^(?:\d{10,11}|JJ?D\d{16,20}|GM\d{16,18})$/,
};

/** The number follows. */
const TRACKING_URLS: Record<Carrier, string> = {
  ups: 'https://www.ups.com/track?tracknum=',
  usps: 'https://tools.usps.com/go/TrackConfirmAction?tLabels=',
  fedex: 'https://www.fedex.com/fedextrack/?trknbr=',
  dhl: 'https://www.dhl.com/global-en/home/tracking.html?tracking-id=',
};

/**
 * Limits the text after the prefix, not the whole label.
 */
const LABEL_TEXT_CHARS = 60;

export interface MailLink {
  url: string;
  text: string;
}

/**
 * The order of `links` matters: the model names a link by its place in this list, counted from 1.
 * `text` is where a proposed tracking number must be found.
 */
export interface NextStepContext {
  links: readonly MailLink[];
  text: string;
  rooms: readonly HandoffRoom[];
}

type Context = NextStepContext & { now: Date };
type Proposal = Record<string, unknown>;
/** The step, or why there is none. */
type Judge = (proposal: Proposal, context: Context) => InboxNextStep | string;

/**
 * Anything but a string becomes empty, so callers need one test for both a missing and a malformed
 * field.
 */
const words = (given: unknown, max = Infinity): string =>
  typeof given === 'string' ? clipLine(given, max) : '';

const inboxStepLabel = (prefix: string, text: string): string => prefix + clipLine(text, LABEL_TEXT_CHARS);

/**
 * Makes two spellings of a tracking number comparable: "1234 5678-9012" becomes "123456789012".
 */
const compact = (text: string): string => text.replace(/[\s-]/g, '').toUpperCase();

/**
 * Falls back on the label when there is no title. "Add call Ana to calendar" loses "Add " and " to
 * calendar" and becomes "Call Ana". Null means that neither field says what the entry is about.
 */
export function titleOf({ title, label }: Proposal, max: number): string | null {
  if (words(title)) return words(title, max);
  const rest = words(label)
    .replace(/^add /i, '')
    .replace(/ (?:to-?do|to (?:your )?calendar)$/i, '');
  // Refuses a label that names just the kind of entry: "Add to-do" leaves "to-do", which matches.
  // Each part is optional, so an empty label matches as well.
  if (/^(?:a|an|the)? ?(?:to-?do|event|reminder|(?:to (?:your )?)?calendar)?$/i.test(rest)) return null;
  return words(rest.charAt(0).toUpperCase() + rest.slice(1), max);
}

/** Only those that the model was shown have a number. */
const linkNumbered = (number: unknown, { links }: Context): MailLink | undefined =>
  typeof number === 'number' && number <= INBOX_PROMPT_LINKS ? links[number - 1] : undefined;

/** Yesterday counts, since the sender's day need not be the owner's. */
const isInRange = (day: string, now: Date, horizon: number): boolean =>
  daysOut(day, now) >= -1 && daysOut(day, now) <= horizon;

/**
 * Takes a local time to the minute, such as 2026-03-02T09:30. Seconds or a zone fail, because the
 * whole rest after the day must match. This fixed form lets the calendar judge compare times as
 * text, and `googleCalendarEventUrl` relies on the missing zone.
 */
const isRealTime = (time: unknown): time is string =>
  typeof time === 'string' &&
  isRealDay(time.slice(0, 10)) &&
  /^T(?:[01]\d|2[0-3]):[0-5]\d$/.test(time.slice(10));

/**
 * A judge returns either a new step made of checked fields or a string with the reason for
 * refusal, and `inboxNextStep` tells the two apart by type.
 */
const JUDGES: Record<InboxNextStep['kind'], Judge> = {
  calendar(proposal, { now }) {
    const title = titleOf(proposal, INBOX_NEXT_STEP_TITLE_CHARS);
    if (!title) return 'calendar title';
    const { start, end = null } = proposal;
    // Anything but a literal `true` means a timed event, whose start and end must then carry a
    // time.
    const allDay = proposal.allDay === true;
    const isReal = allDay ? isRealDay : isRealTime;
    if (!isReal(start)) return 'calendar start is not a real day or time';
    // Start and end have the same form, so comparing them as text compares them in time. An
    // all-day event may end on the day it starts, but a timed one must end later than it starts.
    if (end !== null && (!isReal(end) || end < start || (!allDay && end === start))) return 'calendar end';
    if (!isInRange(start, now, INBOX_CALENDAR_HORIZON_DAYS)) return 'calendar start out of range';
    return { kind: 'calendar', label: inboxStepLabel('Add to calendar: ', title), title, start, end, allDay };
  },

  todo(proposal, { now }) {
    const title = titleOf(proposal, INBOX_TODO_TITLE_CHARS);
    const { due } = proposal;
    if (!title) return 'to-do title';
    if (!isRealDay(due)) return 'to-do due is not a real day';
    if (!isInRange(due, now, INBOX_ACTION_HORIZON_DAYS)) return 'to-do due out of range';
    return { kind: 'todo', label: inboxStepLabel('Add to-do: ', title), title, due };
  },

  open_link({ link, what }, context) {
    // Numbers that hit no link, such as 0, a fraction or one past the end, give undefined and are
    // refused below.
    const url = linkNumbered(link, context)?.url;
    // An address that does not parse, or has no host, like `mailto:`, leaves `site` empty and is
    // refused. Otherwise the site serves as the label when the model gave no words for it.
    const site = url && URL.parse(url)?.hostname.replace(/^www\./, '');
    if (!url || !site) return 'link is not one of the email’s own';
    return { kind: 'open_link', label: inboxStepLabel('Open ', words(what) || site), url };
  },

  track_package(proposal, context) {
    const carrier = INBOX_PACKAGE_CARRIERS.find((known) => known === proposal.carrier);
    if (!carrier) return 'unknown carrier';
    const number = compact(words(proposal.number));
    if (!TRACKING_PATTERNS[carrier].test(number)) return `not a ${carrier} tracking number`;
    // The mail's text is compacted too, so a number printed there in groups of four is still
    // found.
    if (!compact(context.text).includes(number)) return 'tracking number is not in the email';
    const { link = null } = proposal;
    // Without a link the carrier's own page is used. A link that was given but does not exist does
    // not fall back on that page: the step is dropped.
    const url = link === null ? TRACKING_URLS[carrier] + number : linkNumbered(link, context)?.url;
    if (!url) return 'tracking link is not one of the email’s own';
    return { kind: 'track_package', label: `Track ${CARRIER_NAMES[carrier]} package`, carrier, number, url };
  },

  send_to_room(proposal, { rooms }) {
    // The id must be that of a room on offer, and the label uses that room's own name, not words
    // from the model.
    const room = rooms.find(({ id }) => id === proposal.room);
    if (!room) return 'not a room that takes email';
    return { kind: 'send_to_room', label: inboxStepLabel('Send to ', room.name), programId: room.id };
  },
};

function judge(raw: unknown, context: Context): InboxNextStep | string {
  // Tested before `isRecord`, so that a list gets a reason of its own.
  if (Array.isArray(raw)) return 'more than one step';
  if (!isRecord(raw)) return 'not a step';
  const kind = INBOX_NEXT_STEP_KINDS.find((known) => known === raw.kind);
  if (kind) return JUDGES[kind](raw, context);
  // `JSON.stringify` gives undefined for undefined, hence the fallback. The text comes from the
  // model, so it is cut to 30 characters in the reason.
  const given = typeof raw.kind === 'string' ? raw.kind : (JSON.stringify(raw.kind) ?? 'undefined');
  return `unknown kind "${given.slice(0, 30)}"`;
}

/**
 * Both fields are null when nothing was proposed. Otherwise exactly one of them is set.
 */
interface JudgedStep {
  step: InboxNextStep | null;
  dropped: string | null;
}

export function inboxNextStep(raw: unknown, context: Context): JudgedStep {
  if (raw === undefined || raw === null) return { step: null, dropped: null };
  const judged = judge(raw, context);
  return typeof judged === 'string' ? { step: null, dropped: judged } : { step: judged, dropped: null };
}

interface Verdict {
  category: string;
  signals: { suspicious: boolean };
}

export const isSuspicious = ({ category, signals }: Verdict): boolean =>
  signals.suspicious || category === 'untrusted_instruction';

/** Without a context, no step was asked for. */
export function inboxNextStepFor(
  raw: unknown,
  verdict: Verdict,
  context: NextStepContext | undefined,
  now: Date,
): JudgedStep & { asked: boolean } {
  if (!context) return { asked: false, step: null, dropped: null };
  const judged = inboxNextStep(raw, { ...context, now });
  // The proposal is judged first, so a malformed one keeps its own reason. "suspicious email" is
  // given for a step that would otherwise have passed.
  const isRefused = judged.step && isSuspicious(verdict);
  return { asked: true, ...(isRefused ? { step: null, dropped: 'suspicious email' } : judged) };
}

/** Whether a stored step still holds. `rooms` are the ids of the programs that take mail now. */
export function inboxNextStepCurrent(
  step: InboxNextStep,
  { now, rooms }: { now: Date; rooms: readonly string[] },
): boolean {
  // An event counts until the day after its end, or after its start if it has no end: one that
  // ends on 5 March still holds on 6 March. The horizon is not tested again.
  if (step.kind === 'calendar') return daysOut(step.end ?? step.start, now) >= -1;
  if (step.kind === 'todo') return daysOut(step.due, now) >= -1;
  // Links and tracking steps do not lapse. A room step holds as long as its room is among those
  // given.
  return step.kind !== 'send_to_room' || rooms.includes(step.programId);
}
