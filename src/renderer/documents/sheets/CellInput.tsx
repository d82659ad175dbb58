/*
 * Turns keys, typing and clipboard events in the grid into calls on the sheet store. While no
 * entry is open, keys go to `whileSelecting`, which moves the selection or runs a range command;
 * while one is open, they go to `whileEditing`. Both answer whether they took the key, and a key
 * they refuse keeps its browser default, so a plain letter lands in the textarea and reaches the
 * store through its change handler. `useFrameOverActiveCell` lays the open field over the cell
 * that carries the `ACTIVE_CELL` class.
 */
import { type ClipboardEvent, type KeyboardEvent, type RefObject, useLayoutEffect, useRef } from 'react';
import { getCellDisplayValue, isSourcedClaimCell } from '#shared/spreadsheets/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { addressOf, entryOf, textOf } from './cellText.ts';
import {
  clearSelection,
  copySelection,
  edgeFrom,
  fillDown,
  fillRight,
  paste,
  tellOfSourcedCell,
} from './rangeCommands.ts';
import { cellIn } from './sheetEdits.ts';
import {
  activePlace,
  at,
  type Place,
  sheetOf,
  type SheetStore,
  shownRowCount,
  useSheet,
  useSheetStore,
} from './sheetStore.ts';

const PAGE_ROWS = 20;
const ARROWS: Record<string, Place | undefined> = {
  ArrowUp: { row: -1, col: 0 },
  ArrowDown: { row: 1, col: 0 },
  ArrowLeft: { row: 0, col: -1 },
  ArrowRight: { row: 0, col: 1 },
};

/** The grid marks the active cell with this class. */
export const ACTIVE_CELL = 'sheet-active';

/** Opens the active cell for editing; a sourced one shows its source instead. */
export function openActiveCell(store: SheetStore): void {
  // A sourced cell is opened by clicking the button drawn inside it, so nothing happens while the
  // grid has not drawn that cell. This works in a read-only sheet too. For other cells an entry
  // that is already open is left alone, which keeps its text.
  const state = store.getState();
  const { row, col } = activePlace(state);
  const cell = cellIn(sheetOf(state), row, col);
  if (isSourcedClaimCell(cell)) document.querySelector<HTMLElement>(`.${ACTIVE_CELL} button`)?.click();
  else if (state.isEditable && !state.entry)
    store.openEntry(entryOf(cell, sheetOf(state).columns[col]?.type));
}

/**
 * The one field that has the focus while the owner is in the grid, unseen until a cell is edited. Since it is
 * there before the first key, no key waits for an editor to appear.
 */
export function CellInput({ ref }: { ref: RefObject<HTMLTextAreaElement | null> }) {
  const store = useSheetStore();
  const state = useSheet((all) => all);
  const { entry, selection, isEditable } = state;
  const sheet = sheetOf(state);
  const { row, col } = activePlace(state);
  const cell = cellIn(sheet, row, col);
  const column = sheet.columns[col];
  const hasOptions =
    (column?.type === 'select' || column?.type === 'status') && Array.isArray(column.options);
  // Text that starts with = takes the options away, so a formula can be typed into a select column
  // and the vertical arrows no longer pick from the list.
  const options = hasOptions && !entry?.text.startsWith('=') ? (column.options ?? []) : [];
  const isOpen = entry !== null;
  const frame = useFrameOverActiveCell(isOpen);
  /** After a row was filled with Tab, Enter returns to where it began. */
  const rowStart = useRef<{ row: number; col: number }>(undefined);

  // Extending moves only the end of the selection and keeps its active cell. No limits are applied
  // here: ArrowUp in row 0 asks for row -1.
  function go(place: Place, extend = false) {
    store.select(extend ? { ...selection, end: place } : at(place));
  }

  // Tab keeps the column where the run began, and Enter uses it up. From row 1, column 1, two Tabs
  // lead to column 3, and Enter then goes to row 2, column 1. A start remembered for another row
  // is ignored, and the active cell's own column counts instead. Shift reverses either step.
  function stepOn(key: string, isBack: boolean) {
    const { active } = selection;
    const start = rowStart.current?.row === active.row ? rowStart.current : active;
    const step = isBack ? -1 : 1;
    go(key === 'Tab' ? { ...active, col: active.col + step } : { row: active.row + step, col: start.col });
    rowStart.current = key === 'Tab' ? start : undefined;
  }

  /** Answers whether the key was taken. */
  function whileEditing({
    key,
    shiftKey,
    altKey,
    ctrlKey,
    metaKey,
    currentTarget,
  }: KeyboardEvent<HTMLTextAreaElement>) {
    const arrow = ARROWS[key];
    if (key === 'Escape') store.cancelEntry();
    else if (key === 'Enter' && altKey) {
      // `setRangeText` fires no input event, so the new text has to be handed to the store by
      // hand.
      currentTarget.setRangeText('\n', currentTarget.selectionStart, currentTarget.selectionEnd, 'end');
      store.type(currentTarget.value);
    } else if (key === 'Enter' || key === 'Tab') stepOn(key, shiftKey);
    else if (arrow?.row && options.length > 0) {
      // Cycles through the options. With three of them and none chosen (-1), Down gives index 0,
      // while Up first raises -1 to 0 and then gives -1, which `at` reads as the last. Down on the
      // last gives 3 % 3 = 0, the first again.
      const chosen = options.indexOf(entry?.text ?? '');
      store.type(options.at((Math.max(chosen, -Math.max(arrow.row, 0)) + arrow.row) % options.length) ?? '');
    } else if (
      arrow &&
      entry?.isTypedOver &&
      !entry.text.startsWith('=') &&
      !shiftKey &&
      !ctrlKey &&
      !metaKey
    ) {
      // An arrow leaves the cell only from an entry marked `isTypedOver`. In a formula, or with
      // Shift, Ctrl or Meta held, it stays with the text caret.
      go({ row: selection.active.row + arrow.row, col: col + arrow.col });
    } else return false;
    return true;
  }

  function whileSelecting({ key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent) {
    // Ctrl together with Alt does not count as held, because AltGr is reported that way on some
    // keyboards and must still type its character.
    const isHeld = (ctrlKey || metaKey) && !altKey;
    // With Shift the movement goes on from the moving end of the range, not from the active cell.
    const from = shiftKey ? selection.end : selection.active;
    const last = { row: shownRowCount(state) - 1, col: sheet.columns.length - 1 };
    const arrow = altKey ? undefined : ARROWS[key];
    // Lower-cased because Shift and Caps Lock make the key arrive as "Z".
    const command = isHeld ? key.toLowerCase() : '';
    // Moving by arrows, Home or paging ends a Tab run. Single characters and Shift do not, so
    // typing a value or pressing Shift+Tab keeps its start.
    if (key !== 'Tab' && key !== 'Enter' && key.length > 1 && key !== 'Shift') rowStart.current = undefined;

    if (arrow)
      go(
        isHeld ? edgeFrom(store, from, arrow) : { row: from.row + arrow.row, col: from.col + arrow.col },
        shiftKey,
      );
    // At either end of a row Tab leaves the grid, which would otherwise hold the keyboard captive.
    else if (key === 'Tab' && col === (shiftKey ? 0 : last.col)) return false;
    else if (key === 'F2' || (key === 'ArrowDown' && altKey)) openActiveCell(store);
    else if (key === 'Tab' || key === 'Enter') stepOn(key, shiftKey);
    else if (key === 'Home') go({ row: isHeld ? 0 : from.row, col: 0 }, shiftKey);
    else if (key === 'End') {
      // A row counts as filled as soon as it has any key.
      const lastFilled = sheet.rows.findLastIndex((cells) => Object.keys(cells).length > 0);
      go({ row: isHeld ? lastFilled : from.row, col: last.col }, shiftKey);
    } else if (key === 'PageDown' || key === 'PageUp') {
      go({ ...from, row: from.row + (key === 'PageUp' ? -PAGE_ROWS : PAGE_ROWS) }, shiftKey);
    } else if (key === 'Delete' || key === 'Backspace') clearSelection(store);
    else if (command === 'a') store.select({ active: { row: 0, col: 0 }, end: last });
    else if (command === ' ')
      store.select({ active: { row: 0, col }, end: { ...last, col: selection.end.col } });
    else if (key === ' ' && shiftKey) {
      // Widens the range to full rows and keeps the rows of both ends. Ctrl+Space was tested
      // before, so Ctrl+Shift+Space selects columns.
      store.select({ active: { ...selection.active, col: 0 }, end: { ...last, row: selection.end.row } });
    } else if (command === 'y' || (command === 'z' && shiftKey)) store.redo();
    else if (command === 'z') store.undo();
    else if (command === 'd') fillDown(store);
    else if (command === 'r') fillRight(store);
    else return false;
    return true;
  }

  const copy = (isCut: boolean) => (event: ClipboardEvent) => {
    // Inside an open entry the browser copies or cuts the marked text itself. Otherwise the
    // default must be prevented, or the data set here would not reach the clipboard.
    if (isOpen) return;
    event.preventDefault();
    event.clipboardData.setData('text/plain', copySelection(store, isCut));
  };

  return (
    <div ref={frame} className={cn('absolute z-10', !isOpen && 'pointer-events-none top-0 left-0 opacity-0')}>
      <textarea
        ref={ref}
        rows={1}
        data-cell-entry
        spellCheck={false}
        aria-label={`Cell ${addressOf(row, col)}`}
        className="block field-sizing-content min-h-7 max-w-160 min-w-full resize-none bg-sheet px-2.5 py-1 text-ui outline-2 -outline-offset-2 outline-focus"
        value={entry?.text ?? ''}
        readOnly={!isEditable || !column}
        onChange={({ target }) =>
          isSourcedClaimCell(cell) ? tellOfSourcedCell() : store.type(target.value, true)
        }
        onKeyDown={(event) => {
          // During composition Enter and the arrows belong to the input method, so no handler sees
          // them.
          if (event.nativeEvent.isComposing || !(isOpen ? whileEditing(event) : whileSelecting(event)))
            return;
          event.preventDefault();
          event.stopPropagation();
        }}
        onCopy={copy(false)}
        onCut={copy(true)}
        onPaste={(event) => {
          if (isOpen) return;
          event.preventDefault();
          paste(store, event.clipboardData.getData('text/plain'));
        }}
      />
      <p role="status" className="sr-only">
        {`${addressOf(row, col)} ${textOf(getCellDisplayValue(cell))}`}
      </p>
      {isOpen && options.length > 0 && (
        <div
          role="listbox"
          aria-label={column?.headerName}
          className="mt-1 max-h-56 overflow-auto rounded-3 bg-raised p-1.5 text-ui shadow-2"
        >
          {options.map((option) => (
            <div
              key={option}
              role="option"
              tabIndex={-1}
              aria-selected={option === entry.text}
              className="rounded-2 px-2.5 py-1 hover:bg-hover aria-selected:bg-selected"
              onMouseDown={(event) => {
                // Keeps the focus in the textarea, which a mouse press on the option would
                // otherwise take away.
                event.preventDefault();
                store.type(option);
                store.commitEntry();
              }}
            >
              {option}
            </div>
          ))}
        </div>
      )}
    </div>
  );
}

/** The grid scrolls and draws in its own time, so the cell is looked for in every frame. */
function useFrameOverActiveCell(isOpen: boolean) {
  const frame = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = frame.current;
    const area = element?.parentElement;
    if (!isOpen || !element || !area) return;
    let request = 0;
    const follow = () => {
      // The id is replaced in every frame, so the cleanup cancels the request that is still
      // pending.
      request = requestAnimationFrame(follow);
      const cell = area.querySelector(`.${ACTIVE_CELL}`)?.getBoundingClientRect();
      const { left, top } = area.getBoundingClientRect();
      // The position is relative to the parent: a cell at 340 in a parent at 100 gets left:240px.
      // When the active cell is not drawn, the field turns transparent but stays in the page, and
      // so keeps the focus.
      element.style.cssText = cell
        ? `left:${cell.left - left}px;top:${cell.top - top}px;min-width:${cell.width}px`
        : 'left:0;top:0;opacity:0';
    };
    follow();
    return () => {
      cancelAnimationFrame(request);
      // Without the inline style, the classes for the closed state place and hide the field again.
      element.style.cssText = '';
    };
  }, [isOpen]);
  return frame;
}
