/** The wording of a digest and of the answer to a search. */
import { countOf } from '#shared/countOf.ts';
import type { OpportunitySnapshot as Snapshot } from '#shared/rfp/index.ts';
import { dateLabel } from '../clock.ts';
import { localTime, pilotPersona, type Pilot } from '../pilotRows.ts';
import {
  greeting,
  isUrgent,
  listJoin,
  literal,
  opportunityCard,
  opportunityTable,
  paragraphs,
  previewLine,
  SHOW_ALL,
  soonestFirst,
  stillOpenTable,
} from './blocks.ts';

/** Gmail hides what follows the first 100 KB of a mail. */
const FRESH_CARDS = 8;
/**
 * Follows the cards: of 45 new ones 8 are cards, 30 are rows and 7 are only counted.
 */
const FRESH_ROWS = 30;
/**
 * Urgent ones beyond these three move to the table of what is still open, where they come first.
 */
const CLOSING_CARDS = 3;

interface Search {
  /** About the sources that did not run; may be empty. */
  coverage: string;
  /**
   * False changes the subject and the lead: the mail must not claim that a search found nothing if
   * none ran.
   */
  searched: boolean;
  /** The sources that ran. */
  checked: readonly string[];
}

interface DigestInput extends Search {
  /** The best first. */
  fresh: readonly Snapshot[];
  /**
   * Sent to this person before and still open for a bid.
   */
  open: readonly Snapshot[];
  /**
   * False adds the sentence about the minimum fit, so that a first digest explains its choice.
   */
  earlierDigests: boolean;
  /** The clock time of today's second attempt. */
  retryAt: string | null;
  summary?: boolean;
  welcome?: boolean;
}

/**
 * `closest` and `minimumFit` are used only when a search ran and listed nothing.
 */
interface SearchResultsInput extends Search {
  focus?: string | undefined;
  listed: readonly Snapshot[];
  minimumFit: number;
  closest: readonly { title: string; fit: number | null }[];
}

export const sourcesText = (checked: readonly string[]): string =>
  checked.length > 0 ? `${listJoin(checked)} sources` : 'your RFP sources';

/**
 * An empty note stays empty and is dropped by `paragraphs`. The text is put on one line, as a
 * second line would fall out of the quote.
 */
const coverageNote = (coverage: string) =>
  coverage && `> [!NOTE] **A note about coverage**\n> ${literal(coverage)}`;
const opportunities = (count: number, kind = '') =>
  countOf(count, `${kind}opportunity`, `${kind}opportunities`);

/**
 * A welcome goes before a summary, and both before the news. The noun is written once: "2 new
 * opportunities, 1 closing soon", but "1 opportunity closing soon" if nothing is new.
 */
function digestSubject({ fresh, open, searched, summary, welcome }: DigestInput, closing: number): string {
  if (welcome) return `${opportunities(fresh.length + open.length, 'open ')} to start with`;
  const news = [
    fresh.length > 0 && opportunities(fresh.length, 'new '),
    closing > 0 && `${fresh.length > 0 ? closing : opportunities(closing)} closing soon`,
  ]
    .filter(Boolean)
    .join(', ');
  if (summary) return `Your weekly RFP summary${news && `: ${news}`}`;
  return news || (searched ? 'No new opportunities today' : "Today's RFP search didn't run");
}

/** Plain text. */
function digestLead(pilot: Pilot, input: DigestInput, closing: number): string {
  // A welcome replaces the report on the search. `closing` counts only what was sent before, so an
  // urgent new opportunity isn't in that number.
  const { fresh, open, searched, retryAt, checked, earlierDigests, welcome } = input;
  const found = fresh.length > 0 ? opportunities(fresh.length, 'new ') : 'nothing new';
  const search = searched
    ? [`I checked ${sourcesText(checked)} and found ${found}.`]
    : [
        `I couldn't search today, and will try again ${retryAt ? `at ${retryAt}` : 'tomorrow'}.`,
        fresh.length > 0 && `I have ${found} from earlier searches.`,
      ];
  return [
    ...(welcome
      ? [`I'm ${pilotPersona(pilot).name}, your team's RFP coordinator. Here is what is open now.`]
      : search),
    closing > 0 && `${closing} that I sent before ${closing === 1 ? 'closes' : 'close'} within a week.`,
    !earlierDigests &&
      fresh.length + open.length > 0 &&
      `I only send opportunities with a fit of ${pilot.config.minimumFit} or higher.`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** `pilot` is the recipient's view of it. */
export function digestEmail(pilot: Pilot, input: DigestInput, now = Date.now()) {
  const { timezone } = pilot.config;
  const { fresh, open } = input;
  const today = localTime(timezone, now).day;
  // Taken from the open ones only; new ones already have their place above, whatever their
  // deadline.
  const closing = soonestFirst(open, today).filter((one) => isUrgent(one, today));
  const reminded = closing.slice(0, CLOSING_CARDS);
  const others = fresh.slice(FRESH_CARDS);
  const lead = digestLead(pilot, input, closing.length);
  const date = dateLabel(timezone, now);
  // The lead goes into the preheader as plain text but into the body as literal markdown. The
  // still-open table leaves out the reminded ones by identity, which works because sorting and
  // filtering keep the same snapshot objects.
  return {
    // With its date, or a mail program would put two days' digests into one thread.
    subject: `${digestSubject(input, closing.length)} · ${date}`,
    preheader: previewLine(lead),
    header: { left: input.summary ? 'WEEKLY RFP SUMMARY' : 'RFP DIGEST', right: date },
    markdown: paragraphs(
      literal(greeting(pilot, now)),
      literal(lead),
      ...fresh.slice(0, FRESH_CARDS).map((one) => opportunityCard(one, today)),
      others.length > 0 &&
        paragraphs('### Also new', opportunityTable(others.slice(0, FRESH_ROWS), { fit: true })),
      others.length > FRESH_ROWS && `And ${others.length - FRESH_ROWS} more. ${SHOW_ALL}`,
      reminded.length > 0 && '### Closing soon',
      ...reminded.map((one) => opportunityCard(one, today, { why: false })),
      stillOpenTable(
        open.filter((one) => !reminded.includes(one)),
        today,
      ),
      coverageNote(input.coverage),
    ),
  };
}

/**
 * Has three outcomes: a card for each opportunity found, a search that couldn't run, or nothing
 * new with the closest misses. Here the first is chosen by what is listed, even if `searched` is
 * false.
 */
export function searchResultsEmail(pilot: Pilot, input: SearchResultsInput, at = Date.now()): string {
  const { listed, coverage, closest } = input;
  const today = localTime(pilot.config.timezone, at).day;
  // A blank focus leaves the phrase out, rather than quoting nothing.
  const focus = input.focus?.trim() ? ` for "${literal(input.focus)}"` : '';
  const checked = `I checked ${literal(sourcesText(input.checked))}`;
  const [first] = listed;
  if (first) {
    return paragraphs(
      `I found **${opportunities(listed.length)}**${focus}. ${checked}.`,
      ...listed.map((one) => opportunityCard(one, today)),
      coverageNote(coverage),
      `Reply "Draft ${first.ref}" to start a proposal, or ask me anything about ${listed.length === 1 ? 'it' : 'them'}.`,
    );
  }
  if (!input.searched) {
    // The sentence adds its own period, so the one that ends the note is removed: "Sources are
    // down." gives "that search: Sources are down. Ask me again".
    const why = coverage && `: ${literal(coverage.replace(/\.$/, ''))}`;
    return `I couldn't run that search${focus}${why}. Ask me again in a little while and I'll try once more.`;
  }
  // The misses are joined by single line breaks to stay one list; without any, the empty text is
  // dropped.
  return paragraphs(
    `I didn't find anything new${focus}. ${checked}, and I only send opportunities with a fit of ${input.minimumFit} or higher.`,
    coverageNote(coverage),
    closest.length > 0 && 'The closest ones were:',
    closest.map(({ title, fit }) => `- ${literal(title)} (fit ${fit ?? 'unscored'})`).join('\n'),
    "Reply if you'd like me to search for something else.",
  );
}
