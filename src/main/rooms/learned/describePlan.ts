/*
 * Puts a sketch into words: a one-line headline, a list of steps, and the same steps numbered in
 * one paragraph. The sketch's ops decide which sentences appear, and its ask supplies the brief
 * and, unless the caller passes one, the cadence. Tool names go through one translation, so
 * headline and steps call a source by the same name. A separate helper matches the ask to the
 * nearest of the schedules that a learned job can have.
 */
import { countOf } from '#shared/countOf.ts';
import type { LearnedCadence } from '#shared/rooms/index.ts';
import { parseCadence } from '#shared/schedules/parseCadence.ts';
import { entityTokens, operatorTokens } from './signature.ts';
import type { Sketch, SketchOp } from './sketch.ts';

/**
 * A longer brief keeps its first 257 characters and gets an ellipsis.
 */
const MAX_BRIEF = 260;
const TOOL_WORDS = new Map([
  ['web_search', 'the web'],
  ['fetch_web', 'the web page'],
  ['fetch_linked_content', 'the linked page'],
]);
/**
 * Looked up by the part before the first underscore, so gmail_search reads as Gmail. A name in
 * neither map loses its verb: list_open_orders reads as open orders.
 */
const SERVICES = new Map([
  ['gmail', 'Gmail'],
  ['outlook', 'Outlook'],
  ['drive', 'Drive'],
  ['calendar', 'the calendar'],
]);

/** What a tool reaches, in the owner's words. */
export const human = (name: string): string =>
  TOOL_WORDS.get(name) ??
  SERVICES.get(name.split('_')[0] ?? '') ??
  (name.replace(/^(?:search|list|find|get|read)_|_(?:search|list|read)$/, '').replaceAll('_', ' ') || name);

export const cleanBrief = (ask: string): string => ask.replaceAll(/\s+/g, ' ').trim();

const upperFirst = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
const quoted = (texts: readonly string[], between: string) => texts.map((text) => `"${text}"`).join(between);
const wordingOf = ({ tool }: SketchOp, without: string) => (tool ? human(tool.name) : without);

function searchSentence(op: SketchOp): string {
  const { queries, followUpQueries, instanceQueries: lookups = [], toolArgs } = op;
  const which = queries.length === 1 ? 'the query' : `these ${queries.length} queries`;
  // The query is left out because the sentence quotes it already.
  const args = Object.entries(toolArgs)
    .filter(([key]) => key !== 'query')
    .map(([key, value]) => `${key}=${JSON.stringify(value)}`);
  return [
    `Search ${wordingOf(op, 'search')}`,
    queries.length > 0 ? ` with ${which}: ${quoted(queries, ', ')}` : ' the way the room did',
    args.length > 0 && ` (${args.join(', ')})`,
    followUpQueries.length > 0 &&
      `; then dig deeper with follow-up searches in the pattern of ${quoted(followUpQueries.slice(0, 2), ' / ')}`,
    lookups.length > 0 &&
      ` — ${countOf(lookups.length, 'one-off lookup')} from the original turn ${lookups.length > 1 ? 'are' : 'is'} not part of the job`,
  ]
    .filter(Boolean)
    .join('');
}

/** The job in plain words: for the owner to agree to, and for a run whose plan has not compiled. */
export function describePlan(
  { ask, ops, constraints }: Sketch,
  options: { cadence?: string; programName?: string } = {},
) {
  const ofType = (wanted: SketchOp['type']) => ops.filter(({ type }) => type === wanted);
  const has = (type: SketchOp['type']) => ofType(type).length > 0;
  // A cadence from the caller wins over the one read from the ask.
  const cadence = upperFirst(options.cadence ?? parseCadence(ask)?.humanLabel ?? 'on the schedule you pick');
  const brief = cleanBrief(ask);
  const searches = ofType('search_records');
  // A read step with no calls behind it goes unmentioned.
  const reads = ofType('fetch_records').filter(({ callCount }) => callCount > 0);
  const delivery = has('emit_records')
    ? 'publish each item that clears the bar as its own card in the room'
    : has('draft_artifact')
      ? 'write a short digest of what cleared the bar, in the same list shape the room used'
      : 'stage the results for the room';
  // Steps that do not apply are false or empty and drop out at the end, so the numbers given below
  // run without gaps.
  const steps = [
    brief && `Follow your brief: "${brief.length > MAX_BRIEF ? `${brief.slice(0, MAX_BRIEF - 3)}…` : brief}"`,
    ...searches.map(searchSentence),
    has('filter_unseen') &&
      'Skip anything already surfaced by an earlier run; if nothing is new, stop quietly',
    reads.length > 0 &&
      `Read each candidate in full (${reads.map((op) => wordingOf(op, 'fetch')).join(', ')}) before judging it — never judge from a snippet`,
    constraints.length > 0
      ? `Judge each item against the rules in force: ${quoted(constraints, '; ')}`
      : "Judge each item against the room's standing rules and keep only what clears the bar",
    upperFirst(delivery),
  ].flatMap((step) => step || []);

  const queries = searches.flatMap((op) => op.queries);
  const sources = [...new Set(searches.map((op) => wordingOf(op, 'search')))].join(' + ') || 'the source';
  // Names from the ask and the queries come first; search operators serve when there are none,
  // with label_work shown as label:work.
  const subject =
    entityTokens(ask, queries).map(upperFirst).join(', ') ||
    operatorTokens(queries)
      .map((token) => token.replace('_', ':'))
      .join(' ');
  const numbered = steps.map((step, at) => `(${at + 1}) ${step}`).join('. ');
  // The headline takes six words of the delivery and an ellipsis, as in "write a short digest of
  // what…". Saving strips that ellipsis to make the title.
  return {
    headline: `${cadence}: watch ${sources}${subject && ` for ${subject}`} and ${delivery.split(' ').slice(0, 6).join(' ')}…`,
    steps,
    paragraph: `${cadence}${options.programName ? ` in ${options.programName}` : ''}: ${numbered}.`,
  };
}

/** By what the fields of a cron expression leave open. */
const CADENCE_HINTS: readonly [RegExp, LearnedCadence][] = [
  [/^\S+ \*/, 'hourly'],
  [/1-5$/, 'weekdays'],
  [/\* \* \*$/, 'daily'],
  [/\* \* \S+$/, 'weekly'],
  [/./, 'monthly'],
];

/** The schedule that comes closest to what the owner asked for. */
export function cadenceHintFrom({ ask }: Sketch): LearnedCadence | null {
  // Empty when the ask names no schedule. No pattern matches an empty text, so the result is then
  // null.
  const asked = parseCadence(ask)?.cron ?? '';
  // The first match wins, so order matters: 0 9 * * 1-5 would also fit the weekly pattern and must
  // meet the weekdays one first. 0 9 * * * gives daily, 0 9 * * 1 weekly, and 0 9 1 * * falls
  // through to monthly.
  return CADENCE_HINTS.find(([pattern]) => pattern.test(asked))?.[1] ?? null;
}
