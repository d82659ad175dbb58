import { columnLetter, isFormulaCell, type Sheet } from '#shared/spreadsheets/index.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';

const ORDERS = 4000;
const ITEMS = 500;

function sheetOf(name: string, rows: (string | number)[][]): Sheet {
  const letters = (rows[0] ?? []).map((_, at) => columnLetter(at));
  const cell = (value: string | number) =>
    String(value).startsWith('=') ? { formula: String(value), value: null } : value;
  return {
    name,
    columns: letters.map((field) => ({ field, headerName: field, width: 120 })),
    rows: rows.map((row) => Object.fromEntries(row.map((value, at) => [columnLetter(at), cell(value)]))),
  };
}

/** An order book with five formulas in a row: a look-up, a product, a balance and two over whole columns. */
export async function run(): Promise<{ name: string; value: number; unit: string; limit?: number }[]> {
  const prices = Array.from({ length: ITEMS }, (_, at) => [`item ${at}`, 1.25 + at]);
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
  if (!cells.every(({ value }) => Number(value) > 0)) throw new Error('A formula has no result');
  return [
    { name: '20,000 formulas, first time', value: first, unit: 'ms', limit: 1000 },
    { name: '20,000 formulas, again', value: again, unit: 'ms', limit: 1000 },
  ];
}
