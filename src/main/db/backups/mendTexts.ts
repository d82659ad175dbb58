import type { Database } from 'better-sqlite3';
import { parseJson } from '#shared/parseJson.ts';
import { isWholeText, quoted, rowsWithBrokenText } from '../integrity/brokenTexts.ts';
import { damaged, type Gaps } from './copyRows.ts';

/** Mends the texts of a table that the damage has reached. Of what the older copy has of the same text, the damage is gone. */
export function mendTexts(sqlite: Database, table: string, gaps: Gaps): void {
  const rows = [...rowsWithBrokenText(sqlite, table)];
  if (rows.length === 0) return;
  if (gaps === 'refused') throw damaged(`Texts of ${table} are damaged`);
  const columns = sqlite
    .prepare<[string], { name: string; pk: number }>(`SELECT name, pk FROM pragma_table_info(?, 'main')`)
    .all(table);
  const keys = columns.filter(({ pk }) => pk > 0).map(({ name }) => quoted(name));
  for (const column of columns) {
    const name = quoted(column.name);
    const read = sqlite
      .prepare<[bigint], Buffer>(
        `SELECT CAST(${name} AS BLOB) FROM main.${quoted(table)} WHERE rowid = ? AND typeof(${name}) = 'text'`,
      )
      .pluck();
    const write = sqlite.prepare(`UPDATE OR IGNORE main.${quoted(table)} SET ${name} = ? WHERE rowid = ?`);
    const isSameRow = keys.map((key) => ` AND older.${key} = now.${key}`).join('');
    const older =
      gaps === 'completed' && hasColumn(sqlite, table, column.name)
        ? sqlite
            .prepare<[bigint], Buffer>(
              `SELECT CAST(older.${name} AS BLOB) FROM older.${quoted(table)} older
               JOIN main.${quoted(table)} now ON older.rowid = now.rowid${isSameRow} WHERE now.rowid = ?`,
            )
            .pluck()
        : undefined;
    for (const row of rows) {
      const text = read.get(row);
      if (text && !isWholeText(text)) write.run(mended(text, older?.get(row)), row);
    }
  }
}

const hasColumn = (sqlite: Database, table: string, column: string): boolean =>
  sqlite.prepare(`SELECT 1 FROM pragma_table_info(?, 'older') WHERE name = ?`).get(table, column) !==
  undefined;

/** All of it that can be read, unless the older one is the same text, or the form of a document has been lost. */
function mended(text: Buffer, older: Buffer | undefined): string {
  const rest = text.toString().replaceAll(/\0+/g, '\uFFFD');
  if (!older || !isWholeText(older)) return rest;
  const olderText = older.toString();
  const hasLostForm = parseJson(rest) === undefined && parseJson(olderText) !== undefined;
  return older.length === text.length || hasLostForm ? olderText : rest;
}
