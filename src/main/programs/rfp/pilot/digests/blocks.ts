/** The markdown of which the pilot's mail about opportunities is made. All that a snapshot holds is a stranger's text. */
import { signedInUser } from '#main/connections/index.ts';
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { OpportunitySnapshot as Snapshot } from '#shared/rfp/index.ts';
import { dateLabel, daysBetween, nextDay } from '../clock.ts';
import { localTime, type Pilot } from '../pilotRows.ts';
import { markdownText } from '../sending/enqueueEmail.ts';

/**
 * Counts UTF-16 units, as do the limits below. A longer line is cut to at most this many, the
 * ellipsis included.
 */
const PREVIEW_CHARS = 140;
const TITLE_CHARS = 110;
const EVENT_TITLE_CHARS = 180;
/**
 * Inclusive: a deadline exactly seven days off is already urgent.
 */
const URGENT_DAYS = 7;
const STILL_OPEN_ROWS = 10;
const NO_DEADLINE = 'No deadline listed';

export const SHOW_ALL = 'Reply "show all" for the full list.';

/**
 * Line breaks go first, so that no text can start a new markdown block. Whatever a stranger wrote
 * must pass through here before it enters a card, a table or a note.
 */
export const literal = (text: string): string => markdownText(oneLine(text));
export const listJoin = (items: readonly string[]): string => new Intl.ListFormat('en-US').format(items);
/**
 * Empty and false blocks vanish, so callers can write `condition && block` without leaving a gap.
 */
export const paragraphs = (...blocks: (string | false | null | undefined)[]): string =>
  blocks.filter(Boolean).join('\n\n');

/**
 * One place is kept for the ellipsis. The last word goes even if it fitted whole, since the cut
 * can't tell; a text without spaces is cut inside its word. A character halved by the cut is
 * replaced by toWellFormed.
 */
const cutAtWord = (text: string, max: number): string =>
  text.length <= max ? text : `${text.slice(0, max - 1).replace(/ \S*$/, '')}…`.toWellFormed();

export const shortTitle = (title: string): string => cutAtWord(oneLine(title), TITLE_CHARS);

/** Whole sentences, as many as an inbox shows. */
export function previewLine(text: string): string {
  const line = oneLine(text);
  if (line.length <= PREVIEW_CHARS) return line;
  // The greedy match ends at the last sentence mark with a space after it. One character more than
  // the limit is read, so that a sentence of exactly 140 still shows its space. "3.5" ends
  // nothing. Without a full sentence the line is cut at a word.
  return /^.*[.!?](?= )/.exec(line.slice(0, PREVIEW_CHARS + 1))?.[0] ?? cutAtWord(line, PREVIEW_CHARS);
}

function recipientFirstName({ config }: Pilot): string {
  if (config.recipientName.trim()) return config.recipientName.trim();
  // The account's name is used only if the account is the recipient, or the mail would greet
  // someone else. Only the account's address is lowercased here, so the configured one must be
  // lowercase to match.
  const user = signedInUser();
  const [first = ''] =
    user?.email.trim().toLowerCase() === config.recipient ? oneLine(user.name ?? '').split(' ') : [];
  // One letter and up to 39 more letters, apostrophes, dots or hyphens. Anything else gives no
  // name, and the greeting is then just "Good morning."
  return /^\p{L}[\p{L}'’.-]{0,39}$/u.test(first) ? first : '';
}

/** It is plain text. */
export function greeting(pilot: Pilot, at = Date.now()): string {
  const { hour } = localTime(pilot.config.timezone, at);
  const words =
    hour < 5 ? 'Hello' : hour < 12 ? 'Good morning' : hour < 17 ? 'Good afternoon' : 'Good evening';
  return `${[words, recipientFirstName(pilot)].filter(Boolean).join(', ')}.`;
}

/** The day as the notice writes it, whatever time and zone follow. */
function deadlineDay(deadline: Snapshot['deadline']): string | null {
  const day = /^\d{4}-\d\d-\d\d/.exec(deadline ?? '')?.[0];
  // A day that doesn't exist, such as 2031-02-30, either has no JSON form or rolls over into
  // March; both fail the comparison and give null.
  return day && new Date(day).toJSON()?.startsWith(day) ? day : null;
}

export function deadlineLabel(deadline: Snapshot['deadline']): string | null {
  const day = deadlineDay(deadline);
  // A bare date parses as midnight UTC, so it must be labelled in UTC: a zone west of it would
  // show the day before.
  return day && dateLabel('UTC', Date.parse(day));
}

/** Infinity without a deadline. */
function daysLeft({ deadline }: Snapshot, today: string): number {
  const day = deadlineDay(deadline);
  return day ? daysBetween(today, day) : Infinity;
}

/**
 * A passed deadline counts as urgent too, since its days are negative. A missing one never does.
 */
export const isUrgent = (snapshot: Snapshot, today: string): boolean =>
  daysLeft(snapshot, today) <= URGENT_DAYS;

/**
 * Only 0 and 1 find a word in the list; from 2 on the number itself is written.
 */
const daysTag = (days: number): string =>
  days < 0 ? 'Deadline passed' : (['Due today', 'Due tomorrow'][days] ?? `${days} days left`);

function dueText({ deadline, deadlineSource }: Snapshot, lead = ''): string {
  const label = deadlineLabel(deadline);
  return label ? `${lead}${label}${deadlineSource === 'listing' ? ' (listing)' : ''}` : NO_DEADLINE;
}

/** Null unless it is a web address. What could end the link or its table cell is encoded. */
function link(label: string, address: string | null | undefined): string | null {
  if (!address || !isExternalWebUrl(address)) return null;
  // A closing bracket would end the markdown link and a bar its table cell: `a)b?c=d|e` becomes
  // `a%29b?c=d%7ce`.
  const href = new URL(address).href.replace(/[()|\\]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
  return `[${label}](${href})`;
}

function calendarLinks({ ref, title, url, deadline }: Snapshot): string | null {
  const start = deadlineDay(deadline);
  if (!start) return null;
  // The end of an all-day event is exclusive, so March 11 is written as 20310311/20310312.
  const end = nextDay(start);
  // The cut can halve a character, and encodeURIComponent throws on half of one; hence
  // toWellFormed comes before it.
  const name = encodeURIComponent(
    `Due: ${ref} ${shortTitle(title)}`.slice(0, EVENT_TITLE_CHARS).toWellFormed(),
  );
  const details = encodeURIComponent(url?.toWellFormed() ?? '');
  const dates = `${start}/${end}`.replaceAll('-', '');
  const google = `https://calendar.google.com/calendar/render?action=TEMPLATE&text=${name}&dates=${dates}&details=${details}`;
  const outlook = `https://outlook.office.com/calendar/0/deeplink/compose?subject=${name}&startdt=${start}&enddt=${end}&allday=true&body=${details}`;
  return `add the deadline to ${link('Google Calendar', google)} or ${link('Outlook', outlook)}`;
}

function reasonLine(line: string): string {
  // Only these three labels get markup. The rest of the line, and a line without a label, stays
  // literal text.
  const [, label, rest = ''] =
    /^(Why it matched:|To check before bidding:|Evidence:)(.*)/s.exec(line.trim()) ?? [];
  if (!label) return literal(line);
  return label === 'Evidence:' ? `> ${literal(rest)}` : `**${label}** ${literal(rest)}`;
}

export function opportunityCard(snapshot: Snapshot, today: string, { why = true } = {}): string {
  const { ref, title, url, listingUrl, agency, fit, rationale = '' } = snapshot;
  const urgent = isUrgent(snapshot, today);
  const heading = literal(`${ref}: ${shortTitle(title)}`);
  const linked = link(heading, url);
  // The source listing is offered only when the title could not be linked itself.
  const meta = [
    dueText(snapshot, 'Due '),
    typeof fit === 'number' && `Fit ${fit}`,
    agency && literal(agency),
    !linked && (link('source listing', listingUrl) ?? 'no link saved'),
  ];
  const next = [`Reply "Draft ${ref}" to start a proposal`, urgent && calendarLinks(snapshot)];
  return paragraphs(
    urgent ? `:::card warning | ${daysTag(daysLeft(snapshot, today))}` : ':::card',
    `### ${linked ?? heading}`,
    meta.filter(Boolean).join(' · '),
    ...(why ? rationale.split('\n').map(reasonLine) : []),
    `${next.filter(Boolean).join(', or ')}.`,
    ':::',
  );
}

export function opportunityTable(snapshots: readonly Snapshot[], { fit = false } = {}): string {
  // The title links to the notice, or else to its listing. Fit is the last cell, so that the slice
  // below can drop it from header, rule and rows alike.
  const rows = snapshots.map((one) => {
    const title = literal(shortTitle(one.title));
    const linked = link(title, one.url) ?? link(title, one.listingUrl) ?? `${title} (no link saved)`;
    return [one.ref, linked, dueText(one), one.fit ?? '–'];
  });
  return [['Ref', 'Opportunity', 'Due', 'Fit'], ['---', '---', '---', '---:'], ...rows]
    .map((cells) => `| ${cells.slice(0, fit ? 4 : 3).join(' | ')} |`)
    .join('\n');
}

/**
 * Two missing deadlines give Infinity - Infinity, which is NaN; `|| 0` makes that a tie. The sort
 * is stable, so ties keep the order they came in.
 */
export const soonestFirst = (snapshots: readonly Snapshot[], today: string): Snapshot[] =>
  snapshots
    .map((snapshot) => ({ snapshot, days: daysLeft(snapshot, today) }))
    .toSorted((a, b) => a.days - b.days || 0)
    .map(({ snapshot }) => snapshot);

export function stillOpenTable(snapshots: readonly Snapshot[], today: string): string {
  if (snapshots.length === 0) return '';
  // With 12 snapshots 10 are listed and 2 counted. The table is sorted before it is cut, so those
  // left out are the later ones or have no deadline.
  const more = snapshots.length - STILL_OPEN_ROWS;
  return paragraphs(
    '### Still open',
    opportunityTable(soonestFirst(snapshots, today).slice(0, STILL_OPEN_ROWS)),
    more > 0 && `And ${more} more with later or unlisted deadlines. ${SHOW_ALL}`,
  );
}
