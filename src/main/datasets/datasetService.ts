/*
 * Looks up, queries, checks, lists and removes stored datasets for the main process. A method
 * first resolves the id to its metadata record, then gives the record's storage path to an engine
 * job, so no SQL on the data runs in this module. Ids that come with a context pass the workspace
 * check. Queries, validations, promotions and exports leave a lineage entry once they have
 * succeeded. The service has no fields: its state is in the dataset records and the files they
 * point to.
 */
import { z } from 'zod';
import { getDb, timestamp } from '#main/db/index.ts';
import { isIncognitoChat, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  type DatasetMetadata,
  type DatasetRow,
  DatasetRowSchema,
  type ValidationReport,
  ValidationReportSchema,
  type ValidationRule,
} from '#shared/schemas/dataset.ts';
import type { DatasetContext } from './datasetContext.ts';
import {
  appendLineage,
  findDataset,
  listDatasets,
  listExpired,
  listPassing,
  summarizeLineage,
  updateDataset,
} from './datasetRecords.ts';
import { importDataset, type ImportInput } from './importDataset.ts';
import { DATASET_LIMITS, LONG_JOB_TIMEOUT_MS } from './limits.ts';
import { datasetSummary } from './profileText.ts';
import { profileAnew } from './profileAnew.ts';
import { runEngineJob } from './runEngineJob.ts';
import { deleteDatasetFile, whileReading } from './sidecarFiles.ts';
import { planQuery, type QueryForm } from './sql/planQuery.ts';

const log = createLogger('datasets');

const DAY_MS = 24 * 60 * 60_000;
const LINEAGE_SQL_CHARS = 500;
const PAGE_ROWS = 2500;
const LISTED_BY_DEFAULT = 8;
const LISTED_AT_MOST = 20;

/**
 * Read anew at each call. Unset, non-numeric and 0 all fall back to the default, so 0 does not
 * switch expiry off.
 */
const ttlDays = (): number => Number(process.env.DATASET_TTL_DAYS) || DATASET_LIMITS.RUN_TTL_DAYS;

interface Stoppable {
  signal?: AbortSignal | undefined;
}

/**
 * Rounds down before clamping: between(1, 2.9, 20) is 2, while 0 becomes 1 and 500 becomes 20.
 */
const between = (least: number, value: number, most: number) =>
  Math.max(least, Math.min(Math.floor(value), most));

function requireDataset(datasetId: string): DatasetMetadata {
  const dataset = findDataset(datasetId);
  if (!dataset) throw new ServiceError('NOT_FOUND', `Dataset not found: ${datasetId}`);
  return dataset;
}

/** For every id that a model gave. One of another workspace is told from a missing one by nothing. */
export function requireInWorkspace(workspaceId: string, datasetId: string): DatasetMetadata {
  const dataset = findDataset(datasetId);
  if (dataset?.workspaceId === workspaceId) return dataset;
  throw new ServiceError('NOT_FOUND', 'Dataset not found in this project');
}

/** Failures carry a sentence for the agent. What takes a bare id leaves comparing workspaces to its caller. */
class DatasetServiceImpl {
  importDataset(context: DatasetContext, input: ImportInput) {
    return importDataset(context, input);
  }

  async describe(datasetId: string, options: Stoppable & { refreshProfile?: boolean | undefined } = {}) {
    if (options.refreshProfile) {
      // The id is resolved before profiling starts, so an unknown one fails without an engine job.
      updateDataset(datasetId, await profileAnew(requireDataset(datasetId), options.signal));
    }
    // Read after the update, so that a refreshed profile is the one returned.
    const dataset = requireDataset(datasetId);
    const { name, schema, profile } = dataset;
    return {
      datasetId,
      name,
      rowCount: profile.rowCount,
      schema,
      profile,
      lineageSummary: summarizeLineage(datasetId),
      promptSummary: datasetSummary(dataset),
    };
  }

  /** Fails with an `UnknownColumnError` for a statement that names a column which the stored profile lacks. */
  async query(context: DatasetContext, input: QueryForm & { datasetId: string; limit?: number | undefined }) {
    const { QUERY_ROW_CAP, STATEMENT_TIMEOUT_SECONDS } = DATASET_LIMITS;
    const { id, profile, storagePath } = requireInWorkspace(context.workspaceId, input.datasetId);
    const limit = between(1, input.limit ?? QUERY_ROW_CAP, QUERY_ROW_CAP);
    // One row more tells whether there were more.
    const mostRows = limit + 1;
    // The plan is made with the raised count, as is the job below, since either one capping at the
    // limit itself would hide the extra row.
    const { statement, referencedColumns } = planQuery(input, profile, mostRows);
    const found = await whileReading([storagePath], () =>
      runEngineJob({ kind: 'query', storagePath, statement, mostRows }, z.array(DatasetRowSchema), {
        timeoutMs: STATEMENT_TIMEOUT_SECONDS * 1000,
        signal: context.signal,
      }),
    );
    const rows = found.slice(0, limit);
    // With a limit of 3, four rows are asked for: four found give three rows and truncated true,
    // three found give truncated false.
    const outcome = { rowCount: rows.length, truncated: found.length > limit };
    const { runId, sessionId } = context;
    const asked = { sql: input.sql?.trim().slice(0, LINEAGE_SQL_CHARS) || undefined, sessionId };
    // For an incognito chat the entry has only the counts, without the statement and the session
    // id. Elsewhere a blank statement is stored as undefined and a long one is cut.
    appendLineage(id, {
      op: 'query',
      runId,
      detailsJson: { ...outcome, ...(!isIncognitoChat(sessionId) && asked) },
    });
    const { fileWarnings: warnings = [] } = profile;
    return { rows, ...outcome, referencedColumns, ...(warnings.length > 0 && { warnings }) };
  }

  /** The table's first rows, beyond the cap of a query. They come in pages, since one answer is limited in size. */
  async readRows(context: DatasetContext, datasetId: string, most: number) {
    const { storagePath } = requireInWorkspace(context.workspaceId, datasetId);
    // The timeout holds for one page, not for the whole read.
    const limits = { timeoutMs: DATASET_LIMITS.STATEMENT_TIMEOUT_SECONDS * 1000, signal: context.signal };
    return whileReading([storagePath], async () => {
      const rows: DatasetRow[] = [];
      for (;;) {
        // One row more tells whether there are more.
        const wanted = Math.min(PAGE_ROWS, most - rows.length);
        // For most = 6000 the pages want 2500, 2500 and 1000 rows at offsets 0, 2500 and 5000. The
        // extra row of a page is dropped and read again as the first of the next, because the
        // offset counts only the rows kept.
        const statement = `SELECT * FROM data LIMIT ${wanted + 1} OFFSET ${rows.length}`;
        const job = { kind: 'query', storagePath, statement, mostRows: wanted + 1 } as const;
        const page = await runEngineJob(job, z.array(DatasetRowSchema), limits);
        rows.push(...page.slice(0, wanted));
        const truncated = page.length > wanted;
        // Ends when the table is exhausted or the count is reached. With most = 0 one row is still
        // fetched, which tells whether the table is empty.
        if (!truncated || rows.length === most) return { rows, truncated };
      }
    });
  }

  async validate(
    { datasetId, rules }: { datasetId: string; rules: ValidationRule[] },
    { signal }: Stoppable = {},
  ): Promise<ValidationReport> {
    const { workspaceId, storagePath, profile } = requireDataset(datasetId);
    const targets: Record<string, string> = {};
    for (const rule of rules) {
      if (rule.kind !== 'foreign_key_dataset') continue;
      const target = findDataset(rule.targetDatasetId);
      // A missing target fails just as one of another workspace does, before any job starts.
      if (target?.workspaceId !== workspaceId) throw new Error('Validation target not found in this project');
      // Keyed by id, so several rules on one target share an entry.
      targets[target.id] = target.storagePath;
    }
    const report = await whileReading([storagePath, ...Object.values(targets)], () =>
      runEngineJob({ kind: 'validate', storagePath, rules, profile, targets }, ValidationReportSchema, {
        timeoutMs: LONG_JOB_TIMEOUT_MS,
        signal,
      }),
    );
    const { passed, failed, issues } = report;
    // Rules that fail are a normal result and are recorded here; a job that throws leaves no
    // entry. Only the number of issues is kept, not their content.
    appendLineage(datasetId, { op: 'validate', detailsJson: { passed, failed, issueCount: issues.length } });
    return report;
  }

  /** From then on the whole workspace sees it, and it never expires. */
  async promote(datasetId: string): Promise<DatasetMetadata> {
    const now = timestamp();
    // The new scope and its lineage entry are stored together or not at all. The callback must
    // stay free of awaits, which is why the time is taken before it.
    return getDb().transaction(() => {
      updateDataset(datasetId, {
        scopeKind: 'workspace',
        scopeId: null,
        status: 'promoted',
        promotedAt: now,
        updatedAt: now,
      });
      const promoted = requireDataset(datasetId);
      appendLineage(datasetId, { op: 'promote' });
      return promoted;
    });
  }

  /** Those that a run or a chat sees, among the workspace's newest. */
  listForContext(
    workspaceId: string,
    options: Pick<DatasetContext, 'runId' | 'sessionId'> & { limit?: number | undefined } = {},
  ): DatasetMetadata[] {
    const limit = between(1, options.limit ?? LISTED_BY_DEFAULT, LISTED_AT_MOST);
    const ownIds = { run: options.runId, session: options.sessionId };
    // Twice the limit is fetched, 16 for the default of 8, because the filter then drops what
    // belongs to other runs and chats. The answer can still be shorter than the limit. Without a
    // run or session id, the own id is undefined and matches no stored scope.
    return listDatasets(workspaceId, limit * 2)
      .filter(({ scopeKind, scopeId }) => scopeKind === 'workspace' || scopeId === ownIds[scopeKind])
      .slice(0, limit);
  }

  listAllInWorkspace(workspaceId: string): DatasetMetadata[] {
    return listDatasets(workspaceId);
  }

  /** When each dataset that nobody has kept will go by itself, by its id. */
  listExpiries(workspaceId: string): Map<string, string> {
    // Counted from the last update, with the same number of days that gc takes by default; a gc
    // call with another number does not follow these times.
    const goesAt = ({ updatedAt }: DatasetMetadata) => timestamp(Date.parse(updatedAt) + ttlDays() * DAY_MS);
    return new Map(listPassing(workspaceId).map((dataset) => [dataset.id, goesAt(dataset)]));
  }

  getMetadata(datasetId: string): DatasetMetadata | null {
    return findDataset(datasetId);
  }

  recordExport(
    datasetId: string,
    written: {
      runId?: string | undefined;
      artifactId: string;
      filePath: string;
      byteSize: number;
      sheetCount: number;
    },
  ): void {
    // The path becomes the entry's source and the run id its own field; artifact id, size and
    // sheet count remain as details.
    const { runId, filePath, ...detailsJson } = written;
    appendLineage(datasetId, { op: 'export', sourceRef: filePath, runId, detailsJson });
  }

  dropDataset(datasetId: string): boolean {
    const dataset = findDataset(datasetId);
    if (!dataset) return false;
    // Marked before the file goes: a failure between the two leaves a leftover file, not a live
    // record whose data is gone.
    updateDataset(datasetId, { status: 'deleted' });
    deleteDatasetFile(dataset.storagePath);
    return true;
  }

  /** Drops the datasets of runs and chats that have not changed for so long. Answers how many. */
  gc(days = ttlDays()): number {
    const expired = listExpired(new Date(Date.now() - days * DAY_MS).toISOString());
    // One after the other, so an error stops the loop and leaves the remaining ones as they were.
    for (const { id } of expired) this.dropDataset(id);
    if (expired.length > 0) log.info({ removed: expired.length, ttlDays: days }, 'Datasets GC completed');
    return expired.length;
  }
}

export const datasetService = new DatasetServiceImpl();
