import { isUtf8 } from 'node:buffer';
import type { Database } from 'better-sqlite3';

export const quoted = (name: string): string => `"${name.replaceAll('"', '""')}"`;

/** What a lost piece of a disk reads as. Nobody writes so many of them into a text. */
const EMPTY = Buffer.alloc(64);

/** Every text is stored as whole characters, so any other has been damaged since. */
export const isWholeText = (text: Buffer): boolean => isUtf8(text) && !text.includes(EMPTY);

/** The tables that hold what the owner has, without those that a search makes of them. */
export const ownTables = (sqlite: Database): string[] =>
  sqlite
    .prepare<[], string>(
      `SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'`,
    )
    .pluck()
    .all();

/** The rows of a table with a damaged text, of which no check of SQLite's tells: it looks at their form alone. */
export function* rowsWithBrokenText(sqlite: Database, table: string): Generator<bigint> {
  const texts = sqlite
    .prepare<[string], string>(`SELECT name FROM pragma_table_info(?, 'main')`)
    .pluck()
    .all(table)
    .map(quoted)
    .map((column) => `iif(typeof(${column}) = 'text', ${column}, '')`);
  // One value for each row: to hand over each text by itself takes several times as long.
  const rows = sqlite
    .prepare<[], [bigint, Buffer]>(
      `SELECT rowid, CAST(concat(${texts.join()}) AS BLOB) FROM main.${quoted(table)} NOT INDEXED`,
    )
    .raw()
    .safeIntegers();
  for (const [row, text] of rows.iterate()) if (!isWholeText(text)) yield row;
}
