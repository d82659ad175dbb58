/*
 * Keeps a log of calls per connection in the database, and reads it back as totals or as a list.
 * Writing swallows its own failures, so that logging cannot break the call it describes, while the
 * two readers let database errors through. Pruning removes rows past the retention time in batches
 * and gives way to other work between them.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { count, desc, eq, lt, sql } from 'drizzle-orm';
import { connectionLogs, getDb, isDbAvailable, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { redactSecrets } from './errors/redactSecrets.ts';
import {
  CALL_LOG_PRUNE_BATCH,
  CALL_LOG_PRUNE_PERIOD_MS,
  CALL_LOG_RETENTION_MS,
  MAX_STORED_ERROR,
} from './limits.ts';

const log = createLogger('connection-log');

/** One row for a call of a connection. Never fails. */
export function logConnectionEvent(
  connectionId: string,
  method: string,
  latencyMs: number,
  error?: string,
): void {
  try {
    // A success stores null and not an empty string, because `getConnectionCallStats` counts the
    // rows whose error is not null.
    getDb()
      .insert(connectionLogs)
      .values({
        id: generateId(),
        connectionId,
        timestamp: timestamp(),
        method,
        latencyMs: Math.round(latencyMs),
        error: error === undefined ? null : redactSecrets(error.slice(0, MAX_STORED_ERROR)),
      })
      .run();
  } catch (err) {
    // Logged at debug level and not thrown: `callToolDetailed` calls this while it finishes a
    // call, and an exception here would replace that call's outcome.
    log.debug({ err, connectionId }, 'Connection event was not logged');
  }
}

export interface ConnectionCallStats {
  totalCalls: number;
  errors: number;
  /** Rounded; 0 without calls. */
  avgLatencyMs: number;
}

export function getConnectionCallStats(connectionId: string): ConnectionCallStats {
  // Counting a column skips nulls, so `errors` is the number of failed calls. Latencies of 10, 20
  // and 31 average 20.33 and give 20; without rows the average is null, which `coalesce` turns
  // into 0.
  const row = getDb()
    .select({
      totalCalls: count(),
      errors: count(connectionLogs.error),
      avgLatencyMs: sql<number>`coalesce(round(avg(${connectionLogs.latencyMs})), 0)`,
    })
    .from(connectionLogs)
    .where(eq(connectionLogs.connectionId, connectionId))
    .get();
  return row ?? { totalCalls: 0, errors: 0, avgLatencyMs: 0 };
}

export type ConnectionCall = Pick<
  typeof connectionLogs.$inferSelect,
  'id' | 'timestamp' | 'method' | 'latencyMs' | 'error'
>;

/** The newest comes first. */
export function listConnectionCalls(connectionId: string, limit: number): ConnectionCall[] {
  // The column is renamed because `timestamp` is also the imported function.
  const { id, timestamp: calledAt, method, latencyMs, error } = connectionLogs;
  return getDb()
    .select({ id, timestamp: calledAt, method, latencyMs, error })
    .from(connectionLogs)
    .where(eq(connectionLogs.connectionId, connectionId))
    .orderBy(desc(calledAt))
    .limit(limit)
    .all();
}

/**
 * Makes the first prune of a process pass the period check, whatever the clock says.
 */
let lastPruned = -Infinity;

/** Drops old rows, at most once an hour and a few thousand at a time. */
export async function pruneConnectionLogs(now: number = Date.now()): Promise<void> {
  if (now - lastPruned < CALL_LOG_PRUNE_PERIOD_MS || !isDbAvailable()) return;
  // Set before the first wait, so a second call that arrives during a long prune returns at once.
  lastPruned = now;
  const { id, timestamp: loggedAt } = connectionLogs;
  const oldest = timestamp(now - CALL_LOG_RETENTION_MS);
  for (;;) {
    // Asked again in each round, since the database may have been closed during the wait.
    if (!isDbAvailable()) return;
    // Not run by itself: it becomes the subquery that limits how many rows one delete takes.
    const batch = getDb()
      .select({ id })
      .from(connectionLogs)
      .where(lt(loggedAt, oldest))
      .limit(CALL_LOG_PRUNE_BATCH);
    const { changes } = getDb()
      .delete(connectionLogs)
      .where(sql`${id} in ${batch}`)
      .run();
    // A batch that is not full means that no old rows are left. If exactly one full batch was old,
    // a second round deletes nothing and ends here.
    if (changes < CALL_LOG_PRUNE_BATCH) return;
    // The deletes are synchronous, so without this pause a large backlog would block the event
    // loop until it was gone.
    await nextTurn();
  }
}
