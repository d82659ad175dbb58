import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { appliedMigrations, applyMigrations, readMigrations, recordMigration } from '../migrator.ts';
import { hasColumn, hasObject } from './catalogue.ts';
import type { Opening } from './steps.ts';

const log = createLogger('database');

/** The `folderMillis` of the migration that creates the tables of the RFP scan reducer. */
const REDUCER_MIGRATION = 1790843000001;

const TABLES = ['rfp_scan_reductions', 'rfp_scan_selection_items', 'rfp_scan_budget_reservations'];
const INDEXES = [
  'uniq_rfp_scan_task_legacy_attempt',
  'uniq_rfp_scan_task_source_attempt',
  'uniq_rfp_reduction_attempt',
  'uniq_rfp_reduction_reserved_run',
  'uniq_rfp_reduction_run',
  'uniq_rfp_reduction_active',
  'idx_rfp_reduction_workspace_scan',
  'uniq_rfp_selection_item',
  'idx_rfp_selection_candidate',
  'uniq_rfp_budget_request',
  'idx_rfp_budget_scan',
];
const COLUMNS = [
  ['rfp_scan_tasks', 'source_role'],
  ['rfp_scan_assessments', 'assessment_format_version'],
  ['rfp_scan_assessments', 'input_manifest_hash'],
] as const;

/**
 * Builds from before the reducer was released created its tables without recording the migration.
 * Records it for their databases, so that the migrator does not create the tables a second time.
 */
export function reconcileBranchReducerMigration({
  sqlite,
  migrationsFolder,
}: Pick<Opening, 'sqlite' | 'migrationsFolder'>): void {
  if (!hasObject(sqlite, 'table', 'rfp_scan_reductions')) return;
  if (appliedMigrations(sqlite).has(REDUCER_MIGRATION)) return;

  const migrations = readMigrations(migrationsFolder);
  const reducer = migrations.find(({ folderMillis }) => folderMillis === REDUCER_MIGRATION);
  if (!reducer) throw new Error('RFP reducer migration is missing from the migration journal');

  try {
    applyMigrations(
      sqlite,
      migrations.filter(({ folderMillis }) => folderMillis < REDUCER_MIGRATION),
    );
  } catch (err) {
    // The migrator comes next, meets the same failure and goes back to the backup.
    log.warn({ err }, 'A migration before the RFP reducer failed; leaving it to the migrator');
    return;
  }
  if (!isComplete(sqlite)) {
    throw new Error(
      'Unreleased RFP reducer schema is incomplete; restore this profile from its pre-upgrade backup',
    );
  }
  recordMigration(sqlite, REDUCER_MIGRATION, reducer.hash);
}

const isComplete = (sqlite: Database): boolean =>
  TABLES.every((table) => hasObject(sqlite, 'table', table)) &&
  INDEXES.every((index) => hasObject(sqlite, 'index', index)) &&
  COLUMNS.every(([table, column]) => hasColumn(sqlite, table, column));
