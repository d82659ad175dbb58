import { createLogger } from '#main/log/index.ts';
import { openAuditLog } from '../audit/openAuditLog.ts';
import type { DatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { migrateOldRows } from '../dataMigrations/migrateOldRows.ts';
import { retirePackRecordsStore } from '../dataMigrations/packRecords.ts';
import { runSeeds } from '../seeds/runSeeds.ts';
import { ensureDefaultWorkspace } from './ensureDefaultWorkspace.ts';
import { fixupPendingAlterColumns } from './fixupPendingAlterColumns.ts';
import { reconcileBranchReducerMigration } from './reconcileBranchReducerMigration.ts';
import { checkRfpEmailSchema } from './rfpEmailSchema.ts';

const log = createLogger('database');

/** What the steps of an opening work on. `getDb()` gives them the same connection. */
export interface Opening extends DatabaseConnection {
  dbPath: string;
  appVersion: string;
  migrationsFolder: string;
}

export interface OpenStep {
  name: string;
  run: (opening: Opening) => void;
  /** Stops the opening when it fails. Any other step's failure is logged, and the opening goes on. */
  required?: true;
}

/** Repairs that the migrations rely on, in order. */
export const stepsBeforeMigrations: readonly OpenStep[] = [
  { name: 'columns without their migration', run: fixupPendingAlterColumns, required: true },
  { name: 'reducer tables without their migration', run: reconcileBranchReducerMigration, required: true },
];

/** What follows once the schema is current, in order. */
export const stepsAfterMigrations: readonly OpenStep[] = [
  // First, so that the others can write settings and events.
  { name: 'the audit log', run: openAuditLog },
  { name: 'the default workspace', run: ensureDefaultWorkspace },
  { name: 'the check of the RFP e-mail tables', run: checkRfpEmailSchema },
  { name: 'the seeds', run: runSeeds },
  { name: 'the old table of pack records', run: retirePackRecordsStore, required: true },
  { name: 'rows of older versions', run: migrateOldRows },
];

export function runSteps(steps: readonly OpenStep[], opening: Opening): void {
  for (const { name, run, required } of steps) {
    try {
      run(opening);
    } catch (err) {
      if (required) throw err;
      log.error({ err, step: name }, 'A step of opening the database failed; the opening goes on without it');
    }
  }
}
