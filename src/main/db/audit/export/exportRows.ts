/*
 * Reads what an export needs from one workspace and period, as asynchronous streams of portions of
 * at most 100 rows. Audit events come through the chain's reader and are filtered by time; runs,
 * commands and repair events come straight from SQL iterators. Pauses between portions let other
 * work of the process run.
 */
import type { Database } from 'better-sqlite3';
import { createLogger } from '#main/log/index.ts';
import { createPauses, readEvents } from '../chain/readEvents.ts';
import { HASHED_COLUMNS, toHex } from '../chain/rowHash.ts';

const log = createLogger('audit-export');

export interface ExportPeriod {
  workspaceId: string;
  /** The first and the last time that count, compared as text. */
  from: string;
  /**
   * Both ends are included. They need the same UTC form as the stored times:
   * '2026-01-01T02:00:00+02:00' would sort after '2026-01-01T00:30:00.000Z' although it is
   * earlier.
   */
  to: string;
}

const OCCURRED_AT = HASHED_COLUMNS.indexOf('occurred_at');

/** The audit events of a period in the order of the chain, each as its columns with hashes as text. */
export async function* auditEventsOf(
  sqlite: Database,
  { workspaceId, from, to }: ExportPeriod,
): AsyncGenerator<Record<string, unknown>[]> {
  // Events may bring their own `occurred_at`, so times need not rise with `seq`. These bounds only
  // enclose the matches: with matches at 4 and 9, events 4 to 9 are read and the filter drops
  // those outside the period.
  const bounds = sqlite
    .prepare(
      `SELECT min(seq) AS "from", max(seq) AS "to" FROM audit.audit_events
       WHERE workspace_id = ? AND occurred_at BETWEEN ? AND ?`,
    )
    .get(workspaceId, from, to) as { from: number | null; to: number | null };
  // Without a match, `min` and `max` give null.
  if (bounds.from === null || bounds.to === null) return;
  for await (const events of readEvents(sqlite, workspaceId, { from: bounds.from, to: bounds.to })) {
    // A portion may be empty once it is filtered.
    yield events
      .filter(({ values }) => {
        const occurredAt = String(values[OCCURRED_AT]);
        return occurredAt >= from && occurredAt <= to;
      })
      .map(({ values, hash }) => {
        const columns = HASHED_COLUMNS.map((column, index): [string, unknown] => [column, values[index]]);
        columns.push(['hash', hash]);
        return Object.fromEntries(
          columns.map(([column, value]) => [column, value instanceof Uint8Array ? toHex(value) : value]),
        );
      });
  }
}

/**
 * `rowid` settles the order of runs that started at the same time.
 */
const RUNS = `
  SELECT id, workspace_id, playbook_id, playbook_name, playbook_version, agent_id, agent_name, agent_version,
    model, status, mode, start_time, end_time, cost, error, approval_policy
  FROM workflow_runs
  WHERE workspace_id = ? AND start_time BETWEEN ? AND ? ORDER BY start_time, rowid`;

/**
 * The period applies to the command's own time, so its run may have started earlier.
 */
const RUN_COMMANDS = `
  SELECT command.id, command.run_id, command.step_id, command.type, command.created_at, command.consumed_at,
    command.command_seq
  FROM run_commands AS command JOIN workflow_runs AS run ON run.id = command.run_id
  WHERE run.workspace_id = ? AND command.created_at BETWEEN ? AND ? ORDER BY command.created_at, command.rowid`;

const REPAIR_EVENTS = `
  SELECT * FROM repair_events
  WHERE workspace_id = ? AND started_at BETWEEN ? AND ? ORDER BY started_at, rowid`;

export type Rows = AsyncIterable<unknown[]>;

const rowsOf =
  (sql: string) =>
  (sqlite: Database, { workspaceId, from, to }: ExportPeriod): Rows =>
    inPortions(sqlite.prepare(sql).iterate(workspaceId, from, to));

export const runsOf = rowsOf(RUNS);
export const runCommandsOf = rowsOf(RUN_COMMANDS);

/** None when they cannot be read: the rest of the evidence does not depend on them. */
export function repairEventsOf(sqlite: Database, period: ExportPeriod): Rows {
  try {
    return rowsOf(REPAIR_EVENTS)(sqlite, period);
  } catch (err) {
    log.warn({ err }, 'The repair events could not be read for the export');
    // An empty stream spares the consumer a special case.
    return inPortions([]);
  }
}

async function* inPortions(rows: Iterable<unknown>): AsyncGenerator<unknown[]> {
  const pause = createPauses();
  let portion: unknown[] = [];
  for (const row of rows) {
    // `push` returns the new length, so the hundredth row completes a portion: 250 rows come as
    // 100, 100 and 50.
    if (portion.push(row) < 100) continue;
    yield portion;
    // A new array, because the consumer may still hold the one it was given.
    portion = [];
    await pause();
  }
  if (portion.length > 0) yield portion;
}
