/*
 * Times the formula engine on two made-up workbooks: a ledger with a formula in every second row,
 * and an order book with five formulas in each row that reads prices from a second sheet. Both are
 * built from plain rows, in which a text that starts with "=" becomes a formula without a value.
 * Building the sheets and the engine stays outside the measured time.
 */
import { columnLetter, isFormulaCell, type Sheet } from '#shared/spreadsheets/index.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import type { Figure } from './measuring.ts';

const ORDERS = 4000;
const ITEMS = 500;

function sheetOf(name: string, rows: (string | number)[][]): Sheet {
  // The first row sets the columns, so it has to be as wide as the widest one.
  const letters = (rows[0] ?? []).map((_, at) => columnLetter(at));
  const cell = (value: string | number) =>
    String(value).startsWith('=') ? { formula: String(value), value: null } : value;
  return {
    name,
    columns: letters.map((field) => ({ field, headerName: field, width: 120 })),
    rows: rows.map((row) => Object.fromEntries(row.map((value, at) => [columnLetter(at), cell(value)]))),
  };
}

/** A ledger of 10,000 rows, every second one with a formula: products, shares of a column and sums by name. */
function timeLedger(): number {
  const formulas = (row: number) => [`=B${row}*1.2`, `=B${row}/SUM(B1:B10000)`, `=SUMIF(A:A,A${row},B:B)`];
  // Row 1 (at = 0) gets the product, row 3 the sum by name and row 5 the share; even rows stay
  // without a formula. That makes 5,000 formulas.
  const rows = Array.from({ length: 10_000 }, (_, at) => [
    `item ${at % ITEMS}`,
    1 + (at % 7),
    at % 2 === 0 ? (formulas(at + 1)[at % 3] ?? '') : '',
  ]);
  const engine = new TavrinFormulaEngine({ sheets: [sheetOf('Ledger', rows)], activeSheet: 0 });
  const start = performance.now();
  engine.evaluateAll();
  return performance.now() - start;
}

/** An order book with five formulas in a row: a look-up, a product, a balance and two over whole columns. */
export async function run(): Promise<Figure[]> {
  const prices = Array.from({ length: ITEMS }, (_, at) => [`item ${at}`, 1.25 + at]);
  // Column E adds up D row by row, so its last cell depends on a chain of 4,000 cells. Row 1 gives
  // D = 1 × 1.25 × 1.2 = 1.5 and E = 1.5; row 2 gives D = 2 × 2.25 × 1.2 = 5.4 and E = 6.9.
  const orders = Array.from({ length: ORDERS }, (_, at) => [
    `item ${at % ITEMS}`,
    1 + (at % 7),
    `=VLOOKUP(A${at + 1},Prices!A:B,2,FALSE)`,
    `=ROUND(B${at + 1}*C${at + 1}*1.2,2)`,
    at === 0 ? '=D1' : `=E${at}+D${at + 1}`,
    `=D${at + 1}/SUM(D:D)`,
    `=SUMIF(A:A,A${at + 1},D:D)`,
  ]);
  const sheet = sheetOf('Orders', orders);
  const engine = new TavrinFormulaEngine({ sheets: [sheet, sheetOf('Prices', prices)], activeSheet: 0 });
  const time = () => {
    const start = performance.now();
    engine.evaluateAll();
    return performance.now() - start;
  };
  const [first, again] = [time(), time()];
  const cells = sheet.rows.flatMap((row) => Object.values(row)).filter(isFormulaCell);
  // Amounts and prices are all above zero, so each result must be too. A formula left at null
  // counts as 0 and fails here.
  if (!cells.every(({ value }) => Number(value) > 0)) throw new Error('A formula has no result');
  return [
    { name: '5,000 formulas over 10,000 rows', value: timeLedger(), unit: 'ms', limit: 300 },
    { name: '20,000 formulas, first time', value: first, unit: 'ms', limit: 1000 },
    { name: '20,000 formulas, again', value: again, unit: 'ms', limit: 1000 },
  ];
}
