/*
 * Draws the sheet through AG Grid while the sheet store keeps the cells, the selection and the
 * entry. Grid rows carry a row index and nothing else, so values, classes and renderers are looked
 * up in the store when a cell is drawn. Mouse events on the wrapper become places, then selections
 * or operand text in the store, and a subscription brings the store's changes back as refreshes
 * and scrolling. The order the grid reaches by sorting or filtering is written to the store.
 * Selections therefore count rows as shown, whereas row data counts them as stored, and the two
 * must not be mixed.
 */
import {
  AllCommunityModule,
  type CellClassParams,
  type ColDef,
  type GridApi,
  ModuleRegistry,
  themeQuartz,
} from 'ag-grid-community';
import { AgGridReact } from 'ag-grid-react';
import { type MouseEvent, type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { compareCells } from '#shared/spreadsheets/engine/cellValues.ts';
import {
  columnLetter,
  DEFAULT_COL_WIDTH,
  getCellDisplayValue,
  HIDDEN_ROW,
  isFormulaCell,
  isSourcedClaimCell,
  type SheetColumn,
  shownDecimals,
} from '#shared/spreadsheets/index.ts';
import { ACTIVE_CELL, CellInput, openActiveCell } from './CellInput.tsx';
import { SourcedClaimCellRenderer, TYPED_RENDERERS } from './cellRenderers.tsx';
import { addressOf, textOf } from './cellText.ts';
import { cellIn, putCell } from './sheetEdits.ts';
import {
  at,
  boundsOf,
  gridRowCount,
  type Place,
  sheetOf,
  sheetRowOf,
  type SheetStore,
  shownRowCount,
  useSheet,
  useSheetStore,
} from './sheetStore.ts';
import './sheet.css';

// The grid takes its features from registered modules, so this has to run before a grid is first
// rendered.
ModuleRegistry.registerModules([AllCommunityModule]);

/**
 * Colours are CSS variables, so the grid follows the page's colours without a new theme object.
 */
const THEME = themeQuartz.withParams({
  accentColor: 'var(--focus)',
  backgroundColor: 'var(--sheet)',
  foregroundColor: 'var(--ink)',
  borderColor: 'var(--line)',
  headerBackgroundColor: 'var(--well)',
  browserColorScheme: 'inherit',
  fontFamily: 'inherit',
  fontSize: 13,
  dataFontSize: 13,
  headerFontWeight: 560,
  rowHeight: 28,
  headerHeight: 29,
  cellHorizontalPadding: 10,
  columnBorder: true,
  headerColumnBorder: true,
  headerColumnResizeHandleColor: 'transparent',
  rowHoverColor: 'transparent',
  wrapperBorder: false,
  wrapperBorderRadius: 0,
});

/** The id of a column is its place; that of the row numbers stands before the first. */
const ROW_NUMBERS = -1;
/** A formula that waits for an operand: a click on a cell then names it. */
const AWAITS_OPERAND = /^=(?:.*[-+*/^&(,:<>=])?\s*$/s;

/** The grid's rows only say which of the sheet's they are. */
interface GridRow {
  /**
   * Index from 0 into the sheet's stored rows. Sorting and filtering do not change it.
   */
  row: number;
}

interface SheetGridProps {
  /**
   * The text area that takes the keyboard for the whole grid. Selecting with the mouse puts the
   * focus there.
   */
  input: RefObject<HTMLTextAreaElement | null>;
  /**
   * The point is in viewport coordinates.
   */
  onMenu: (point: { x: number; y: number }) => void;
}

/** Draws the sheet shown. The grid sorts, filters and scrolls; selecting and editing are the store's. */
export function SheetGrid({ input, onMenu }: SheetGridProps) {
  const store = useSheetStore();
  // Undefined until the grid reports that it is ready. The subscription below waits for it.
  const [grid, setGrid] = useState<GridApi<GridRow>>();
  const rowCount = useSheet((state) => gridRowCount(sheetOf(state)));
  const sheetColumns = useSheet((state) => sheetOf(state).columns);
  // Text compares by content, so a new array with equal columns keeps the same key and the grid
  // need not take in new column definitions.
  const columnsKey = useMemo(() => JSON.stringify(sheetColumns), [sheetColumns]);
  const rows = useMemo(() => Array.from({ length: rowCount }, (_, row) => ({ row })), [rowCount]);
  const columns = useMemo(
    () => columnDefs(store, JSON.parse(columnsKey) as SheetColumn[]),
    [store, columnsKey],
  );
  /** What the cell under the pointer does while the button is down. */
  const drag = useRef<(place: Place) => void>(undefined);

  // The effect returns the unsubscribe function, so a new grid or store ends the old subscription.
  useEffect(() => grid && store.subscribe((now, before) => redraw(grid, now, before)), [grid, store]);

  // Selects from the first shown row to the last. Extending keeps the active cell's column: with
  // that in column 1, a shift-click on header 3 selects columns 1 to 3.
  function selectColumn(col: number, extend: boolean) {
    const state = store.getState();
    const active = { row: 0, col: extend ? state.selection.active.col : col };
    input.current?.focus({ preventScroll: true });
    store.select({ active, end: { row: shownRowCount(state) - 1, col } });
  }

  // Starts a selection or names an operand, and leaves in the drag ref what later mouse moves are
  // to repeat with a new end. A press outside the cells clears that ref and does nothing more.
  function press(event: MouseEvent) {
    const place = placeOf(event.target);
    drag.current = undefined;
    if (!place) return;
    // Otherwise the browser would move the focus away from the entry and begin a text selection.
    event.preventDefault();
    const state = store.getState();
    const { entry, selection } = state;
    // "=" and "=A1+" wait for an operand, but "=A1" does not, so a click then moves the selection
    // instead.
    if (entry && place.col !== ROW_NUMBERS && AWAITS_OPERAND.test(entry.text)) {
      // Places count shown rows, but a formula names stored ones, so the row is translated first.
      const name = ({ row, col }: Place) => addressOf(sheetRowOf(state, row), col);
      // Each move builds on the text from before the press, so a new range replaces the last one.
      // After "=SUM(", dragging from A1 to B3 gives "=SUM(A1:B3", and staying on A1 gives
      // "=SUM(A1" because the set drops the duplicate. Over the row numbers the column would be
      // -1, hence the lower limit of 0.
      drag.current = (end) =>
        store.type(
          entry.text + [...new Set([name(place), name({ ...end, col: Math.max(end.col, 0) })])].join(':'),
        );
      return drag.current(place);
    }
    input.current?.focus({ preventScroll: true });
    // A right click inside the selection keeps it, so the menu applies to the whole range.
    if (event.button !== 0 && isSelected(store, place)) return;
    // A press on a row number selects across the sheet. With five columns, row 2 becomes column 0
    // to column 4.
    const isWholeRow = place.col === ROW_NUMBERS;
    const first = event.shiftKey ? selection.active : place;
    const active = isWholeRow ? { ...first, col: 0 } : first;
    drag.current = (end) =>
      store.select({ active, end: isWholeRow ? { ...end, col: sheetOf(state).columns.length - 1 } : end });
    drag.current(place);
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keyboard's way is the cell input
    <div
      className="sheet-grid relative min-h-0 flex-1 overflow-clip"
      onMouseDown={press}
      // A click on a header selects its column, as in any spreadsheet. The grid would sort by it.
      onClickCapture={(event) => {
        // Only the label counts. Clicks elsewhere in the header, such as on the filter button,
        // still reach the grid.
        const header = (event.target as Element).closest('.ag-header-cell-label')?.closest('.ag-header-cell');
        if (!header) return;
        event.stopPropagation();
        selectColumn(Number(header.getAttribute('col-id')), event.shiftKey);
      }}
      onMouseUp={() => (drag.current = undefined)}
      onMouseMove={({ buttons, target }) => {
        // The button state is checked too, because a release outside the grid is not heard here
        // and would leave the drag in place.
        const place = buttons === 1 && drag.current && placeOf(target);
        if (place) drag.current?.(place);
      }}
      onDoubleClick={({ target }) =>
        (placeOf(target)?.col ?? ROW_NUMBERS) !== ROW_NUMBERS && openActiveCell(store)
      }
      onContextMenu={(event) => {
        const header = (event.target as Element).closest('.ag-header-cell');
        if (!header && !placeOf(event.target)) return;
        event.preventDefault();
        const col = Number(header?.getAttribute('col-id'));
        // A header counts as selected if its column's first shown row is. This keeps a selection
        // of several columns when the menu opens on one of them.
        if (header && !isSelected(store, { row: 0, col })) store.select(at({ row: 0, col }));
        onMenu({ x: event.clientX, y: event.clientY });
      }}
    >
      <CellInput ref={input} />
      <AgGridReact<GridRow>
        theme={THEME}
        rowData={rows}
        columnDefs={columns}
        getRowId={rowIdOf}
        animateRows={false}
        suppressCellFocus
        suppressMovableColumns
        suppressScrollOnNewData
        onGridReady={({ api }) => setGrid(api)}
        onModelUpdated={({ api }) => {
          // Stored row numbers in shown order. If rows 0, 1, 2 are shown as 2, 0, 1, this is [2,
          // 0, 1] and shown row 0 is stored row 2.
          const order: number[] = [];
          api.forEachNodeAfterFilterAndSort(({ data }) => data && order.push(data.row));
          const isArranged = api.isAnyFilterPresent() || api.getColumnState().some(({ sort }) => sort);
          // Null stands for the stored order. With nothing arranged before or now, the store is
          // left alone.
          if (isArranged || store.getState().order) store.setState({ order: isArranged ? order : null });
        }}
        onColumnResized={({ finished, column, source }) => {
          // Takes the end of a drag by the user and leaves out widths set by the grid itself, so
          // one drag makes one edit.
          if (!finished || !column || source !== 'uiColumnResized') return;
          store.edit((_, sheet) => {
            const resized = sheet.columns[Number(column.getColId())];
            if (resized) resized.width = Math.round(column.getActualWidth());
          });
        }}
      />
    </div>
  );
}

/**
 * Ids come from the stored row, so the grid recognises its rows when the row array is rebuilt for
 * a new count.
 */
const rowIdOf = ({ data }: { data: GridRow }) => String(data.row);

type State = ReturnType<SheetStore['getState']>;

/**
 * Compares two store states and passes on to the grid what differs. Sorting comes before
 * refreshing, and scrolling comes last.
 */
function redraw(grid: GridApi<GridRow>, now: State, before: State): void {
  if (grid.isDestroyed()) return;
  // The store has dropped the order, so the grid's sort and filter go too. The model update that
  // follows finds nothing arranged and no order stored, so it writes nothing back and no loop
  // arises.
  if (before.order && !now.order) {
    grid.applyColumnState({ defaultState: { sort: null } });
    grid.setFilterModel(null);
  }
  // Compared by identity, so a new request for the same column is applied again. The default state
  // clears the sort of the other columns.
  if (now.sort && now.sort !== before.sort) {
    const state = [{ colId: String(now.sort.col), sort: now.sort.direction }];
    grid.applyColumnState({ state, defaultState: { sort: null } });
  }
  // New content or another sheet forces a redraw. When only the selection or order moves, the
  // unforced refresh is enough.
  const isChanged = now.content !== before.content || now.sheetIndex !== before.sheetIndex;
  if (isChanged || now.selection !== before.selection || now.order !== before.order) {
    grid.refreshCells({ force: isChanged });
  }
  const { active, end } = now.selection;
  const hasMoved = end.row !== before.selection.end.row || end.col !== before.selection.end.col;
  // Opening an entry brings the active cell into view. Otherwise the moving end of the selection
  // is followed, and without either nothing scrolls.
  const shown = now.entry && !before.entry ? active : hasMoved ? end : undefined;
  if (!shown) return;
  // Whole rows and columns are selected without going to their far end.
  const isWholeRow = shown === end && active.col === 0 && end.col === sheetOf(now).columns.length - 1;
  const isWholeColumn = shown === end && active.row === 0 && end.row === grid.getDisplayedRowCount() - 1;
  if (!isWholeColumn && shown.row < grid.getDisplayedRowCount()) grid.ensureIndexVisible(shown.row);
  // The column may be gone from the grid by now, so it is looked up first.
  if (!isWholeRow && grid.getColumn(String(shown.col))) grid.ensureColumnVisible(String(shown.col));
}

/**
 * Reads a place from the grid's DOM attributes, with the row as shown. Headers and empty space
 * give undefined. The row is still text when tested, so "0" passes.
 */
function placeOf(target: EventTarget): Place | undefined {
  const cell = target instanceof Element ? target.closest('.ag-cell') : null;
  const row = cell?.closest('.ag-row')?.getAttribute('row-index');
  return cell && row ? { row: Number(row), col: Number(cell.getAttribute('col-id')) } : undefined;
}

/**
 * Expects a shown row. For the row number column the row alone decides.
 */
function isSelected(store: SheetStore, { row, col }: Place): boolean {
  const { top, bottom, left, right } = boundsOf(store.getState().selection);
  return row >= top && row <= bottom && (col === ROW_NUMBERS || (col >= left && col <= right));
}

function columnDefs(store: SheetStore, columns: SheetColumn[]): ColDef<GridRow>[] {
  const rowNumbers: ColDef<GridRow> = {
    colId: String(ROW_NUMBERS),
    headerName: 'Row',
    headerComponent: () => <span className="sr-only">Row</span>,
    width: 48,
    pinned: 'left',
    sortable: false,
    resizable: false,
    cellClass: 'sheet-row-number',
    // Numbers follow the stored row, so under a sort they appear out of sequence.
    valueGetter: ({ data }) => (data?.row ?? 0) + 1,
    cellClassRules: {
      'sheet-selected': ({ rowIndex }) => isSelected(store, { row: rowIndex, col: ROW_NUMBERS }),
      'sheet-hidden': ({ data }) => isRowHidden(store, data),
    },
  };
  return [rowNumbers, ...columns.map((column, col) => columnDef(store, column, col))];
}

/**
 * A row beyond the stored ones has no record and counts as not hidden.
 */
const isRowHidden = (store: SheetStore, data?: GridRow): boolean =>
  data !== undefined && sheetOf(store.getState()).rows[data.row]?.[HIDDEN_ROW] === true;

function columnDef(store: SheetStore, column: SheetColumn, col: number): ColDef<GridRow> {
  const { headerName, width, type } = column;
  // The number of decimals is kept until the content changes, so that formatting a cell does not
  // ask for it again each time.
  let counted: { content?: State['content']; decimals: number } = { decimals: 0 };
  const decimals = (): number => {
    const state = store.getState();
    if (counted.content !== state.content)
      counted = { content: state.content, decimals: shownDecimals(sheetOf(state), column) };
    return counted.decimals;
  };
  const cellOf = (data?: GridRow) => data && cellIn(sheetOf(store.getState()), data.row, col);
  const isActive = ({ rowIndex }: CellClassParams) => {
    const { active } = store.getState().selection;
    return active.row === rowIndex && active.col === col;
  };
  return {
    colId: String(col),
    headerName,
    headerComponentParams: { innerHeaderComponent: ColumnHeader, innerHeaderComponentParams: { col } },
    width: width || DEFAULT_COL_WIDTH,
    cellDataType: false,
    filter: true,
    // The raw value is what the grid sorts by. Type and decimals come in with the formatter, while
    // the filter below uses text without them.
    valueGetter: ({ data }) => getCellDisplayValue(cellOf(data)),
    valueFormatter: ({ value }) => textOf(value, type, decimals()),
    filterValueGetter: ({ data }) => textOf(getCellDisplayValue(cellOf(data))),
    // Empty cells come last either way.
    comparator: (a: unknown, b: unknown, _nodeA, _nodeB, isDescending) => {
      // An empty a against a filled b gives 1, so a goes after b. The grid negates the result when
      // descending, so the sign is turned beforehand.
      const emptiness = Number((a ?? '') === '') - Number((b ?? '') === '');
      return (
        emptiness * (isDescending ? -1 : 1) ||
        compareCells(Array.isArray(a) ? null : a, Array.isArray(b) ? null : b)
      );
    },
    cellClassRules: {
      [ACTIVE_CELL]: isActive,
      'sheet-selected': (cell) => !isActive(cell) && isSelected(store, { row: cell.rowIndex, col }),
      'sheet-number': ({ data }) => typeof getCellDisplayValue(cellOf(data)) === 'number',
      'sheet-hidden': ({ data }) => column.isHidden === true || isRowHidden(store, data),
      'sourced-claim-cell': ({ data }) => isSourcedClaimCell(cellOf(data)),
      'formula-frozen': ({ data }) => {
        const cell = cellOf(data);
        // An explicit flag decides, even when it is false. What the formula rests on counts only
        // if there is no flag.
        return isFormulaCell(cell) && Boolean(cell.isFrozen ?? cell.restsOn);
      },
      'formula-error': ({ data }) => {
        const cell = cellOf(data);
        return isFormulaCell(cell) && Boolean(cell.error);
      },
    },
    cellRendererSelector: ({ data }) => {
      const cell = cellOf(data);
      // Rows the grid shows beyond the stored ones get the grid's plain rendering.
      if (!data || data.row >= sheetOf(store.getState()).rows.length) return undefined;
      if (isSourcedClaimCell(cell)) {
        // Unbinding puts the claim's last value in the cell in place of the claim.
        const onUnbind = () => store.edit((_, sheet) => putCell(sheet, data.row, col, cell.cachedValue));
        return { component: SourcedClaimCellRenderer, params: { cell, onUnbind } };
      }
      const component = TYPED_RENDERERS.get(type);
      return component && { component };
    },
  };
}

function ColumnHeader({ displayName, col }: { displayName: string; col: number }) {
  // Subscribes by itself, so headers follow the selection without new column definitions.
  const isInSelection = useSheet(
    ({ selection }) => boundsOf(selection).left <= col && col <= boundsOf(selection).right,
  );
  // A column named after its letter shows it once.
  const letter = columnLetter(col);
  return (
    <span data-selected={isInSelection}>
      <span className="mr-1.5 text-micro text-ink-2">{letter}</span>
      {displayName !== letter && displayName}
    </span>
  );
}
