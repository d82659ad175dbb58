/** A cursor holds for one revision of its list, so that no page skips or repeats a row. */
import { and, eq, inArray, ne } from 'drizzle-orm';
import {
  getDb,
  rfpScanObservations as observations,
  rfpScanSelectionItems as items,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { reductionOfScan, scanRow } from '../scanRows.ts';
import { linkOf, projectRfpScanResults } from './projection.ts';

/**
 * Applies only when the request leaves the limit out, since a destructuring default replaces
 * undefined alone.
 */
const PAGE_ROWS = 25;
const MAX_PAGE_ROWS = 100;

interface PageRequest {
  workspaceId: string;
  scanId: string;
  cursor?: string | undefined;
  limit?: number | undefined;
}

function requireScan({ workspaceId, scanId }: PageRequest): void {
  if (!scanRow(workspaceId, scanId))
    throw new ServiceError('NOT_FOUND', 'RFP scan not found in this workspace');
}

/**
 * Text that does not parse as JSON becomes undefined, which fails the record test in pageOf and
 * reaches the caller as BAD_REQUEST with that list's own message.
 */
function decode(cursor: string): unknown {
  try {
    return JSON.parse(Buffer.from(cursor, 'base64url').toString());
  } catch {
    return undefined;
  }
}

/**
 * The cursor is base64url JSON holding the version fields and the key of the last row already
 * given. Nothing is stored on the server between pages, so the caller must pass the full list in
 * the same order each time.
 */
function pageOf<Row>(
  all: readonly Row[],
  { cursor, limit = PAGE_ROWS }: PageRequest,
  list: { version: Record<string, unknown>; key: keyof Row & string; invalid: string; changed: string },
): { rows: Row[]; nextCursor: string | null } {
  const { version, key } = list;
  let start = 0;
  if (cursor) {
    const place = decode(cursor);
    if (!isRecord(place)) throw new ServiceError('BAD_REQUEST', list.invalid);
    // Strict equality after a trip through JSON, so version values must be strings, numbers or the
    // like; an object would never match.
    if (Object.entries(version).some(([name, value]) => place[name] !== value))
      throw new ServiceError('CONFLICT', list.changed);
    // findIndex gives -1 for a key that is absent, so 0 after the addition means not found. A last
    // row at index 24 gives a start of 25.
    start = all.findIndex((row) => row[key] === place[key]) + 1;
    if (start === 0) throw new ServiceError('BAD_REQUEST', list.invalid);
  }
  // A limit of 0 or less still yields one row, and 500 yields 100.
  const end = start + Math.min(Math.max(limit, 1), MAX_PAGE_ROWS);
  // False once the list is used up. With 60 rows and a limit of 25 the ends are 25, 50 and 75, so
  // the third page has 10 rows and a null cursor.
  const next = end < all.length && JSON.stringify({ ...version, [key]: all[end - 1]?.[key] });
  return { rows: all.slice(start, end), nextCursor: next ? Buffer.from(next).toString('base64url') : null };
}

export function listRfpScanResults(request: PageRequest) {
  requireScan(request);
  // The whole list is projected again for each page. Its revision is a hash of the rows, so a
  // change to any row between two pages ends in CONFLICT.
  const { rows, counts, revision } = projectRfpScanResults(request.scanId);
  const page = pageOf(rows, request, {
    version: { revision },
    key: 'key',
    invalid: 'Invalid RFP results cursor',
    changed: 'RFP results changed; refresh from the first page',
  });
  return { ...page, counts, revision };
}

/** What the sources gave and the reducer did not choose for a closer look. */
export function listRfpDeferredDiscoveries(request: PageRequest) {
  requireScan(request);
  const { id: reductionId, selectionRevision: revision = null } =
    reductionOfScan(request.workspaceId, request.scanId) ?? {};
  // Comes before the cursor is looked at, so even a stale cursor gets an empty page here and not
  // an error.
  if (!reductionId || revision === null) return { rows: [], total: 0, nextCursor: null };
  const deferred = getDb()
    .select()
    .from(items)
    .where(
      and(
        eq(items.reductionId, reductionId),
        eq(items.selectionRevision, revision),
        ne(items.decision, 'selected'),
      ),
    )
    .orderBy(items.rank, items.id)
    .all();
  // The key is the item id, while the order is rank and then id; the id settles equal ranks, which
  // keeps page borders fixed.
  const page = pageOf(deferred, request, {
    version: { reductionId, revision },
    key: 'id',
    invalid: 'Invalid RFP deferred-results cursor',
    changed: 'RFP selection changed; refresh results',
  });
  const ids = page.rows.flatMap(({ observationIds }) => observationIds);
  const seen = getDb().select().from(observations).where(inArray(observations.id, ids)).all();
  // The query above sets no order, so the map lets each item look its observations up in the order
  // of its own observationIds.
  const fieldsOf = new Map(seen.map(({ id, fieldsJson }) => [id, fieldsJson]));
  const rows = page.rows.map(({ id, decision, lane, rank, sourceIds, observationIds, reasons }) => {
    // Title and link both come from the first observation that has fields, and are not mixed from
    // several.
    const fields = observationIds.map((one) => fieldsOf.get(one)).find(Boolean) ?? {};
    const title = textOf(fields.title) ?? 'Untitled source finding';
    const observationCount = observationIds.length;
    return { id, decision, lane, rank, title, url: linkOf(fields), sourceIds, observationCount, reasons };
  });
  // The total covers the whole deferred list, not just this page.
  return { rows, total: deferred.length, nextCursor: page.nextCursor };
}
