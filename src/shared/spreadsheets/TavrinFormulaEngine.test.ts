/*
 * Checks the formula engine on small sheets built from plain rows, and then on a whole workbook
 * whose results LibreOffice supplies. The helpers turn rows into sheet content, let the engine
 * write its results into that same content, and read back what each cell displays. Further tests
 * cover repeated evaluation, very long chains of references and results that an import brought
 * along. In the comparison, both sides start from the same books and questions, and their answers
 * are brought to one form before they are matched.
 */
import { read, utils, write } from '@e965/xlsx';
import { afterEach, expect, test, vi } from 'vitest';
import { convertWithLibreOffice, testWithLibreOffice } from '#tests/support/libreOffice.ts';
import { isStoredDate, serialOfStoredDate } from './engine/cellValues.ts';
import {
  columnLetter,
  getCellDisplayValue,
  type PlainCell,
  type Sheet,
  type SpreadsheetContent,
} from './index.ts';
import { moveImportedFormula } from './moveImportedFormula.ts';
import { BOOKS, DEFINED_NAMES, QUESTIONS } from './smallBusiness.fixture.ts';
import { TavrinFormulaEngine } from './TavrinFormulaEngine.ts';

// Puts the time zone back even when the comparison fails halfway.
afterEach(() => vi.unstubAllEnvs());

const isFormula = (cell: PlainCell): cell is `=${string}` => typeof cell === 'string' && cell.startsWith('=');

/** Its fields are no letters, as in a generated sheet. */
function sheetOf(name: string, rows: PlainCell[][], headers: PlainCell[] = []): Sheet {
  // The widest row decides how many columns there are; a column without a given header is named by
  // its letter.
  const columns = Array.from({ length: Math.max(...rows.map((row) => row.length)) }, (_, at) => ({
    field: `field${at}`,
    headerName: String(headers[at] ?? columnLetter(at)),
    width: 120,
  }));
  // A formula starts with a null value on purpose: the engine takes any other value without an
  // error for a result from elsewhere, and may keep it.
  const record = (row: PlainCell[]) =>
    Object.fromEntries(
      row.map((cell, at) => [`field${at}`, isFormula(cell) ? { formula: cell, value: null } : cell]),
    );
  return { name, columns, rows: rows.map(record) };
}

const contentOf = (...sheets: Sheet[]): SpreadsheetContent => ({ sheets, activeSheet: 0 });

const shown = ({ sheets }: SpreadsheetContent, index = 0) =>
  sheets[index]?.rows.map((row) => Object.values(row).map(getCellDisplayValue)) ?? [];

const evaluated = (rows: PlainCell[][]) =>
  shown(new TavrinFormulaEngine(contentOf(sheetOf('S', rows))).evaluateAll());

// Each case is a single row, so its cells are A1, B1, C1 and so on, and the results stand in the
// same order. In the first, C1 is 4, so B1 is 5 and A1 is 10. In the case of the range that holds
// its own cell, B1 leaves itself out and gives 2, and C1 then adds 2 and 2. Thirty days after 31
// January 2024 is 1 March, because that February has 29 days.
test.each<[string, PlainCell[], unknown[]]>([
  ['inputs come first', ['=B1*2', '=C1+1', 4], [10, 5, 4]],
  [
    'a circle and what reads it',
    ['=B1', '=A1', '=SUM(A1:B1)', '=SUM(A1:B1)', '=1'],
    [...Array(4).fill('#CIRCULAR!'), 1],
  ],
  ['a range that holds its own cell is no circle', ['=2', '=SUM(A1:B1)', '=SUM(A1:B1)'], [2, 2, 4]],
  [
    'a failed cell reads as empty, unless asked',
    ['=1/0', '=A1+1', '=IFERROR(A1,"none")'],
    ['#DIV/0!', 1, 'none'],
  ],
  ['an unknown function is not hidden', ['=IFERROR(NOPE(1),0)', '=SUM(Jan:Mar!A1)'], ['#NAME?', '#NAME?']],
  ['an unknown sheet is empty', ['=Nope!A1', '=SUM(Nope!A:A)'], [0, 0]],
  ['what cannot be read', ['=SUM(1', '=', '=constructor(1)'], ['#ERROR!', '#ERROR!', '#NAME?']],
  [
    'a text in a range is no number, however it looks',
    ['900', 'x', 5, true, '=MIN(A1:D1)', '=MAX(A1:D1)', '=MAX(B1)', '=MAX("7",5)'],
    ['900', 'x', 5, true, 5, 5, 0, 7],
  ],
  ['a range as result', [1, 2, '=A1:B1*2'], [1, 2, [[2, 4]]]],
  ['a date stays a date', ['2024-01-31', '=A1+30', '=B1-A1'], ['2024-01-31', '2024-03-01T00:00:00.000Z', 30]],
  [
    'a typed day is a text too',
    [
      '2024-01-31',
      '="Due "&A1&LEFT(A1,4)',
      '=A1>"2024-01-30"',
      '=COUNTIF(A1,"2024-01-31")+MATCH("2024-01-31",A1,0)',
    ],
    ['2024-01-31', 'Due 2024-01-312024', true, 2],
  ],
  [
    'hostile formulas end',
    [
      '=REPT("x",1e9)',
      '=WORKDAY(1,1e12)',
      '=COUNT(A2:XFD1048576)',
      `=MATCH("${'*a'.repeat(40)}b",REPT("a",999),0)`,
    ],
    ['#VALUE!', '#NUM!', 0, '#N/A'],
  ],
])('%s', (_, row, results) => expect(evaluated([row])).toEqual([results]));

// Older versions of LibreOffice know none of these.
test.each<[string, unknown]>([
  ['=_xlfn.XLOOKUP("RYE",A1:A3,B1:B3)', 10],
  ['=XLOOKUP("rye",A1:A3,B1:B3,0,0,-1)', 30],
  ['=XLOOKUP("r*",A1:A3,B1:B3,"none")', 'none'],
  ['=XLOOKUP(12,B1:B3,A1:A3,,1)', 'bun'],
  ['=SUM(_xlfn._xlws.FILTER(B1:B3,A1:A3="rye"))', 40],
])('%s is %s', (formula, value) => {
  const engine = new TavrinFormulaEngine(
    contentOf(
      sheetOf('S', [
        ['rye', 10],
        ['bun', 20],
        ['rye', 30],
      ]),
    ),
  );
  // The formula is evaluated as if it stood in F1, beside the data, and is not stored. Two rows
  // hold 'rye': a search from the end finds 30, and the filter adds 10 and 30.
  expect(engine.evaluateFormula(formula, 0, 0, 5)).toEqual({ value });
});

test('a second evaluation sees changed cells and takes old errors away', () => {
  // Column A adds up to 0 at first, so the first evaluation leaves a division error in B1.
  const sheet = sheetOf('S', [[0, '=10/SUM(A:A)']]);
  const engine = new TavrinFormulaEngine(contentOf(sheet));
  engine.evaluateAll();
  // The engine holds this very sheet, so the new row counts without a call of setData. The sum is
  // now 4, and 10/4 gives 2.5.
  sheet.rows.push({ field0: { sourcedClaimId: 'claim', cachedValue: 4 } });
  engine.evaluateAll();
  // The strict comparison also fails on an error key that is left behind as undefined.
  expect(sheet.rows[0]?.field1).toStrictEqual({ formula: '=10/SUM(A:A)', value: 2.5 });
  expect(engine.evaluateFormula('=B1&"/"&ROW()', 0, 6, 0)).toEqual({ value: '2.5/7' });
  // References count from 1, whereas evaluateFormula counts from 0, which is why row 6 above gives
  // ROW() as 7. Cells come row by row: A1, B1, A2, B2.
  const range = { sheet: 'S', from: { row: 1, col: 1 }, to: { row: 2, col: 2 } };
  expect(engine.expandRange(range).map((cell) => engine.lookupCell(cell))).toEqual([0, 2.5, 4, null]);
});

test('a balance is carried upwards through more rows than the stack is deep', () => {
  // Each row reads the one below it. The last reads an empty cell and gives 1, so the first gives
  // 12,000; evaluating by recursion from the top would nest just as deep.
  const rows = Array.from({ length: 12_000 }, (_, at) => [`=A${at + 2}+1`]);
  expect(evaluated(rows)[0]).toEqual([12_000]);
});

test("an import keeps the workbook's result for a function that is missing here, and computes on with it", () => {
  const sheet = sheetOf('S', [[null, '=A1*2']]);
  // The stored 21 has to be set afterwards, because sheetOf gives every formula a null value.
  Object.assign(sheet.rows[0] ?? {}, { field0: { formula: '=INDIRECT("Z9")', value: 21 } });
  expect(shown(new TavrinFormulaEngine(contentOf(sheet)).evaluateImported())).toEqual([[21, 42]]);
});

testWithLibreOffice("a small business's workbook gives the same results as in LibreOffice", async () => {
  // Answers must stay the last sheet, as its results are read by that position below. Its header
  // fills row 1, so the first question is in A2.
  const books = { ...BOOKS, Answers: [['Answer'], ...QUESTIONS.map((formula) => [formula])] };
  const file = utils.book_new();
  file.Workbook = { Names: Object.entries(DEFINED_NAMES).map(([Name, Ref]) => ({ Name, Ref })) };
  for (const [name, rows] of Object.entries(books)) {
    // The file takes a formula without its equals sign, and a date as its serial number.
    const cell = (value: PlainCell) =>
      isFormula(value) ? { f: value.slice(1) } : isStoredDate(value) ? serialOfStoredDate(value) : value;
    utils.book_append_sheet(file, utils.aoa_to_sheet(rows.map((row) => row.map(cell))), name);
  }
  const bytes = write(file, { type: 'buffer', bookType: 'xlsx' }) as Buffer;
  const [converted] = await convertWithLibreOffice({ 'books.xlsx': bytes }, 'xlsx');
  const judged = read(converted).Sheets.Answers ?? {};
  // Dates become serial numbers, as the file holds them, and nine significant digits keep tiny
  // differences in floating-point arithmetic from counting.
  const comparable = (value: unknown) => {
    const plain = isStoredDate(value) ? serialOfStoredDate(value) : value;
    return typeof plain === 'number' ? Number(plain.toPrecision(9)) : plain;
  };
  // An error cell carries a numeric code in v and its text in w, and the engine's side shows the
  // text.
  const expected = QUESTIONS.map((formula, at) => {
    const { t, v, w } = judged[`A${at + 2}`] as { t: string; v: unknown; w: string };
    return `${formula} → ${JSON.stringify(t === 'e' ? w : comparable(v))}`;
  });

  const names = new Map(Object.entries(DEFINED_NAMES).map(([name, text]) => [name.toLowerCase(), text]));
  // One zone lies behind UTC and the other ahead of it, so a day computed in local time would show
  // up in the comparison. The expected answers are the same for both.
  for (const timeZone of ['America/New_York', 'Pacific/Auckland']) {
    vi.stubEnv('TZ', timeZone);
    const sheets = Object.entries(books).map(([name, [headers, ...rows]]) => {
      // The first row of each book becomes column headers here, so row 2 of the workbook is row 1
      // for the engine, and formulas are moved before they go in.
      const moved = rows.map((row) =>
        row.map((cell) => (isFormula(cell) ? moveImportedFormula(cell, names) : cell)),
      );
      return sheetOf(name, moved, headers);
    });
    const answers = shown(new TavrinFormulaEngine(contentOf(...sheets)).evaluateAll(), sheets.length - 1);
    expect(answers.map(([value], at) => `${QUESTIONS[at]} → ${JSON.stringify(comparable(value))}`)).toEqual(
      expected,
    );
  }
});
