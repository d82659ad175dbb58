import Database from 'better-sqlite3';

/** Kept here because a lock would end with the garbage collection of its connection. */
const held = new Set<Database.Database>();

/**
 * Locks a file among processes, or answers null when another holds it. The operating system takes
 * the lock back when its process ends, however it ends: no lock outlives its holder.
 */
export function lockFile(path: string, waitMs = 0): (() => void) | null {
  const connection = new Database(path, { timeout: waitMs });
  try {
    connection.pragma('journal_mode = MEMORY');
    connection.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    connection.close();
    if (error instanceof Database.SqliteError && error.code.startsWith('SQLITE_BUSY')) return null;
    throw error;
  }
  held.add(connection);
  return () => {
    held.delete(connection);
    connection.close();
  };
}
