/** The rows that describe datasets and what was done with them. Nothing else writes the two tables. */
import { and, desc, eq, inArray, lt, ne, type SQL, sql, sum } from 'drizzle-orm';
import { datasetLineage, datasets, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ColumnDef, DatasetMetadata, DatasetProfile } from '#shared/schemas/dataset.ts';
import { hashProfile } from './profileText.ts';

type Stored = typeof datasets.$inferSelect;
type NewDataset = typeof datasets.$inferInsert;
/**
 * Leaves out the three fields that appendLineage fills in itself.
 */
type LineageStep = Omit<typeof datasetLineage.$inferInsert, 'id' | 'datasetId' | 'createdAt'>;

export type DatasetScope = Pick<DatasetMetadata, 'scopeKind' | 'scopeId'>;

const LINEAGE_SUMMARY_STEPS = 10;

/**
 * Deleting a dataset leaves its row with a status, so a reader that skipped this condition would
 * bring deleted datasets back. It also guards updateDataset.
 */
const isLive = () => ne(datasets.status, 'deleted');

/**
 * Replaces missing JSON with an empty schema and profile, so callers can read profile.columns
 * without a null check.
 */
const toMetadata = ({ schemaJson, profileJson, ...row }: Stored): DatasetMetadata => ({
  ...row,
  schema: schemaJson ?? [],
  profile: profileJson ?? { rowCount: 0, columns: [], sampleRows: [], warnings: [] },
});

/** The one that changed last comes first. */
function liveDatasets(condition: SQL | undefined, limit = -1): DatasetMetadata[] {
  // SQLite takes a limit of -1 as no limit. The rowid settles ties between equal times, putting
  // the row inserted later first.
  return getDb()
    .select()
    .from(datasets)
    .where(and(isLive(), condition))
    .orderBy(desc(datasets.updatedAt), desc(sql`rowid`))
    .limit(limit)
    .all()
    .map(toMetadata);
}

/**
 * Looks in all workspaces, so a caller who must stay within one has to compare workspaceId on the
 * result, as datasetOfPaper does.
 */
export const findDataset = (id: string): DatasetMetadata | null =>
  liveDatasets(eq(datasets.id, id))[0] ?? null;

export const listDatasets = (workspaceId: string, limit?: number): DatasetMetadata[] =>
  liveDatasets(eq(datasets.workspaceId, workspaceId), limit);

/** The caller's own dataset goes before the workspace's. */
export function findDatasetByName(
  workspaceId: string,
  name: string,
  scope: DatasetScope,
): DatasetMetadata | undefined {
  // Several rows may share a name. Because the list is sorted by last change, each find below
  // takes the newest match. A dataset of another run or chat is never returned: it fits neither
  // the given scope nor the workspace one.
  const named = liveDatasets(and(eq(datasets.workspaceId, workspaceId), eq(datasets.name, name)));
  return (
    named.find(({ scopeKind, scopeId }) => scopeKind === scope.scopeKind && scopeId === scope.scopeId) ??
    named.find(({ scopeKind }) => scopeKind === 'workspace')
  );
}

/** Of a run or a chat, and no figure in a document comes from it. */
const mayExpire = () =>
  and(
    inArray(datasets.scopeKind, ['run', 'session']),
    eq(datasets.status, 'active'),
    sql`NOT EXISTS (SELECT 1 FROM sourced_claims WHERE json_valid(computed_value_payload)
      AND computed_value_payload ->> '$.sourceId' = ${datasets.id})`,
  );

/**
 * Times are compared as text, so '2020' counts as older than '2020-01-01'. As updateDataset renews
 * updatedAt by default, a change puts off expiry.
 */
export const listExpired = (cutOff: string): DatasetMetadata[] =>
  liveDatasets(and(mayExpire(), lt(datasets.updatedAt, cutOff)));

/** Of all whose files were read in another way than this one. */
export const listReadOtherwise = (reading: number): DatasetMetadata[] =>
  liveDatasets(sql`coalesce(${datasets.profileJson} ->> '$.reading', 0) <> ${reading}`);

/**
 * The same candidates as listExpired, but of one workspace and without regard to age.
 */
export const listPassing = (workspaceId: string): DatasetMetadata[] =>
  liveDatasets(and(mayExpire(), eq(datasets.workspaceId, workspaceId)));

/**
 * Undefined when no import was recorded. datasetOfPaper compares the answer as text with a file's
 * change time, so both must keep the same ISO form.
 */
export function lastImportOf(datasetId: string): string | undefined {
  const { op, createdAt } = datasetLineage;
  return getDb()
    .select({ createdAt })
    .from(datasetLineage)
    .where(and(eq(datasetLineage.datasetId, datasetId), eq(op, 'import')))
    .orderBy(desc(createdAt))
    .limit(1)
    .get()?.createdAt;
}

export function storedBytes(workspaceId: string): number {
  const found = getDb()
    .select({ total: sum(datasets.byteSize) })
    .from(datasets)
    .where(and(isLive(), eq(datasets.workspaceId, workspaceId)))
    .get();
  // SQL gives null for the sum of no rows, which becomes 0 here. Drizzle hands a sum over as text,
  // hence the conversion.
  return Number(found?.total ?? 0);
}

/** The fields that say what a sidecar holds. */
export const contentFields = (schema: ColumnDef[], profile: DatasetProfile, byteSize: number) => ({
  schemaJson: schema,
  profileJson: profile,
  profileHash: hashProfile(profile, schema),
  rowCount: profile.rowCount,
  byteSize,
});

export function insertDataset(values: Omit<NewDataset, 'createdAt' | 'updatedAt'>): void {
  // One reading of the clock serves both columns, so a new row has equal times.
  const now = timestamp();
  getDb()
    .insert(datasets)
    .values({ ...values, createdAt: now, updatedAt: now })
    .run();
}

/** False when it is missing or deleted, which is final. */
export function updateDataset(id: string, changes: Partial<NewDataset>): boolean {
  // The spread comes after updatedAt, so a caller can pass its own time and keep the row's place
  // in the order.
  const { changes: changed } = getDb()
    .update(datasets)
    .set({ updatedAt: timestamp(), ...changes })
    .where(and(isLive(), eq(datasets.id, id)))
    .run();
  return changed > 0;
}

/** Also for a deleted dataset; nothing when its row went with its workspace. */
export function appendLineage(datasetId: string, step: LineageStep): void {
  // The lookup does without isLive, so an export that ends after the dataset was dropped still
  // gets its step.
  if (!getDb().select({ id: datasets.id }).from(datasets).where(eq(datasets.id, datasetId)).get()) return;
  getDb()
    .insert(datasetLineage)
    .values({ ...step, id: generateId(), datasetId, createdAt: timestamp() })
    .run();
}

export function summarizeLineage(
  datasetId: string,
): { op: string; createdAt: string; sourceKind?: string }[] {
  const { op, createdAt, sourceKind } = datasetLineage;
  // Gives the newest ten steps at most. Steps written at the same moment are told apart by rowid,
  // and an empty sourceKind is left out of the result, not returned as null.
  return getDb()
    .select({ op, createdAt, sourceKind })
    .from(datasetLineage)
    .where(eq(datasetLineage.datasetId, datasetId))
    .orderBy(desc(createdAt), desc(sql`rowid`))
    .limit(LINEAGE_SUMMARY_STEPS)
    .all()
    .map(({ sourceKind: kind, ...step }) => ({ ...step, ...(kind && { sourceKind: kind }) }));
}
