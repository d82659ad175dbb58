/*
 * Turns records into a Markdown table, or explains why there is none. Records are scored, sorted
 * and formatted cell by cell; without records, one italic line replaces the table. Text taken from
 * a record is escaped by `cell`, or percent-encoded where it is a link target, so that it cannot
 * add columns or lines. The reason for an empty digest is worked out separately and handed in as
 * `emptyReason`.
 */
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import { textOf } from '#shared/isRecord.ts';
import { parseRecordDate } from '#shared/packs/index.ts';
import { numberOf } from '../support/inputText.ts';
import { keyAsText } from './recordInputs.ts';
import type { RecordFields } from './runStaging.ts';

const DAY_MS = 24 * 60 * 60_000;
const NONE = '—';
const NOTHING_TO_RENDER = 'No opportunities were available to render this run.';
const HEADER = '| Score | Opportunity | Value | Due | NAICS | Set-aside | Why it fits |';
const ALIGNMENT = '| ----: | --- | --- | --- | --- | --- | --- |';

export interface DigestOptions {
  title?: string | undefined;
  rationaleField?: string | undefined;
  now?: number;
  emptyReason?: string | undefined;
}

/** A Markdown document with one row for each record, the best fit first. */
export function renderOpportunitiesDigest(
  records: readonly { fields: RecordFields }[],
  { title, rationaleField, now = Date.now(), emptyReason }: DigestOptions = {},
): string {
  const heading = [`# ${textOf(title) ?? 'Opportunity Digest'}`, ''];
  if (records.length === 0) return [...heading, `_${textOf(emptyReason) ?? NOTHING_TO_RENDER}_`].join('\n');
  // A record without a readable score counts as -1, which puts it below a real 0 and shows as a
  // dash. The sort uses the unrounded score, and ties keep their incoming order.
  const rows = records
    .map(({ fields }) => ({ fields, score: numberOf(fields.score) ?? -1 }))
    .toSorted((a, b) => b.score - a.score)
    .map(({ fields, score }) => [
      score >= 0 ? Math.round(score) : NONE,
      linkedTitle(fields),
      money(fields.estimatedValue),
      due(fields.responseDeadline, now, fields.verificationLevel),
      cell(fields.naics),
      cell(fields.setAside),
      cell(fields[textOf(rationaleField) ?? 'rationale']),
    ])
    .map((cells) => `| ${cells.join(' | ')} |`);
  const count = rows.length === 1 ? '1 opportunity' : `${rows.length} opportunities`;
  return [...heading, `_${count}, sorted by fit score._`, '', HEADER, ALIGNMENT, ...rows].join('\n');
}

/** Tells the agent whether a step is missing or nothing has passed. */
export function describeEmptyDigest(facts: {
  collection: string;
  staged: number;
  finalized: number;
  pastDeadlineDropped: number;
}): string {
  // The checks follow the order of the work: staging, finalizing, deadlines. The first stage that
  // came up empty gives the text.
  const { collection, staged, finalized, pastDeadlineDropped: past } = facts;
  if (staged === 0)
    return `No records were staged in \`${collection}\` this run, so there is nothing to render.`;
  if (finalized === 0) {
    const [records, are] = staged === 1 ? ['record', 'is'] : ['records', 'are'];
    return `0 of ${staged} staged ${records} in \`${collection}\` ${are} finalized — only finalized rows are rendered. If \`finalize_records\` has not run yet, call it before rendering; if it has, no record met its selection predicate.`;
  }
  // Some finalized record is still open here, so deadlines cannot be the reason and the general
  // text is used.
  if (past < finalized) return NOTHING_TO_RENDER;
  const opportunitiesHave = past === 1 ? 'opportunity has' : 'opportunities have';
  return `All ${past} finalized ${opportunitiesHave} a response deadline in the past, so none can be rendered.`;
}

/** The text is a stranger's: it neither splits the row nor becomes a link or a picture. */
const cell = (value: unknown): string =>
  keyAsText(value)
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[\\|[\]<]/g, '\\$&') || NONE;

function linkedTitle({ title, url }: RecordFields): string {
  const link = textOf(url);
  // A link that is no external web address, such as a `javascript:` one, is dropped and only the
  // title is shown.
  if (!link || !isExternalWebUrl(link)) return cell(title);
  // As little as possible is rewritten, so that the address is still found among the run's evidence.
  const target = link
    .replace(/[\s|<>\\]/g, encodeURIComponent)
    .replace(/\([^()]*\)|[()]/g, (found) => ({ '(': '%28', ')': '%29' })[found] ?? found);
  // A lone parenthesis would end the Markdown target early, while an innermost balanced pair may
  // stay: a path ending in `(1)) x` becomes `(1)%29%20x`.
  return `[${cell(title)}](${target})`;
}

/**
 * A value that cannot be read as a number is shown as its own text, so nothing the record says is
 * lost.
 */
const money = (value: unknown): string =>
  numberOf(value)?.toLocaleString('en-US', {
    style: 'currency',
    currency: 'USD',
    maximumFractionDigits: 0,
  }) ?? cell(value);

function due(value: unknown, now: number, level: unknown): string {
  const isPresumed = level === 'presumed';
  if (!textOf(value)) return isPresumed ? '⚠️ not confirmed — open source' : NONE;
  const deadline = parseRecordDate(value);
  if (deadline === undefined) return isPresumed ? `⚠️ ${cell(value)} — unparsed` : cell(value);
  // The day is written in UTC, so the digest does not depend on the machine's time zone.
  const day = new Date(deadline).toLocaleDateString('en-US', { dateStyle: 'medium', timeZone: 'UTC' });
  // Rounding up counts a started day as a whole one: 2.5 days ahead reads 3d. A deadline half a
  // day ago gives -0, which is not below 0 and equals 0, so it reads as today; overdue begins a
  // full day after the deadline.
  const days = Math.ceil((deadline - now) / DAY_MS);
  if (days < 0) return `${day} · overdue`;
  return days === 0 ? `${day} · today` : `${day} · ${days}d`;
}
