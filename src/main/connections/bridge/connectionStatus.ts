/*
 * Writes the status and the last error of a connection to its database row. A failed connect sets
 * the error, a successful one clears it, and the health watcher hears only of a change from
 * connected to error. The writers that return a boolean tell whether a row was really changed, by
 * which a caller such as `connect` notices that the connection was removed meanwhile.
 */
import { eq } from 'drizzle-orm';
import { connectionHealthWatcher } from '#main/contracts/authoringHealth.ts';
import { connections, getDb, isDbAvailable, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { classifyConnectionError, type ConnectionErrorCode } from './errors/classifyConnectionError.ts';
import { friendlyError } from './errors/friendlyError.ts';

const log = createLogger('connection-status');

type Row = typeof connections.$inferInsert;

const NO_ERROR = { lastErrorCode: null, lastErrorMessage: null, lastErrorAt: null };

/** Writes the error record of a failed connect. */
export function setConnectionError(
  connectionId: string,
  error: unknown,
  message: string = friendlyError(error, 'connect'),
  code: ConnectionErrorCode = classifyConnectionError(error),
): void {
  if (!isDbAvailable()) return;
  // Has to be read before the write, which replaces it. Only a connection that was up is reported
  // as flipped, so repeated failures send one notice.
  const before = readStatus(connectionId);
  writeWithFallback(
    connectionId,
    { status: 'error', lastErrorCode: code, lastErrorMessage: message, lastErrorAt: timestamp() },
    { status: 'error' },
  );
  if (before !== 'connected') return;
  connectionHealthWatcher
    .notifyConnectionHealthFlip({ connectionId, healthy: false })
    .catch((err: unknown) =>
      log.debug({ err, connectionId }, 'Authoring sessions were not told (non-fatal)'),
    );
}

/** The connection is up, and an earlier error is over. False when it was removed meanwhile. */
export function markConnectionConnected(connectionId: string, toolCount: number): boolean {
  // These fields are in both the full and the reduced write, so the tool count survives the
  // fallback.
  const up = { status: 'connected', toolCount } as const;
  return writeWithFallback(connectionId, { ...up, ...NO_ERROR }, up);
}

/** False when that was known already. */
export function markNeedsReauth(connectionId: string): boolean {
  // Also false without a database, and the update gives false when the row is gone.
  if (!isDbAvailable() || readStatus(connectionId) === 'needs_reauth') return false;
  return update(connectionId, { status: 'needs_reauth' });
}

export function clearConnectionErrorMetadata(connectionId: string): void {
  if (isDbAvailable()) update(connectionId, NO_ERROR);
}

/** The status counts more than what else is known about it. */
function writeWithFallback(connectionId: string, values: Partial<Row>, least: Partial<Row>): boolean {
  try {
    return update(connectionId, values);
  } catch (err) {
    log.warn({ err, connectionId }, 'Connection status could not be written in full');
    // Not caught here: when even the reduced write fails, the caller gets the error.
    return update(connectionId, least);
  }
}

/**
 * SQLite counts the rows that matched, even if their values stay the same, so 0 means that there
 * is no such row.
 */
const update = (connectionId: string, values: Partial<Row>): boolean =>
  getDb().update(connections).set(values).where(eq(connections.id, connectionId)).run().changes > 0;

function readStatus(connectionId: string): string | null {
  try {
    const row = getDb()
      .select({ status: connections.status })
      .from(connections)
      .where(eq(connections.id, connectionId))
      .get();
    return row?.status ?? null;
  } catch (err) {
    log.warn({ err, connectionId }, 'Connection status could not be read');
    // A failed read looks like a missing row, so `setConnectionError` still writes its error but
    // sends no notice.
    return null;
  }
}
