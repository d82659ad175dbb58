/*
 * Declares the tables that follow a scan from its request to what was found and how it was judged.
 * A scan is split into tasks, tasks log their source calls and sightings, sightings can be tied to
 * a candidate, and assessments build up for each candidate. The links are plain text ids without
 * foreign keys, so the writing code must keep them valid and clean up after a delete. Tasks
 * without a `source_role` are unique by channel, the others by role. The publication index checks
 * `json_valid` first because `->>` raises an error on malformed JSON; a query must repeat that
 * same CASE expression to use the index.
 */
import { sql } from 'drizzle-orm';
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { jsonList, jsonRecord, time } from './columns.ts';

/**
 * Types one entry of a task's `sourceReceipts`, the one list here that is given an element type.
 * It exists at compile time and checks nothing when a row is read: each field arrives as
 * `unknown`, so a reader has to narrow it before use, and a missing key reads as undefined without
 * a type error.
 */
type Json = Record<string, unknown>;

/** One search of the public-bid sources. */
export const rfpScans = sqliteTable(
  'rfp_scans',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    requestKey: text('request_key').notNull(),
    /** What the scan looks for; never changed once it is written. */
    profile: jsonRecord('profile').notNull(),
    lifecycle: text('lifecycle')
      .$type<'queued' | 'running' | 'waiting' | 'completed' | 'failed' | 'cancelled'>()
      .notNull(),
    report: jsonRecord('report'),
    createdAt: time('created_at').notNull(),
    finishedAt: time('finished_at'),
  },
  (table) => [
    uniqueIndex('uniq_rfp_scan_request').on(table.workspaceId, table.requestKey),
    index('idx_rfp_scans_workspace').on(table.workspaceId, table.createdAt),
  ],
);

/** One source that a scan searches, in a run of its own. */
export const rfpScanTasks = sqliteTable(
  'rfp_scan_tasks',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: text('scan_id').notNull(),
    channel: text('channel').$type<'federal' | 'sled'>().notNull(),
    expectedSources: jsonList('expected_sources').notNull().default([]),
    playbookId: text('playbook_id'),
    reservedRunId: text('reserved_run_id').notNull(),
    runId: text('run_id'),
    status: text('status')
      .$type<
        | 'reserved'
        | 'preparing'
        | 'queued'
        | 'running'
        | 'waiting'
        | 'completed'
        | 'failed'
        | 'cancelled'
        | 'interrupted'
      >()
      .notNull(),
    error: text('error'),
    sourceReceipts: jsonList<Json>('source_receipts').notNull().default([]),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
    /** What the task searches; null on older ones, whose `expectedSources` tell. */
    sourceRole: text('source_role'),
  },
  (table) => [
    uniqueIndex('uniq_rfp_scan_task_legacy_attempt')
      .on(table.scanId, table.channel)
      .where(sql`source_role IS NULL`),
    uniqueIndex('uniq_rfp_scan_task_source_attempt')
      .on(table.scanId, table.sourceRole)
      .where(sql`source_role IS NOT NULL`),
    index('idx_rfp_scan_tasks_scan').on(table.scanId),
    index('idx_rfp_scan_tasks_run').on(table.runId),
  ],
);

/** Written before the call, so that an interrupted one is known. */
export const rfpScanSourceCalls = sqliteTable(
  'rfp_scan_source_calls',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: text('scan_id').notNull(),
    taskId: text('task_id').notNull(),
    runId: text('run_id'),
    toolName: text('tool_name').notNull(),
    workUnitKey: text('work_unit_key').notNull(),
    attempt: integer('attempt').notNull(),
    sources: jsonList('sources').notNull().default([]),
    status: text('status').$type<'planned' | 'succeeded' | 'partial' | 'failed'>().notNull(),
    errorCode: text('error_code'),
    resultMeta: jsonRecord('result_meta'),
    createdAt: time('created_at').notNull(),
    finishedAt: time('finished_at'),
  },
  (table) => [
    index('idx_rfp_source_calls_unit').on(table.taskId, table.toolName, table.workUnitKey, table.attempt),
    index('idx_rfp_source_calls_status').on(table.workspaceId, table.status),
  ],
);

/** The lasting identity of a record that a source lists, whichever scan finds it. */
export const rfpIdentityAliases = sqliteTable(
  'rfp_identity_aliases',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    sourceId: text('source_id').notNull(),
    externalId: text('external_id').notNull(),
    canonicalKey: text('canonical_key').notNull(),
    fieldsJson: jsonRecord('fields_json').notNull(),
    contentHash: text('content_hash').notNull(),
    revision: integer('revision').notNull(),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_rfp_alias_source').on(table.workspaceId, table.sourceId, table.externalId),
    uniqueIndex('uniq_rfp_alias_canonical').on(table.workspaceId, table.canonicalKey),
  ],
);

/**
 * Holds one row for each canonical key within a scan, whatever the number of sightings: three
 * observations of the same record can share one candidate through their `candidateId`. The key is
 * unique by scan and not by workspace, unlike in `rfpIdentityAliases`. So if scans A and B both
 * find key K in one workspace, there are two candidate rows but a single alias row. `disposition`
 * has no default, so an insert must state it, even for `unprocessed`. Assessments carry a source
 * revision and profile hash of their own, which can be compared with `revision` and `profileHash`
 * here after the candidate has changed.
 */
export const rfpScanCandidates = sqliteTable(
  'rfp_scan_candidates',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: text('scan_id').notNull(),
    canonicalKey: text('canonical_key').notNull(),
    fieldsJson: jsonRecord('fields_json').notNull(),
    contentHash: text('content_hash').notNull(),
    profileHash: text('profile_hash').notNull(),
    revision: integer('revision').notNull(),
    disposition: text('disposition')
      .$type<
        | 'unprocessed'
        | 'needs_review'
        | 'rejected'
        | 'published_new'
        | 'published_updated'
        | 'existing'
        | 'publication_failed'
      >()
      .notNull(),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [uniqueIndex('uniq_rfp_candidate_key').on(table.scanId, table.canonicalKey)],
);

/** One sighting of a record by a task. */
export const rfpScanObservations = sqliteTable(
  'rfp_scan_observations',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: text('scan_id').notNull(),
    taskId: text('task_id').notNull(),
    sourceId: text('source_id').notNull(),
    externalId: text('external_id').notNull(),
    fieldsJson: jsonRecord('fields_json').notNull(),
    candidateId: text('candidate_id'),
  },
  (table) => [
    index('idx_rfp_observations_scan').on(table.scanId, table.taskId),
    index('idx_rfp_observations_candidate').on(table.candidateId),
  ],
);

/** What was made of a candidate. Rows are only ever added. */
export const rfpScanAssessments = sqliteTable(
  'rfp_scan_assessments',
  {
    id: text('id').primaryKey(),
    /** Counts up for each candidate; the highest is the latest. */
    ordinal: integer('ordinal').notNull(),
    workspaceId: text('workspace_id').notNull(),
    scanId: text('scan_id').notNull(),
    candidateId: text('candidate_id').notNull(),
    runId: text('run_id'),
    sourceRevision: integer('source_revision').notNull(),
    profileHash: text('profile_hash').notNull(),
    policyVersion: text('policy_version').notNull(),
    judgmentJson: jsonRecord('judgment_json'),
    resultJson: jsonRecord('result_json').notNull(),
    createdAt: time('created_at').notNull(),
    assessmentFormatVersion: text('assessment_format_version'),
    /** Of what the judgment was made from; another hash makes it out of date. */
    inputManifestHash: text('input_manifest_hash'),
  },
  (table) => [
    uniqueIndex('uniq_rfp_assessment_ordinal').on(table.candidateId, table.ordinal),
    index('idx_rfp_assessments_publication').on(
      table.workspaceId,
      sql`CASE WHEN json_valid(result_json) THEN result_json ->> '$.publicationKey' END`,
      table.createdAt,
    ),
    index('idx_rfp_assessments_workspace').on(table.workspaceId, table.createdAt),
  ],
);

/**
 * Keeps a set of fields under a scan without tying it to a task, a source or a candidate. Nothing
 * but the id is unique, so inserting the same fields twice for one scan gives two rows, and a
 * caller that retries must reuse the id or check first. The index covers the workspace alone: a
 * lookup by `scanId` should also filter on `workspaceId`, or SQLite has no index to narrow the
 * search and reads the whole table. There is a creation time but no update time, so a changed row
 * would not show when it was changed.
 */
export const rfpScanRecords = sqliteTable(
  'rfp_scan_records',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    scanId: text('scan_id').notNull(),
    fieldsJson: jsonRecord('fields_json').notNull(),
    createdAt: time('created_at').notNull(),
  },
  (table) => [index('idx_rfp_scan_records_workspace').on(table.workspaceId)],
);
