/** What the owner does with the selected cells. */
import { toast } from 'sonner';
import {
  getCellDisplayValue,
  isFormulaCell,
  isSourcedClaimCell,
  type Cell,
} from '#shared/spreadsheets/index.ts';
import { copiedFormula, removeRows } from '#shared/spreadsheets/moveReferences.ts';
import { fromClipboardText, toClipboardText } from './cellText.ts';
import { cellIn, insertRows, shiftColumns, writeCell } from './sheetEdits.ts';
import { boundsOf, sheetOf, sheetRowOf, shownRowCount, type Place, type SheetStore } from './sheetStore.ts';

/** `from` is where a formula stood, when its references are to move with it. */
type Copied = { cell: Cell; from?: Place }[][];

/** The clipboard holds values. While it holds these, a paste gives the formulas behind them. */
let lastCopy: { text: string; cells: Copied } | undefined;

/**
 * Both ends are included: `span(2, 4)` gives 2, 3, 4.
 */
const span = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, n) => first + n);

/**
 * The fixed id makes a repeated message replace the one on screen instead of stacking.
 */
export const tellOfSourcedCell = (): void =>
  void toast.info('A sourced value cannot be overwritten. Open it and choose Remove first.', {
    id: 'sourced-cell',
  });

/**
 * Reads by the rows on screen but notes the sheet's own row in `from`, so formulas move by the
 * right distance in a sorted sheet. A sourced cell gives its cached value, which keeps its claim
 * from being bound a second time.
 */
function selectedCells(store: SheetStore): Copied {
  const state = store.getState();
  const { top, bottom, left, right } = boundsOf(state.selection);
  return span(top, bottom).map((shown) =>
    span(left, right).map((col) => {
      const from = { row: sheetRowOf(state, shown), col };
      const cell = cellIn(sheetOf(state), from.row, col) ?? null;
      return { cell: isSourcedClaimCell(cell) ? cell.cachedValue : cell, from };
    }),
  );
}

/** From the selection's first cell on. A selection that has room for them several times is filled with them. */
function spread(store: SheetStore, cells: Copied): void {
  const state = store.getState();
  const { top, bottom, left, right } = boundsOf(state.selection);
  const width = cells.reduce((widest, row) => Math.max(widest, row.length), 0);
  // Six selected rows take a block of two three times over; five do not divide evenly, so the
  // block is written once. A single cell therefore fills any selection.
  const reach = (room: number, size: number) => (room % size === 0 ? room : size);
  const end = {
    row: top + reach(bottom - top + 1, cells.length) - 1,
    col: left + reach(right - left + 1, width) - 1,
  };
  store.edit((_, sheet) => {
    let isWhole = true;
    for (const shown of span(top, end.row)) {
      const row = sheetRowOf(state, shown);
      for (const col of span(left, end.col)) {
        // Pasted rows may differ in length. A place missing from a shorter row is written as null,
        // which empties the cell there.
        const { cell = null, from = { row, col } } =
          cells[(shown - top) % cells.length]?.[(col - left) % width] ?? {};
        // A formula taken from row 2 to row 5 has its references moved by 3. Its old result is
        // dropped, as `edit` calculates anew after the change.
        const moved = isFormulaCell(cell)
          ? {
              formula: copiedFormula(cell.formula, { row: row - from.row, col: col - from.col }),
              value: null,
            }
          : cell;
        // A refused cell does not stop the others, and the owner is told once after the loop.
        if (!writeCell(sheet, row, col, moved)) isWhole = false;
      }
    }
    if (!isWhole) tellOfSourcedCell();
  });
  // Must follow the edit: `select` keeps the selection within the sheet's columns, and the edit
  // may just have added some.
  if (end.row !== bottom || end.col !== right) store.select({ active: { row: top, col: left }, end });
}

export const clearSelection = (store: SheetStore): void => spread(store, [[{ cell: null }]]);

/**
 * The first selected row is the block, repeated down to the last.
 */
export const fillDown = (store: SheetStore): void => spread(store, selectedCells(store).slice(0, 1));

export const fillRight = (store: SheetStore): void =>
  spread(
    store,
    selectedCells(store).map((row) => row.slice(0, 1)),
  );

/** Gives the text for the clipboard. A formula that is cut goes on naming the same cells. */
export function copySelection(store: SheetStore, isCut: boolean): string {
  // Read before a cut clears the selection. Without `from`, cut formulas are later pasted with a
  // shift of 0.
  const cells = selectedCells(store);
  const text = toClipboardText(cells.map((row) => row.map(({ cell }) => cell)));
  lastCopy = { text, cells: isCut ? cells.map((row) => row.map(({ cell }) => ({ cell }))) : cells };
  if (isCut) clearSelection(store);
  return text;
}

export function paste(store: SheetStore, text: string): void {
  // Line ends are evened out first, since the clipboard may give back \r\n where \n was put in. An
  // empty cell copied here can still be pasted to clear others, while empty text from elsewhere
  // does nothing.
  const own = lastCopy?.text === text.replaceAll('\r\n', '\n') ? lastCopy.cells : undefined;
  if (own || text !== '')
    spread(store, own ?? fromClipboardText(text).map((row) => row.map((cell) => ({ cell }))));
}

export function changeRows(store: SheetStore, how: 'before' | 'after' | 'delete'): void {
  const state = store.getState();
  const { top, bottom } = boundsOf(state.selection);
  // Rows that are neighbours on screen may lie apart in the sheet: with order 4, 0, 2, the first
  // two shown are sheet rows 4 and 0, handed to `removeRows` as 5 and 1.
  const rows = span(top, bottom).map((shown) => sheetRowOf(state, shown));
  const place = how === 'before' ? sheetRowOf(state, top) : sheetRowOf(state, bottom) + 1;
  store.edit(({ sheets }, sheet) => {
    if (how === 'delete')
      removeRows(
        sheets,
        sheet,
        rows.map((row) => row + 1),
      );
    else insertRows(sheets, sheet, place, rows.length);
  });
  // `order` lists sheet rows by number, and those numbers have just shifted.
  store.setState({ order: null });
}

export function changeColumns(store: SheetStore, how: 'before' | 'after' | 'delete'): void {
  const { left, right } = boundsOf(store.getState().selection);
  const count = right - left + 1;
  store.edit(({ sheets }, sheet) => {
    // In a sheet without columns the selection still stands at 0, so "after" would ask for 1; the
    // limit brings it back to 0.
    const place = Math.min(how === 'after' ? right + 1 : left, sheet.columns.length);
    shiftColumns(sheets, sheet, place, how === 'delete' ? -count : count);
  });
  store.setState({ order: null });
}

/** Where Ctrl and an arrow lead: to the end of the filled cells, or over a gap to the next one. */
export function edgeFrom(store: SheetStore, start: Place, step: Place): Place {
  const state = store.getState();
  const sheet = sheetOf(state);
  const next = ({ row, col }: Place) => ({ row: row + step.row, col: col + step.col });
  const isInside = ({ row, col }: Place) =>
    row >= 0 && col >= 0 && row < shownRowCount(state) && col < sheet.columns.length;
  const isFilled = ({ row, col }: Place) =>
    (getCellDisplayValue(cellIn(sheet, sheetRowOf(state, row), col)) ?? '') !== '';
  // With columns 0 to 2 and 5 filled, going right from 0 ends at 2, and from 2 at 5. The step must
  // not be 0 in both directions, or the loop would never end.
  const isInBlock = isFilled(start) && isFilled(next(start));
  let place = start;
  // Inside a block it halts before the first empty cell; otherwise it crosses the gap to the first
  // filled one, or to the edge of the grid.
  while (isInside(next(place)) && (!isInBlock || isFilled(next(place)))) {
    place = next(place);
    if (!isInBlock && isFilled(place)) break;
  }
  return place;
}
