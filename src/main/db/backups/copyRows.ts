import Database from 'better-sqlite3';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { isDamage } from '../errors.ts';
import { quoted } from '../integrity/brokenTexts.ts';

type Connection = Database.Database;

export interface SchemaObject {
  type: string;
  name: string;
  sql: string;
}

/** What becomes of rows that cannot be read: without them it fails, an older copy completes them, or they stay out. */
export type Gaps = 'refused' | 'completed' | 'accepted';

/**
 * Copies a table's rows. Where some cannot be read, or have gone without a trace, it answers what completes the table from
 * an older copy.
 */
export function copyRows(sqlite: Connection, table: SchemaObject, gaps: Gaps): () => void {
  const { name, sql } = table;
  const ownColumns = sqlite
    .prepare<[string], string>(`SELECT name FROM pragma_table_info(?, 'damaged')`)
    .pluck()
    .all(name);
  // The search knows a row by its number.
  const columns = ['rowid', ...ownColumns.map(quoted)].join();
  const into = `INSERT OR ${gaps === 'refused' ? 'ABORT' : 'IGNORE'} INTO main.${quoted(name)} (${columns})`;
  // By the table itself: its indexes may be what is damaged.
  const rows = `SELECT ${columns} FROM damaged.${quoted(name)} NOT INDEXED`;
  let unread: Gap[] = [];
  if (gaps === 'refused') {
    sqlite.exec(`${into} ${rows}`);
  } else {
    const found = findReadable(sqlite, `${rows} WHERE rowid >= ? ORDER BY rowid`);
    // By their count: whoever looks for the end of a part reads on into the damage.
    const copy = sqlite.prepare(`${into} ${rows} WHERE rowid >= ? ORDER BY rowid LIMIT ?`);
    for (const { from, count } of found.parts) copy.run(from, count);
    unread = found.gaps;
  }
  const missing = findMissing(sqlite, name)?.map((row) => ({ from: row, to: row })) ?? unread;
  if (missing.length > 0 && gaps === 'refused') throw damaged(`Rows of ${name} are missing`);
  return () => {
    if (missing.length === 0 || gaps === 'accepted') return;
    const formOf = sqlite
      .prepare<[string], string>('SELECT sql FROM older.sqlite_master WHERE name = ?')
      .pluck();
    if (formOf.get(name) !== sql) throw damaged(`The older copy has no such table as ${name}`);
    const complete = sqlite.prepare(
      `${into} SELECT ${columns} FROM older.${quoted(name)} WHERE rowid BETWEEN ? AND ?`,
    );
    for (const { from, to } of missing) complete.run(from, to);
  };
}

export const damaged = (message: string): Error => new Database.SqliteError(message, 'SQLITE_CORRUPT');

/** By the numbers of their rows. */
interface Gap {
  from: bigint;
  to: bigint;
}

const [FIRST_ROW, LAST_ROW] = [-(2n ** 63n), 2n ** 63n - 1n];
/** More than stand behind one damaged page. After so many in vain, nothing is left to be found. */
const MOST_IN_VAIN = 100_000;

/** Reads each row whole, since a long one lies on pages of its own. */
function findReadable(sqlite: Connection, rowsFrom: string) {
  const read = sqlite.prepare<[bigint], [bigint, ...unknown[]]>(rowsFrom).raw().safeIntegers();
  const parts: { from: bigint; count: number }[] = [];
  const gaps: Gap[] = [];
  let next = FIRST_ROW;
  for (let inVain = 0; inVain < MOST_IN_VAIN; inVain++) {
    const part = { from: next, count: 0 };
    let isAtEnd = false;
    try {
      for (const [row] of read.iterate(next)) {
        if (part.count++ === 0) parts.push(part);
        next = row + 1n;
      }
      isAtEnd = true;
    } catch (err) {
      if (!isDamage(err)) throw err;
    }
    if (part.count > 0) inVain = 0;
    if (isAtEnd) return { parts, gaps };
    // Rows are counted from 1.
    const after = next < 0n ? 1n : next + 1n;
    const gap = gaps.at(-1);
    if (gap && gap.to === next - 1n) gap.to = after - 1n;
    else gaps.push({ from: next, to: after - 1n });
    next = after;
  }
  gaps.push({ from: next, to: LAST_ROW });
  return { parts, gaps };
}

/** The rows that are in no table any more, but in each of its indexes that can be read. Undefined without such an index. */
function findMissing(sqlite: Connection, table: string): bigint[] | undefined {
  const indexes = sqlite
    .prepare<[string], string>(`SELECT name FROM pragma_index_list(?, 'damaged') WHERE NOT partial`)
    .pluck()
    .all(table);
  let missing: bigint[] | undefined;
  for (const index of indexes) {
    try {
      const rows = sqlite
        .prepare<[], bigint>(
          `SELECT rowid FROM damaged.${quoted(table)} INDEXED BY ${quoted(index)}
           WHERE rowid NOT IN (SELECT rowid FROM main.${quoted(table)})`,
        )
        .pluck()
        .safeIntegers()
        .all();
      const known = new Set(rows);
      missing = missing?.filter((row) => known.has(row)) ?? rows;
    } catch (err) {
      if (!isDamage(err)) throw err;
    }
  }
  return missing;
}

interface Orphan {
  table: string;
  rowid: number;
  fkid: number;
}

/**
 * A chat is little more than what was said in it, so one that is lost is made anew around its messages. Those of an
 * incognito chat are never stored.
 */
const LOST_CHATS = `INSERT INTO main.chat_sessions (id, workspace_id, created_at, updated_at)
  SELECT session_id, '${DEFAULT_WORKSPACE_ID}', min(created_at), max(created_at) FROM main.chat_messages
  WHERE session_id NOT IN (SELECT id FROM main.chat_sessions) GROUP BY session_id`;

/** What belonged to a row that is lost goes as if that had been deleted. Otherwise no later update could change its table. */
export function settleOrphans(sqlite: Connection): void {
  if (sqlite.prepare(`SELECT 1 FROM main.sqlite_master WHERE name = 'chat_sessions'`).get())
    sqlite.exec(LOST_CHATS);
  const keyOf = sqlite.prepare<[string, number], { column: string; onDelete: string }>(
    'SELECT "from" AS column, on_delete AS onDelete FROM pragma_foreign_key_list(?) WHERE id = ?',
  );
  for (;;) {
    const orphans = sqlite.pragma('main.foreign_key_check') as Orphan[];
    if (orphans.length === 0) return;
    let settled = 0;
    for (const { table, rowid, fkid } of orphans) {
      const { column = '', onDelete } = keyOf.get(table, fkid) ?? {};
      const change =
        onDelete === 'SET NULL'
          ? `UPDATE main.${quoted(table)} SET ${quoted(column)} = NULL`
          : `DELETE FROM main.${quoted(table)}`;
      settled += sqlite.prepare(`${change} WHERE rowid = ?`).run(rowid).changes;
    }
    if (settled === 0) throw damaged('Rows without the row that they refer to could not be settled');
  }
}
