import { and, asc, count, desc, eq, inArray, lt, max, or, sql, type SQL } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { RFP_COLLECTION, rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { getDb, perConnection, stagedRecords as records, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { resolveScope } from '../evidence/resolveScope.ts';
import { runWorkbench, type EvidenceTask } from '../evidence/runWorkbench.ts';
import { fieldConditions, fieldValue, isAmong, type RecordFilter } from './fieldConditions.ts';
import { keyHash, meetKey } from './seenItems.ts';
import { plannedChangesIn } from './watchedItems.ts';

const log = createLogger('run-staging');

export const DEFAULT_PAGE_ROWS = 100;
export const MAX_PAGE_ROWS = 500;
const DEFAULT_TTL_DAYS = 30;
const DAY_MS = 24 * 60 * 60_000;
/** Kept in every projection, so that a record can still be named. */
const IDENTITY_FIELDS = new Set(['externalId', 'id', 'url', 'key']);

export type RecordFields = Record<string, unknown>;

export interface StagedRecord {
  id: string;
  key: string;
  fields: RecordFields;
  status: 'staged' | 'finalized';
}

export interface FinalizedRecord {
  id: string;
  keyOriginal: string;
  fields: RecordFields;
}

export interface RecordQuery {
  where?: RecordFilter | undefined;
  /** An empty list selects every field. */
  select?: readonly string[] | undefined;
  limit?: number | undefined;
  offset?: number | undefined;
  orderBy?: string | undefined;
  orderDir?: 'asc' | 'desc' | undefined;
  ids?: readonly string[] | undefined;
}

export interface RecordPredicate {
  where?: RecordFilter | undefined;
  minScore?: number | undefined;
  scoreField?: string | undefined;
  /** Only records with one of these ids or keys. */
  among?: readonly string[] | undefined;
}

export interface CollectionSummary {
  collection: string;
  count: number;
  finalizedCount: number;
  sampleFields: string[];
  lastUpdatedAt: string;
}

const value = sql.placeholder;
/** Many records are staged within one millisecond, and ids are random. */
const rowid = sql`rowid`;
const stagingOrder = [records.createdAt, rowid];

const statements = perConnection((db) => {
  const rowWith = (identity: SQL) =>
    db
      .select()
      .from(records)
      .where(
        and(
          identity,
          eq(records.scopeId, value('scopeId')),
          eq(records.collection, value('collection')),
          eq(records.workspaceId, value('workspaceId')),
        ),
      )
      .prepare();
  return {
    byId: rowWith(eq(records.id, value('id'))),
    byKey: rowWith(eq(records.keyHash, value('keyHash'))),
    upsert: db
      .insert(records)
      .values({
        id: value('id'),
        workspaceId: value('workspaceId'),
        scopeId: value('scopeId'),
        scopeKind: value('scopeKind'),
        collection: value('collection'),
        keyHash: value('keyHash'),
        keyOriginal: value('key'),
        fields: value('fields'),
        createdAt: value('now'),
        updatedAt: value('now'),
      })
      .onConflictDoUpdate({
        target: [records.scopeId, records.collection, records.keyHash, records.workspaceId],
        set: { fields: sql`excluded.fields`, updatedAt: sql`excluded.updated_at` },
      })
      .returning({ id: records.id })
      .prepare(),
    finalize: db
      .update(records)
      .set({ status: 'finalized', updatedAt: sql`${value('now')}` })
      .where(eq(records.id, value('id')))
      .prepare(),
  };
});

/** The plus keeps SQLite to the index of the scope: that of the workspace would lead through all its runs. */
function inScope(task: EvidenceTask, collection?: string): SQL | undefined {
  const scope = resolveScope(task);
  if (!scope) return sql`0`;
  return and(
    eq(records.scopeId, scope.scopeId),
    collection === undefined ? undefined : eq(records.collection, collection),
    sql`+${records.workspaceId} = ${task.workspaceId}`,
  );
}

function project(fields: RecordFields, select: readonly string[] = []): RecordFields {
  if (select.length === 0) return fields;
  const isKept = (name: string) => select.includes(name) || IDENTITY_FIELDS.has(name);
  return Object.fromEntries(Object.entries(fields).filter(([name]) => isKept(name)));
}

/** The records that a run or a chat gathers, in named collections, before anything is written from them. */
export class RunStagingImpl {
  /**
   * Writes the record under its key: the fields replace those that were there, unless `merge` lays them over.
   * A finalized record stays so, unless it shows a scan's candidate and that has changed.
   * Null without a scope, and for an incognito chat, which leaves nothing on disk.
   */
  stageRecord(
    task: EvidenceTask,
    collection: string,
    key: string,
    fields: RecordFields,
    { merge = false }: { merge?: boolean } = {},
  ): { id: string; isNew: boolean } | null {
    const scope = resolveScope(task);
    if (!scope || task.incognito) return null;
    const { byKey, upsert } = statements();
    const { scopeId, scopeKind } = scope;
    const place = { workspaceId: task.workspaceId, scopeId, scopeKind, collection };
    const storedUnder = (name: string) => byKey.get({ ...place, keyHash: keyHash(name) })?.fields;
    const candidate =
      collection === RFP_COLLECTION ? rfpCandidates.project(task, key, fields, storedUnder) : undefined;
    const record = candidate ?? { key, fields: merge ? { ...storedUnder(key), ...fields } : fields };
    const row = { ...place, ...record, id: generateId(), keyHash: keyHash(record.key), now: timestamp() };
    const { id } = upsert.get(row);
    if (candidate?.isStale) getDb().update(records).set({ status: 'staged' }).where(eq(records.id, id)).run();
    return { id, isNew: id === row.id };
  }

  queryRecords(task: EvidenceTask, collection: string, where?: RecordFilter, limit?: number): StagedRecord[] {
    return this.queryRecordsPage(task, collection, { where, limit }).rows;
  }

  /** In the order of staging, unless `orderBy` names a field. `total` counts all that match. */
  queryRecordsPage(
    task: EvidenceTask,
    collection: string,
    { where, select, limit = DEFAULT_PAGE_ROWS, offset = 0, orderBy, orderDir, ids }: RecordQuery = {},
  ): { rows: StagedRecord[]; total: number; hasMore: boolean } {
    const matching = and(
      inScope(task, collection),
      ids && isAmong(records.id, ids),
      ...fieldConditions(where),
    );
    const order = orderBy ? [(orderDir === 'desc' ? desc : asc)(fieldValue(orderBy)), rowid] : stagingOrder;
    // All ids at once: the filter then reads each record's JSON once, for the count and the page together.
    const all = getDb()
      .select({ rowid })
      .from(records)
      .where(matching)
      .orderBy(...order)
      .values();
    const start = Math.max(Math.floor(offset), 0);
    const end = start + Math.min(Math.max(Math.floor(limit), 1), MAX_PAGE_ROWS);
    const rows = getDb()
      .select({ id: records.id, key: records.keyOriginal, fields: records.fields, status: records.status })
      .from(records)
      .where(inArray(rowid, all.slice(start, end).flat()))
      .orderBy(...order)
      .all()
      .map((row) => ({ ...row, fields: project(row.fields, select) }));
    return { rows, total: all.length, hasMore: end < all.length };
  }

  /** All that match, whatever their status. A score that is text counts as the number it begins with. */
  selectRecordIds(
    task: EvidenceTask,
    collection: string,
    { where, minScore, scoreField, among }: RecordPredicate,
  ): string[] {
    const score = sql`CAST(${fieldValue(scoreField?.trim() || 'score')} AS REAL)`;
    return getDb()
      .select({ id: records.id })
      .from(records)
      .where(
        and(
          inScope(task, collection),
          among && or(isAmong(records.id, among), isAmong(records.keyOriginal, among)),
          Number.isFinite(minScore) ? sql`${score} >= ${minScore}` : undefined,
          ...fieldConditions(where),
        ),
      )
      .orderBy(...stagingOrder)
      .all()
      .map(({ id }) => id);
  }

  /** Records are named by id or by key. `rows` also holds those that were finalized before. */
  finalizeRecords(
    task: EvidenceTask,
    collection: string,
    ids: readonly string[],
    stream?: string,
  ): { finalized: number; promoted: number; rows: (FinalizedRecord & { status: 'finalized' })[] } {
    const scope = resolveScope(task);
    if (!scope) return { finalized: 0, promoted: 0, rows: [] };
    const { byId, byKey, finalize } = statements();
    const place = { workspaceId: task.workspaceId, scopeId: scope.scopeId, collection };
    const withKey = (key: string | undefined) =>
      key === undefined ? undefined : byKey.get({ ...place, keyHash: keyHash(key) });
    const ofCandidate = (name: string) =>
      collection === RFP_COLLECTION ? withKey(rfpCandidates.resolve(task, name)?.key) : undefined;
    const found = ids.flatMap(
      (name) => byId.get({ ...place, id: name }) ?? withKey(name) ?? ofCandidate(name) ?? [],
    );
    const named = [...new Map(found.map((row) => [row.id, row])).values()];
    const fresh = named.filter(({ status }) => status !== 'finalized');
    return getDb().transaction(() => {
      const now = timestamp();
      for (const { id } of fresh) finalize.run({ id, now });
      return {
        finalized: fresh.length,
        promoted: this.promoteSeenKeys(task, stream, named),
        rows: named.map(({ id, keyOriginal, fields }) => ({ id, keyOriginal, fields, status: 'finalized' })),
      };
    });
  }

  /** Says how many of them are new in the stream. */
  promoteSeenKeys(
    task: EvidenceTask & Pick<AgentTask, 'compiledSteps'>,
    stream: string | undefined,
    rows: readonly Pick<FinalizedRecord, 'keyOriginal' | 'fields'>[],
  ): number {
    if (!stream) return 0;
    // A watcher compares them with what it finds next time.
    const isWatched = Boolean(plannedChangesIn(task, stream)?.length);
    return rows.filter(({ keyOriginal, fields }) =>
      meetKey(task, stream, keyOriginal, isWatched ? fields : undefined),
    ).length;
  }

  /** In the order of staging; of every collection for "*". */
  listFinalized(scopeId: string, collection = '*'): FinalizedRecord[] {
    const ofCollection = collection === '*' ? undefined : eq(records.collection, collection);
    return getDb()
      .select({ id: records.id, keyOriginal: records.keyOriginal, fields: records.fields })
      .from(records)
      .where(and(eq(records.scopeId, scopeId), ofCollection, eq(records.status, 'finalized')))
      .orderBy(...stagingOrder)
      .all();
  }

  /** The one that was written last comes first. */
  listCollections(task: EvidenceTask): CollectionSummary[] {
    const lastUpdatedAt = sql<string>`${max(records.updatedAt)}`;
    return getDb()
      .select({
        collection: records.collection,
        count: count(),
        finalizedCount: sql<number>`sum(${records.status} = 'finalized')`,
        lastUpdatedAt,
        // Beside max(), SQLite takes a plain column from the row that holds the maximum.
        fields: records.fields,
      })
      .from(records)
      .where(inScope(task))
      .groupBy(records.collection)
      .orderBy(desc(lastUpdatedAt))
      .all()
      .map(({ fields, ...summary }) => ({ ...summary, sampleFields: Object.keys(fields) }));
  }

  getStagedInventory(task: EvidenceTask): { collections: CollectionSummary[]; evidenceCount: number } {
    return { collections: this.listCollections(task), evidenceCount: runWorkbench.listEvidence(task).length };
  }

  /** For whoever deletes runs: their records go with them. Joins the caller's transaction. */
  deleteRecords(scopeIds: readonly string[]): void {
    for (const scopeId of scopeIds) getDb().delete(records).where(eq(records.scopeId, scopeId)).run();
  }

  /** Deletes the records that were not written for so many days, finalized or not, and says how many. */
  gcRunStaging(ttlDays = configuredTtlDays()): number {
    const cutoff = timestamp(Date.now() - ttlDays * DAY_MS);
    const deleted = getDb()
      .delete(records)
      .where(and(inArray(records.scopeKind, ['run', 'session']), lt(records.updatedAt, cutoff)))
      .run().changes;
    if (deleted > 0) log.info({ deleted, ttlDays }, 'Staged records GC completed');
    return deleted;
  }
}

function configuredTtlDays(): number {
  const days = Number(process.env.STAGED_RECORDS_TTL_DAYS);
  return days > 0 ? days : DEFAULT_TTL_DAYS;
}

export const runStaging = new RunStagingImpl();
