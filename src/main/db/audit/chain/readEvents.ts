import { setImmediate } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';
import { HASHED_COLUMNS, hashedColumnsInSql, type HashedValues } from './rowHash.ts';

const ROWS_AT_ONCE = 100;
const LONGEST_STRETCH_MS = 10;

export interface StoredEvent {
  seq: number;
  values: HashedValues;
  hash: Uint8Array;
}

/** Lets other work of the process run whenever this has held it up for a while. */
export function createPauses(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < LONGEST_STRETCH_MS) return;
    await setImmediate();
    since = performance.now();
  };
}

const SEQ = HASHED_COLUMNS.indexOf('seq');

/**
 * The events of a workspace's chain from one `seq` to another, a few at a time. Other work runs in
 * between: a caller that must not see its changes reads from a connection that holds a snapshot.
 */
export async function* readEvents(
  sqlite: Database,
  workspaceId: string,
  { from = 0, to = Number.MAX_SAFE_INTEGER } = {},
): AsyncGenerator<StoredEvent[], void, undefined> {
  const next = sqlite
    .prepare<[string, number, number], [...HashedValues, Uint8Array]>(
      `SELECT ${hashedColumnsInSql}, hash FROM audit.audit_events
       WHERE workspace_id = ? AND seq BETWEEN ? AND ? ORDER BY seq LIMIT ${ROWS_AT_ONCE}`,
    )
    .raw();
  const pause = createPauses();
  for (let start = from; ;) {
    const events = next.all(workspaceId, start, to).map((row): StoredEvent => {
      const hash = row.pop() as Uint8Array;
      return { seq: row[SEQ] as number, values: row, hash };
    });
    if (events.length > 0) yield events;
    const last = events.at(-1);
    if (!last || events.length < ROWS_AT_ONCE) return;
    start = last.seq + 1;
    await pause();
  }
}
