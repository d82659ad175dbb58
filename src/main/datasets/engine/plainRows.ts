/**
 * The rows of a report's table that are records. Its totals would count everything twice, and a text such as "TOTAL"
 * makes a text of the whole column of dates. They are known by their figures, not by their words.
 */

/** Beside a code such as 01234, which stays a text, at least one value of a column must be written as money is. */
export const AMOUNT = String.raw`-?\$?\(?-?\$?(0|[1-9]\d{0,2}(,\d{3})+|[1-9]\d*)(\.\d+)?\)?`;
const IS_AMOUNT = new RegExp(`^${AMOUNT}$`);

/** In cents. */
const LARGE = 10_000;

type Row = readonly unknown[];

interface Group {
  name: string;
  /** What the columns had added up to before it. */
  start: number[];
}

interface PlainRows {
  rows: Row[];
  warnings: string[];
}

const isFilled = (cell: unknown): boolean =>
  typeof cell === 'string' ? cell.trim() !== '' : cell !== null && cell !== undefined;
export const filledCells = (row: Row): number => row.filter(isFilled).length;

/** In cents: sums of fractions are off by a little. */
function centsIn(cell: unknown): number | undefined {
  if (typeof cell === 'number') return Math.round(cell * 100);
  const text = typeof cell === 'string' ? cell.trim() : '';
  if (!IS_AMOUNT.test(text)) return undefined;
  const size = Math.round(Number(text.replaceAll(/[^\d.]/g, '')) * 100);
  return /[-(]/.test(text) ? -size : size;
}

const NONE: ReadonlySet<Row> = new Set();

/**
 * A total may be that of the rows which are seen: `hidden` holds the others. Of `totals` their formulas have told what they
 * are, however many lines close a table.
 */
export function plainRows(table: readonly Row[], hidden = NONE, totals = NONE): PlainRows {
  const filled = table.filter((row) => row.some(isFilled));
  const grouped = withoutGroups(filled);
  if (grouped) return grouped;
  const records = filled.filter((row) => !totals.has(row));
  const rows = records.length > 0 ? records : filled;
  const found = withoutTotal(rows);
  if (hidden.size === 0 || found.rows.length < rows.length) return found;
  const { rows: seen, warnings } = withoutTotal(rows.filter((row) => !hidden.has(row)));
  const kept = new Set([...seen, ...hidden]);
  return { rows: rows.filter((row) => kept.has(row)), warnings };
}

/** About a stored table, whose rows nobody takes away. */
export function warningsOfTotals(table: readonly Row[]): string[] {
  const { rows, warnings } = plainRows(table);
  if (rows.length === table.length) return warnings;
  const named = String(table.findLast((row) => filledCells(row) > 1)?.find(isFilled));
  return [
    `Some rows are totals of others, such as "${named}". Leave them out when you add up, or import the file again.`,
  ];
}

/** What each column adds up to, row after row. */
class RunningSums {
  readonly #sums: number[] = [];

  add(row: Row): void {
    for (const [at, cell] of row.entries()) this.#sums[at] = (this.#sums[at] ?? 0) + (centsIn(cell) ?? 0);
  }

  at = (column: number): number => this.#sums[column] ?? 0;
  copy = (): number[] => [...this.#sums];
}

/**
 * A report by customer, say, names each in a line of its own, and closes his rows with their total. Every row then gets
 * the name of its group in the first column, which is empty otherwise.
 */
function withoutGroups(rows: readonly Row[]): PlainRows | undefined {
  const sums = new RunningSums();
  const begin: Group = { name: '', start: [] };
  const groups: Group[] = [];
  const records: Row[] = [];
  let closed = 0;
  for (const row of rows) {
    const [first, ...rest] = row;
    if (!isFilled(first)) {
      if (groups.length === 0) return undefined;
      sums.add(row);
      records.push([groups.at(-1)?.name, ...rest]);
      continue;
    }
    const name = String(first).trim();
    if (!rest.some(isFilled)) {
      groups.push({ name, start: sums.copy() });
      continue;
    }
    const isTotal = row.some((cell, at) => {
      const total = centsIn(cell);
      const isSumSince = ({ start }: Group) => sums.at(at) - (start[at] ?? 0) === total;
      return at > 0 && total !== undefined && [begin, ...groups].some(isSumSince);
    });
    if (!isTotal || records.length === 0) return undefined;
    closed++;
    // "Total for Kestrel" ends that group, and those within it; a last total ends them all.
    const ended = groups.findLastIndex((group) => name.includes(group.name));
    groups.splice(Math.max(0, ended));
  }
  return closed > 0 ? { rows: records, warnings: [] } : undefined;
}

/** The last row, but for a line or two that say when the report was made. */
function withoutTotal(rows: Row[]): PlainRows {
  const end = rows.findLastIndex((row) => filledCells(row) > 1);
  const total = rows[end] ?? [];
  const records = rows.slice(0, Math.max(0, end));
  const amounts = [...total.entries()].filter(([, cell]) => centsIn(cell) !== undefined);
  const sums = new RunningSums();
  for (const row of records) sums.add(row);
  const matching = amounts.filter(([at, cell]) => centsIn(cell) === sums.at(at) && sums.at(at) !== 0);
  // Beside its sums a total may give an average or a share. A large sum is no chance.
  const isSum = matching.length === amounts.length || matching.some(([at]) => Math.abs(sums.at(at)) >= LARGE);
  if (records.length < 2 || matching.length === 0 || !isSum) return { rows, warnings: [] };

  const lacksWhatRecordsSay = total.some((cell, at) => {
    const texts = records.filter((row) => isFilled(row[at]) && centsIn(row[at]) === undefined);
    return !isFilled(cell) && texts.length > records.length / 2;
  });
  if (lacksWhatRecordsSay) return { rows: records, warnings: [] };
  // 1, 2, 3: it may be chance.
  const named = String(total.find(isFilled));
  return {
    rows,
    warnings: [
      `The last row ("${named}") gives the sums of the rows above it. If it is their total, leave it out when you add up.`,
    ],
  };
}
