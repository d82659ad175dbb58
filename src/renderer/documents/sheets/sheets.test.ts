/*
 * Checks the spreadsheet editor from the reading of a typed entry up to whole editing sessions.
 * The table-driven tests call the pure text functions directly. The others open a real store, act
 * on it through commands, and read the result from the text the store last reported, so each such
 * check also covers writing and parsing the content. Selection and paste share the store's state,
 * which is why a test selects before it pastes or changes rows.
 */
import { expect, test } from 'vitest';
import { cellOfEntry, getCellDisplayValue, parseSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import {
  cellOfTyped,
  entryOf,
  fromClipboardText,
  looksLikeFormulaRequest,
  toClipboardText,
} from './cellText.ts';
import { changeColumns, changeRows, clearSelection, copySelection, paste } from './rangeCommands.ts';
import { addSheet, cellIn, putCell, removeActiveSheet } from './sheetEdits.ts';
import { at, createSheetStore, sheetOf } from './sheetStore.ts';

/**
 * Reads one capital letter and a row number into zero-based places: "B3" becomes row 2, column 1.
 * Columns past Z are not supported.
 */
const placeOf = (address: string) => ({ row: Number(address.slice(1)) - 1, col: address.charCodeAt(0) - 65 });

/**
 * The listener is attached before the paste, so the pasted cells are already in the reported text.
 * That text starts as `initial`, so `cell` has something to parse even before a first report.
 */
function open(pasted: string, initial = '') {
  let reported = initial;
  const store = createSheetStore(initial);
  store.reportTo((text) => (reported = text));
  paste(store, pasted);
  const select = (first: string, last = first) =>
    store.select({ active: placeOf(first), end: placeOf(last) });
  /** As the page holds it. */
  const cell = (address: string) => {
    // Addresses here count stored rows of the first sheet, whatever order the store shows them in.
    const { row, col } = placeOf(address);
    return cellIn(parseSpreadsheetContent(reported).sheets[0]!, row, col);
  };
  return { store, select, cell, reported: () => reported };
}

// A slashed date is read month first, and day first only when the first number cannot be a month,
// as with 31. A dotted date is day first. What would lose something as a number or is no real date
// stays text: leading zeros, sixteen digits, 30 February. A leading apostrophe forces text and is
// dropped from the value.
test.each([
  ['1,234.50', 1234.5],
  ['-$3', -3],
  ['8.25%', 0.0825],
  ['(200.00)', -200],
  ['$(1,050.00)', -1050],
  ['5 €', 5],
  ['3/10/2026', '2026-03-10'],
  ['31/12/2026', '2026-12-31'],
  ['3.10.2026', '2026-10-03'],
  ['2/30/2026', '2/30/2026'],
  ['007', '007'],
  ['1,5', '1,5'],
  ['4111111111111111', '4111111111111111'],
  ["'12", '12'],
  ["'=A1", '=A1'],
  ['true', true],
])('the entry %s, and opening it again changes nothing', (text, cell) => {
  expect(cellOfEntry(text)).toBe(cell);
  // The text "12" has to be opened in a form that reads as text again, since `toBe` tells "12"
  // from the number 12.
  expect(cellOfEntry(entryOf(cell))).toBe(cell);
});

// Without a sign, 42 means 42 percent but 0.42 is already the fraction, so both give 0.42. The
// stored 1.5 must be opened in a form that gives 1.5 again and not a hundredth of it.
test.each([
  ['42', 0.42],
  ['42%', 0.42],
  ['0.42', 0.42],
  ['150%', 1.5],
  ['n/a', 'n/a'],
])('in a column of percentages, %s is %s and reads the same when it is opened again', (typed, value) => {
  expect(cellOfTyped(typed, 'percent')).toBe(value);
  expect(cellOfTyped(entryOf(value, 'percent'), 'percent')).toBe(value);
});

test('the clipboard carries tabs, line breaks, quotation marks and empty cells', () => {
  const cells = [
    ['a\tb', 'two\nlines', null],
    ['"quoted"', '5" nail', 3],
  ];
  // The added line break at the end must not produce a fourth row of cells, and the empty cell
  // must come back as null, the 3 as a number.
  expect(fromClipboardText(`${toClipboardText(cells)}\r\n`)).toEqual(cells);
  // A quotation mark that is never closed counts as an ordinary character, so the tab and the line
  // break after it still divide cells.
  expect(fromClipboardText('"open\t1\nnext\t2')).toEqual([
    ['"open', 1],
    ['next', 2],
  ]);
});

// Naming a column or a word such as "total" is not enough: "sort by total" and "add a column for
// the margin" must not be taken for formulas.
test.each([
  ['average of column B', true],
  ['max in B1:B10', true],
  ['sum column B', true],
  ['sort by total', false],
  ['add a column for the margin', false],
  ['remove duplicates', false],
])('"%s" asks for a formula: %s', (request, expected) => {
  expect(looksLikeFormulaRequest(request)).toBe(expected);
});

test('a copied formula moves its references, and a cut one keeps them', () => {
  const { store, select, cell } = open('2\t=A1*$A$1&"A1"\n3\n4');
  select('B1');
  const copied = copySelection(store, false);
  select('B2', 'B3');
  paste(store, copied);
  // One copied cell fills both selected ones. Two rows down, A1 becomes A3, while $A$1 and the
  // quoted "A1" stay, so the value is 4 * 2 followed by A1.
  expect(cell('B3')).toEqual({ formula: '=A3*$A$1&"A1"', value: '8A1' });
  select('B3');
  const cut = copySelection(store, true);
  select('D9');
  paste(store, cut);
  expect([cell('B3'), cell('D9')]).toEqual([undefined, { formula: '=A3*$A$1&"A1"', value: '8A1' }]);
});

// Each row gives the command, its direction, the selected cell, where the formula ends up and how
// it must then read. Deleting column B takes away the single cell B2 and leaves #REF!, whereas the
// range only shrinks.
test.each([
  [changeRows, 'before', 'A2', 'D1', '=SUM(A1:C4)+B3'],
  [changeRows, 'delete', 'A3', 'D1', '=SUM(A1:C2)+B2'],
  [changeColumns, 'after', 'A1', 'E1', '=SUM(A1:D3)+C2'],
  [changeColumns, 'delete', 'A1', 'C1', '=SUM(A1:B3)+A2'],
  [changeColumns, 'delete', 'C1', 'C1', '=SUM(A1:B3)+B2'],
  [changeColumns, 'delete', 'B1', 'C1', '=SUM(A1:B3)+#REF!'],
] as const)(
  'formulas follow their cells, and undo brings all back (%#)',
  (change, how, where, moved, formula) => {
    const { store, select, cell, reported } = open('1\t2\t3\t=SUM(A1:C3)+B2\n4\t5\t6\n7\t8\t9');
    const before = reported();
    select(where);
    change(store, how);
    expect(cell(moved)).toMatchObject({ formula });
    // The nine numbers add up to 45 and B2 holds 5, which gives 50. Inserting adds only empty
    // cells and must keep that; a deletion takes numbers out, so its value is not compared.
    if (how !== 'delete') expect(getCellDisplayValue(cell(moved))).toBe(50);
    const after = reported();
    store.undo();
    expect(reported()).toBe(before);
    store.redo();
    expect(reported()).toBe(after);
  },
);

test('what named a deleted sheet fails instead of reading nothing', () => {
  const { store, cell } = open('=Sheet2!A1+1');
  store.edit(addSheet);
  store.edit(removeActiveSheet);
  // A missing sheet read as empty would give 0 + 1, a believable number that hides the loss.
  expect(cell('A1')).toMatchObject({ error: '#REF!' });
});

test('the page holds every key of an open cell, which is one step to undo and can be given up', () => {
  const { store, select, cell, reported } = open('old');
  const before = reported();
  for (const text of ['n', 'ne', 'new']) {
    store.type(text);
    // Hands the store its own text back after each key, as a page does. That must not end the open
    // entry.
    store.receive(reported());
    expect(cell('A1')).toBe(text);
  }
  // Writes A6 while A1 is still being typed. Neither may overwrite the other, and the later undo
  // shows that this write is no step of its own.
  store.follow((_, sheet) => putCell(sheet, 5, 0, 'refreshed'));
  expect([cell('A1'), cell('A6')]).toEqual(['new', 'refreshed']);
  select('B1');
  store.type('never');
  store.cancelEntry();
  expect(cell('B1')).toBeUndefined();
  store.undo();
  expect(cell('A1')).toBe('old');

  // Content from outside replaces what the undo steps were based on, so undoing afterwards must
  // not bring "old" or "new" back.
  store.receive(before.replace('old', 'theirs'));
  store.undo();
  expect(cellIn(sheetOf(store.getState()), 0, 0)).toBe('theirs');
});

test('pasting and clearing go by the rows shown, and pass over a sourced cell', () => {
  const { store, select, cell } = open('a\nb\nc');
  const sourced = { sourcedClaimId: 'claim', cachedValue: 1 };
  store.edit((_, sheet) => putCell(sheet, 0, 1, sourced));
  // Shows stored row 3 first and row 1 second, and hides row 2. From here on a selection counts
  // shown rows while `cell` still counts stored ones, so "x" lands in A3 and "y" in A1. The 2
  // meant for B1 is dropped because that cell is sourced.
  store.setState({ order: [2, 0] });
  store.select(at({ row: 0, col: 0 }));
  paste(store, 'x\t1\ny\t2');
  expect(['A1', 'A2', 'A3', 'B1', 'B3'].map(cell)).toEqual(['y', 'b', 'x', sourced, 1]);
  select('A1', 'B2');
  clearSelection(store);
  expect(['A1', 'A2', 'A3', 'B1'].map(cell)).toEqual([undefined, 'b', undefined, sourced]);
});

test('a letter names the field of that name, else the place, in the engine and in the editor', () => {
  const columns = ['name', 'Q', 'total'].map((field) => ({ field, headerName: field, width: 120 }));
  // No field is called A or B, so those letters mean the first and second place, while Q is found
  // by its name. The sum is 3 * 4 + 4 = 16.
  const rows = [{ name: 3, Q: 4, total: { formula: '=A1*Q1+B1', value: null } }];
  const content = new TavrinFormulaEngine({
    sheets: [{ name: 'S', columns, rows }],
    activeSheet: 0,
  }).evaluateAll();
  // Looks at the row that was passed in, so the engine has to write its results into the given
  // objects.
  expect(rows[0]?.total.value).toBe(16);
  const { store, select, cell } = open('', JSON.stringify(content));
  select('A1');
  changeColumns(store, 'before');
  // The new column moves every field one place on, and the reference by field name is rewritten as
  // the place C1.
  expect(cell('D1')).toEqual({ formula: '=B1*C1+C1', value: 16 });
});

test('an edit leaves the imported result of a formula that cannot be computed here', () => {
  const imported = parseSpreadsheetContent(open('1\t2\t=B1*2').reported());
  // Stands for a formula that arrived with a result, 21, which the engine cannot work out itself.
  // C1 must go on computing from it: 21 * 2 = 42.
  imported.sheets[0]!.rows[0]!.B = { formula: '=INDIRECT("Z9")', value: 21 };
  const { store, select, cell } = open('5', JSON.stringify(imported));
  expect([cell('B1'), cell('C1')].map(getCellDisplayValue)).toEqual([21, 42]);
  expect(cell('B1')).toMatchObject({ isFrozen: true });
  expect(cell('C1')).toMatchObject({ restsOn: 'B1' });

  select('B1');
  // A formula entered here has no imported result to fall back on, so it shows its error. Once B1
  // is a plain number, C1 no longer carries the mark.
  paste(store, '=INDIRECT("Z8")');
  expect(getCellDisplayValue(cell('B1'))).toBe('#NAME?');
  paste(store, '4');
  expect(cell('C1')).not.toHaveProperty('restsOn');
});

test('formulas that take long do not hold up typing, and come in by themselves', async () => {
  const count = 700;
  const columns = ['A', 'B'].map((field) => ({ field, headerName: field, width: 100 }));
  // Each of the 700 formulas compares all 700 cells of column A, 490,000 comparisons for one
  // recalculation.
  const rows = Array.from({ length: count }, (_, at) => ({
    A: at % 7,
    B: { formula: `=SUMPRODUCT((A$1:A$${count}=A${at + 1})*1)`, value: null },
  }));
  const sheet = { schemaVersion: 1, sheets: [{ name: 'S', columns, rows }], activeSheet: 0 };
  const { store, select, cell } = open('', JSON.stringify(sheet));
  const last = () => getCellDisplayValue(cell(`B${count}`));
  const typeInto = (address: string, text: string) => {
    select(address);
    store.type(text, true);
    store.commitEntry();
  };
  typeInto('A1', '1');
  typeInto('A1', '6');
  expect(store.getState().isCalculating).toBe(true);
  await expect.poll(() => store.getState().isCalculating).toBe(false);
  // The values 0 to 6 occur 100 times each. A1 goes from 0 to 1 and then to 6, so the last row,
  // which counts sixes, reaches 101 only if the second entry was the one calculated.
  expect([cell('A1'), last()]).toEqual([6, 101]);
});
