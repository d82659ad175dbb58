/*
 * Turns one scan's stored candidates into ranked result rows, and tallies candidates by
 * disposition and observations by source role. The main projection reads each candidate together
 * with its latest verdict and its sources in one query, sorts the rows and hashes them, so equal
 * rows give an equal revision. Result pages use that revision to tell whether a cursor still
 * holds, and run settlement filters the same rows down to one task's share. The example picker
 * works on rows handed to it and reads nothing itself.
 */
import { count, eq, sql } from 'drizzle-orm';
import {
  getDb,
  rfpScanCandidates as candidates,
  rfpScanObservations as observations,
} from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { textOf } from '#shared/isRecord.ts';
import {
  publicRfpLink,
  RfpDispositionSchema,
  rfpSourceRole,
  RfpSourceRoleSchema,
  type RfpDisposition,
  type RfpScanCounts,
  type RfpScanExample,
  type RfpScanReport,
} from '#shared/rfp/index.ts';
import { PUBLISHED_DISPOSITIONS } from '../../discovery/identity/candidates.ts';

const MAX_EXAMPLES = 3;
const EXAMPLE_TITLE_CHARS = 240;
const EXAMPLE_RATIONALE_CHARS = 600;

export interface RfpResultRow {
  key: string;
  title: string;
  agency: string | null;
  url: string | null;
  score: number | null;
  disposition: RfpDisposition;
  rationale: string;
  sources: string[];
  candidateKeys: string[];
}

export const isPublished = (disposition: RfpDisposition): boolean =>
  PUBLISHED_DISPOSITIONS.includes(disposition);

export function countDispositions(scanId: string): RfpScanCounts {
  const groups = getDb()
    .select({ disposition: candidates.disposition, n: count() })
    .from(candidates)
    .where(eq(candidates.scanId, scanId))
    .groupBy(candidates.disposition)
    .all();
  // Grouping returns no row for a disposition without candidates, so the names come from the
  // schema and the missing ones are set to 0.
  const entries = RfpDispositionSchema.options.map((name) => [
    name,
    groups.find(({ disposition }) => disposition === name)?.n ?? 0,
  ]);
  const uniqueCandidates = groups.reduce((total, { n }) => total + n, 0);
  return { ...(Object.fromEntries(entries) as Record<RfpDisposition, number>), uniqueCandidates };
}

export function sourceBreakdown(scanId: string): RfpScanReport['sourceBreakdown'] {
  const groups = getDb()
    .select({ sourceId: observations.sourceId, n: count() })
    .from(observations)
    .where(eq(observations.scanId, scanId))
    .groupBy(observations.sourceId)
    .all();
  // Each role in the schema gets an entry, even with 0 occurrences. These are observations, so one
  // candidate seen three times adds 3.
  return RfpSourceRoleSchema.options.map((sourceRole) => ({
    sourceRole,
    occurrences: groups.reduce(
      (sum, { sourceId, n }) => sum + (rfpSourceRole(sourceId) === sourceRole ? n : 0),
      0,
    ),
  }));
}

/** Only these fields: a whole result carries its evidence. */
const LATEST_VERDICT = sql<string | null>`(
  SELECT json_extract(a.result_json, '$.fit', '$.score', '$.discoveryFit', '$.rationale', '$.officialUrl')
  FROM rfp_scan_assessments a
  WHERE a.candidate_id = rfp_scan_candidates.id AND a.source_revision = rfp_scan_candidates.revision
  ORDER BY a.ordinal DESC LIMIT 1)`;
type Figure = number | null;
/**
 * The order must match the paths given to json_extract above, which returns an array with null for
 * a path it does not find. Each place is optional because a candidate without a verdict for its
 * current revision is read as an empty array.
 */
type Verdict = [
  fit?: Figure,
  score?: Figure,
  productFit?: Figure,
  rationale?: string | null,
  url?: string | null,
];

/**
 * DISTINCT because several observations of a candidate can share a source. The order is not fixed
 * here; the projection sorts the list, or the revision hash could differ for the same data.
 */
const SOURCES = sql<string>`(
  SELECT json_group_array(DISTINCT o.source_id) FROM rfp_scan_observations o
  WHERE o.candidate_id = rfp_scan_candidates.id)`;

/**
 * An unscored row counts as -1 and so falls below a score of 0. Equal scores are settled by key,
 * which keeps the order the same from one call to the next.
 */
const byScore = (a: RfpResultRow, b: RfpResultRow) =>
  (b.score ?? -1) - (a.score ?? -1) || (a.key < b.key ? -1 : 1);

/**
 * Published rows come first, then those that need review, then the rest. This outranks the score:
 * a published row at 40 stands above a rejected one at 90.
 */
const placeOf = ({ disposition }: RfpResultRow) =>
  isPublished(disposition) ? 0 : disposition === 'needs_review' ? 1 : 2;

export function projectRfpScanResults(scanId: string) {
  const { canonicalKey: key, fieldsJson: fields, disposition } = candidates;
  const rows = getDb()
    .select({ key, fields, disposition, verdict: LATEST_VERDICT, sources: SOURCES })
    .from(candidates)
    .where(eq(candidates.scanId, scanId))
    .all()
    .map((row): RfpResultRow => {
      // The score is the first of the three figures that is not null: null, 72, 65 gives 72, and a
      // fit of 0 stays 0.
      const [fit, score, productFit, rationale, officialUrl] = JSON.parse(row.verdict ?? '[]') as Verdict;
      return {
        key: row.key,
        title: textOf(row.fields.title) ?? 'Untitled government opportunity',
        agency: textOf(row.fields.agency) ?? null,
        url: linkOf(row.fields, officialUrl),
        score: fit ?? score ?? productFit ?? null,
        disposition: row.disposition,
        rationale: rationale ?? '',
        sources: (JSON.parse(row.sources) as string[]).toSorted(),
        candidateKeys: [row.key],
      };
    })
    .toSorted((a, b) => placeOf(a) - placeOf(b) || byScore(a, b));
  // The hash covers content and order alike, so a new score, rationale or source changes the
  // revision.
  return { rows, counts: countDispositions(scanId), revision: hashJson(rows) };
}

export const linkOf = (fields: Record<string, unknown>, officialUrl: string | null = null): string | null =>
  publicRfpLink({ officialUrl, sourceUrl: fields.sourceUrl, url: fields.url }).url;

/**
 * The rows are sorted again here, so the caller may pass them in any order. The cut to three comes
 * before the source role is looked up, so a row without a role drops out and is not replaced.
 */
export const representativeRfpScanExamples = (rows: readonly RfpResultRow[]): RfpScanExample[] =>
  rows
    .filter((row) => ['rejected', 'needs_review'].includes(row.disposition) && row.rationale.trim())
    .toSorted((a, b) => placeOf(a) - placeOf(b) || byScore(a, b))
    .slice(0, MAX_EXAMPLES)
    .flatMap(({ title, agency, url, score, disposition, rationale, sources }) => {
      // The sources are in sorted order, so the first one with a role is the same on each call.
      const sourceRole = sources.map(rfpSourceRole).find(Boolean);
      if (!sourceRole) return [];
      return {
        title: title.slice(0, EXAMPLE_TITLE_CHARS),
        agency,
        url,
        score,
        disposition,
        sourceRole,
        rationale: rationale.slice(0, EXAMPLE_RATIONALE_CHARS),
      };
    });
