/** What stands around the grid: the formula bar, the menu of rows and columns, the tabs of the sheets. */
import { Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { HIDDEN_ROW, isFormulaCell, isSourcedClaimCell } from '#shared/spreadsheets/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { addressOf, entryOf } from './cellText.ts';
import { changeColumns, changeRows, clearSelection, fillDown } from './rangeCommands.ts';
import { addSheet, cellIn, removeActiveSheet } from './sheetEdits.ts';
import { activePlace, boundsOf, sheetOf, useSheet, useSheetStore, type SheetStore } from './sheetStore.ts';

/**
 * Says which name is to change: that of the shown sheet, or that of the active cell's column.
 */
export type Renamed = 'sheet' | 'column';

/** It shares its draft with the cell. `onDone` hands the keyboard back to the grid. */
export function FormulaBar({ onDone }: { onDone: () => void }) {
  const store = useSheetStore();
  const state = useSheet((all) => all);
  const { row, col } = activePlace(state);
  // False when the sheet has no column at the active place, for example when it has no columns at
  // all. The bar then shows a dash and is disabled.
  const hasCell = col < sheetOf(state).columns.length;
  const cell = cellIn(sheetOf(state), row, col);
  // The mark is kept under a key of the row object itself, beside its cells. A row that does not
  // exist counts as not hidden.
  const isRowHidden = sheetOf(state).rows[row]?.[HIDDEN_ROW] === true;
  // A hidden row is named before a hidden column, so only one notice shows when both apply. With
  // neither, the value is falsy and no notice is drawn.
  const hiddenPart = isRowHidden ? 'row' : sheetOf(state).columns[col]?.isHidden && 'column';
  return (
    <>
      <span className="w-16 shrink-0 border-r border-line pl-2 text-ui font-semibold">
        {hasCell ? addressOf(row, col) : '—'}
      </span>
      <span aria-hidden className="px-2 text-ui text-ink-2 italic">
        fx
      </span>
      <textarea
        rows={1}
        wrap="off"
        data-cell-entry
        aria-label="Formula"
        spellCheck={false}
        className="min-w-0 flex-1 resize-none overflow-hidden rounded-1 px-1 py-1 font-mono text-ui placeholder:text-ink-3"
        placeholder={hasCell ? 'Enter a value or =formula' : 'Select a cell'}
        disabled={!hasCell}
        readOnly={!state.isEditable || isSourcedClaimCell(cell)}
        value={state.entry?.text ?? entryOf(cell, sheetOf(state).columns[col]?.type)}
        onChange={(event) => store.type(event.target.value)}
        onKeyDown={(event) => {
          // Other keys keep their default, so Tab leaves the bar and arrows move the caret. Enter
          // that confirms a composition must not commit the entry.
          if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
          // Otherwise Enter would also put a line break into the textarea.
          event.preventDefault();
          // The entry is committed or cancelled first, and only then does the keyboard go back to
          // the grid.
          if (event.key === 'Enter') store.commitEntry();
          else store.cancelEntry();
          onDone();
        }}
      />
      {hiddenPart && (
        <span className="shrink-0 px-2 text-small text-ink-2">{`This ${hiddenPart} is hidden in Excel`}</span>
      )}
      {isFormulaCell(cell) && (cell.isFrozen || cell.restsOn) && (
        <span className="shrink-0 px-2 text-small text-needs-ink">
          {cell.isFrozen
            ? 'Imported result: not recalculated here'
            : `Rests on ${cell.restsOn}, which is not recalculated here`}
        </span>
      )}
    </>
  );
}

/**
 * Offers the commands for the selected rows and columns. Row and column commands receive only the
 * store and a direction, so the counts worked out here serve the labels and the disabled states,
 * not the commands.
 */
export function RangeMenuItems({ onRename }: { onRename: (what: Renamed) => void }) {
  const store = useSheetStore();
  const { top, bottom, left, right } = boundsOf(useSheet((state) => state.selection));
  // Deleting is disabled when the selection spans every column: with 3 columns and 0 to 2
  // selected, 2 - 0 + 1 >= 3. Renaming needs at least one column.
  const columnCount = useSheet((state) => sheetOf(state).columns.length);
  const isArranged = useSheet((state) => state.order !== null);
  // A selection of several columns is sorted by its leftmost one. The sort is set as state of the
  // store and does not go through `store.edit`, unlike a change of the content.
  const sort = (direction: 'asc' | 'desc') => store.setState({ sort: { col: left, direction } });
  // Both edges belong to the selection, so top 2 and bottom 4 make "3 rows".
  const rows = top === bottom ? 'row' : `${bottom - top + 1} rows`;
  const columns = left === right ? 'column' : `${right - left + 1} columns`;
  return (
    <>
      <MenuItem onSelect={() => changeRows(store, 'before')}>{`Insert ${rows} above`}</MenuItem>
      <MenuItem onSelect={() => changeRows(store, 'after')}>{`Insert ${rows} below`}</MenuItem>
      <MenuItem onSelect={() => changeColumns(store, 'before')}>{`Insert ${columns} left`}</MenuItem>
      <MenuItem onSelect={() => changeColumns(store, 'after')}>{`Insert ${columns} right`}</MenuItem>
      <MenuSeparator />
      <MenuItem onSelect={() => sort('asc')}>Show sorted A to Z</MenuItem>
      <MenuItem onSelect={() => sort('desc')}>Show sorted Z to A</MenuItem>
      {isArranged && (
        <MenuItem onSelect={() => store.setState({ order: null })}>Clear sort and filters</MenuItem>
      )}
      <MenuSeparator />
      <MenuItem disabled={columnCount === 0} onSelect={() => onRename('column')}>
        Rename column
      </MenuItem>
      <MenuItem disabled={top === bottom} onSelect={() => fillDown(store)}>
        Fill down
      </MenuItem>
      <MenuItem onSelect={() => clearSelection(store)}>Clear cells</MenuItem>
      <MenuSeparator />
      <MenuItem destructive onSelect={() => changeRows(store, 'delete')}>{`Delete ${rows}`}</MenuItem>
      <MenuItem
        destructive
        disabled={right - left + 1 >= columnCount}
        onSelect={() => changeColumns(store, 'delete')}
      >{`Delete ${columns}`}</MenuItem>
    </>
  );
}

export function SheetMenuItems({ onRename }: { onRename: (what: Renamed) => void }) {
  const store = useSheetStore();
  // The last sheet cannot be deleted from here, so `removeActiveSheet` is not called from this
  // menu with a single sheet.
  const isOnly = useSheet((state) => state.content.sheets.length === 1);
  return (
    <>
      <MenuItem icon={Pencil} onSelect={() => onRename('sheet')}>
        Rename sheet
      </MenuItem>
      <MenuItem destructive icon={Trash2} disabled={isOnly} onSelect={() => store.edit(removeActiveSheet)}>
        Delete sheet
      </MenuItem>
    </>
  );
}

/**
 * Shows one button per sheet. A sheet without a name is labelled by its position, so the second
 * one reads "Sheet2"; that label is not stored. Only renaming and adding depend on `isEditable`;
 * switching sheets works in a read-only one too.
 */
export function SheetTabs({ onRename, onShown }: { onRename: (what: Renamed) => void; onShown: () => void }) {
  const store = useSheetStore();
  const sheets = useSheet((state) => state.content.sheets);
  const shown = useSheet((state) => state.sheetIndex);
  const isEditable = useSheet((state) => state.isEditable);
  return (
    <nav aria-label="Sheets" className="flex min-w-0 flex-wrap items-center gap-0.5">
      {sheets.map(({ name }, index) => (
        <Button
          // oxlint-disable-next-line react/no-array-index-key -- two sheets may have one name
          key={index}
          size="sm"
          variant="quiet"
          aria-current={index === shown}
          className={cn(index === shown && 'bg-selected text-ink')}
          onClick={() => {
            // A double click sends its click events first, so the sheet is already the shown one
            // when `onRename` is called for it.
            store.showSheet(index);
            onShown();
          }}
          onDoubleClick={() => isEditable && onRename('sheet')}
        >
          {name || `Sheet${index + 1}`}
        </Button>
      ))}
      <IconButton
        icon={Plus}
        label="Add sheet"
        disabled={!isEditable}
        onClick={() => {
          store.edit(addSheet);
          onShown();
        }}
      />
    </nav>
  );
}

/**
 * Changes the name inside one `store.edit`. Formulas are not rewritten: after a sheet is renamed,
 * those that seem to use the old name only lead to a warning. A column returns early and is not
 * checked.
 */
function rename(store: SheetStore, what: Renamed, name: string): void {
  // The active column is read when the dialog is submitted, not when it was opened.
  const { col } = store.getState().selection.active;
  store.edit(({ sheets }, sheet) => {
    const column = sheet.columns[col];
    if (what === 'column') {
      if (column) column.headerName = name;
      return;
    }
    // Kept before the assignment below, since the search needs the name that formulas still use.
    const old = sheet.name;
    sheet.name = name;
    // Looks through all sheets, the renamed one included. A row's values can also hold the
    // hidden-row mark, so they are filtered down to formula cells.
    const formulas = sheets.flatMap(({ rows }) =>
      rows.flatMap((row) => Object.values(row).filter(isFormulaCell)),
    );
    // A reference is written plain or in quotes, with inner quotes doubled. For a sheet named
    // Bob's the marks are Bob's! and Bob''s'!, the second matching the end of 'Bob''s'!A1. The
    // opening quote is left out of the mark.
    const marks = [`${old}!`, `${old.replaceAll("'", "''")}'!`];
    // Submitting the name unchanged gives no warning, since the references still fit.
    if (old !== name && formulas.some(({ formula }) => marks.some((mark) => formula.includes(mark)))) {
      toast.warning(`Some formulas still name "${old}" and now read empty cells. Change them, or undo.`);
    }
  });
}

export function RenameDialog({ what, onClose }: { what: Renamed; onClose: () => void }) {
  const store = useSheetStore();
  // Read once, when the dialog appears, so later changes in the store do not overwrite what is
  // being typed. A missing column starts with an empty field.
  const [name, setName] = useState(() => {
    const state = store.getState();
    const sheet = sheetOf(state);
    return what === 'sheet' ? sheet.name : (sheet.columns[state.selection.active.col]?.headerName ?? '');
  });
  const title = what === 'sheet' ? 'Rename sheet:' : 'Rename column:';
  return (
    <FormDialog
      title={title}
      submitLabel="Rename"
      onSubmit={() => {
        // A blank name closes the dialog and changes nothing; any other is stored without the
        // spaces around it.
        if (name.trim() !== '') rename(store, what, name.trim());
        onClose();
      }}
      onClose={onClose}
    >
      <Input aria-label={title} value={name} onChange={(event) => setName(event.target.value)} />
    </FormDialog>
  );
}
