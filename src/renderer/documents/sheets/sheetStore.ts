/** One open spreadsheet: its content, what is selected, the entry being typed, and the way back. */
import { createContext, useContext } from 'react';
import { createStore, useStore } from 'zustand';
import {
  parseSpreadsheetForEditing,
  serializeSpreadsheetContent,
  type Sheet,
  type SpreadsheetContent,
} from '#shared/spreadsheets/index.ts';
import { type Evaluation, TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import { cellOfTyped, entryOf } from './cellText.ts';
import { cellIn, readWorkbook, writeCell } from './sheetEdits.ts';

const MAX_UNDO_STEPS = 200;
const MAX_UNDO_CHARS = 50_000_000;
/** No key waits longer for the formulas: the rest follows in pieces. */
const CALCULATION_MS = 40;

export interface Place {
  row: number;
  col: number;
}

/** Its rows are those on screen, which sorting and filtering make differ from the sheet's. */
interface Selection {
  /** The cell that typing goes into. */
  active: Place;
  /** The opposite corner. */
  end: Place;
}

/** Its row is the sheet's. */
interface Entry extends Place {
  text: string;
  isDirty: boolean;
  /** Begun by typing over the cell: an arrow key then ends it instead of moving the caret. */
  isTypedOver: boolean;
}

interface Step {
  text: string;
  sheetIndex: number;
  selection: Selection;
}

interface SheetState {
  content: SpreadsheetContent;
  sheetIndex: number;
  selection: Selection;
  /** The sheet's rows in the order shown, when that is not their own. */
  order: number[] | null;
  /** The sorting last asked for; the grid carries it out and answers with `order`. */
  sort?: { col: number; direction: 'asc' | 'desc' };
  entry: Entry | null;
  past: Step[];
  future: Step[];
  /** Some formulas still show what they came to before. */
  isCalculating: boolean;
  isEditable: boolean;
  /** Any other text must not be edited: the first key would replace it with an empty sheet. */
  isSpreadsheet: boolean;
}

export const at = (place: Place): Selection => ({ active: place, end: place });
const FIRST_CELL = at({ row: 0, col: 0 });
const NO_SHEET: Sheet = { name: '', columns: [], rows: [] };

export const sheetOf = ({ content, sheetIndex }: SheetState): Sheet => content.sheets[sheetIndex] ?? NO_SHEET;

/** Empty rows follow the last, so that there is always room to type. The number seldom changes. */
export const gridRowCount = (sheet: Sheet): number => Math.ceil((sheet.rows.length + 20) / 100) * 100;

export const shownRowCount = (state: SheetState): number =>
  state.order?.length ?? gridRowCount(sheetOf(state));

export function sheetRowOf(state: SheetState, shown: number): number {
  const { order } = state;
  return order ? (order[shown] ?? gridRowCount(sheetOf(state)) + shown - order.length) : shown;
}

export const boundsOf = ({ active, end }: Selection) => ({
  top: Math.min(active.row, end.row),
  bottom: Math.max(active.row, end.row),
  left: Math.min(active.col, end.col),
  right: Math.max(active.col, end.col),
});

/** The active cell, by the sheet's own row. */
export const activePlace = (state: SheetState): Place => ({
  row: sheetRowOf(state, state.selection.active.row),
  col: state.selection.active.col,
});

/** Whether the evaluation has come to its end. */
function evaluateFor(milliseconds: number, evaluation: Evaluation): boolean {
  const end = performance.now() + milliseconds;
  while (!evaluation.next().done) if (performance.now() >= end) return false;
  return true;
}

export type SheetStore = ReturnType<typeof createSheetStore>;

export function createSheetStore(initialText: string) {
  let report: ((text: string) => void) | undefined;
  /** The content without the entry. */
  let settled = initialText;
  let reported = initialText;
  const content = readWorkbook(initialText);
  let unfinished: { evaluation: Evaluation; finish: () => void } | undefined;
  const store = createStore<SheetState>(() => ({
    content,
    sheetIndex: content.activeSheet,
    selection: FIRST_CELL,
    order: null,
    entry: null,
    past: [],
    future: [],
    isCalculating: false,
    isEditable: true,
    isSpreadsheet: parseSpreadsheetForEditing(initialText) !== null,
  }));
  const { getState: get, setState: set } = store;
  open(content);

  /** Evaluates the content in place, in the time that there is, and takes the place of an earlier evaluation. */
  function calculate(content: SpreadsheetContent, isImported: boolean, whenLate: () => void): void {
    const evaluation = new TavrinFormulaEngine(content).evaluateInSteps(isImported);
    const isDone = evaluateFor(CALCULATION_MS, evaluation);
    const finish = () => {
      unfinished = undefined;
      set({ content: { ...content }, isCalculating: false });
      whenLate();
    };
    unfinished = isDone ? undefined : { evaluation, finish };
    if (get().isCalculating === isDone) set({ isCalculating: !isDone });
    const goOn = () => {
      if (unfinished?.evaluation !== evaluation) return;
      if (evaluateFor(CALCULATION_MS, evaluation)) finish();
      else setTimeout(goOn);
    };
    if (!isDone) setTimeout(goOn);
  }

  /** Opening computes what is out of date, and keeps the stored result of what cannot be computed here. */
  function open(content: SpreadsheetContent): SpreadsheetContent {
    calculate(content, true, () => {});
    return content;
  }

  function publish(): void {
    const state = get();
    const { content, entry, sheetIndex } = state;
    let text = settled;
    if (entry?.isDirty) {
      const { columns, rows } = sheetOf(state);
      const sheet = { ...sheetOf(state), columns: [...columns], rows: [...rows] };
      writeCell(sheet, entry.row, entry.col, cellOfTyped(entry.text, columns[entry.col]?.type));
      text = serializeSpreadsheetContent({ ...content, sheets: content.sheets.with(sheetIndex, sheet) });
    }
    if (text === reported) return;
    reported = text;
    report?.(text);
  }

  const here = (): Step => ({ text: settled, sheetIndex: get().sheetIndex, selection: get().selection });

  function show(content: SpreadsheetContent, sheetIndex: number, wanted = get().selection): void {
    const state = get();
    const sheet = content.sheets[sheetIndex] ?? NO_SHEET;
    const order = sheetIndex === state.sheetIndex ? state.order : null;
    const within = ({ row, col }: Place) => ({
      row: Math.max(0, Math.min(row, (order?.length ?? gridRowCount(sheet)) - 1)),
      col: Math.max(0, Math.min(col, sheet.columns.length - 1)),
    });
    set({
      content,
      sheetIndex,
      order,
      selection: { active: within(wanted.active), end: within(wanted.end) },
    });
  }

  function apply(change: (content: SpreadsheetContent, sheet: Sheet) => void): boolean {
    const { content, sheetIndex } = get();
    const before = serializeSpreadsheetContent({ ...content, activeSheet: sheetIndex });
    const next = JSON.parse(before) as SpreadsheetContent;
    change(next, next.sheets[sheetIndex] ?? NO_SHEET);
    if (serializeSpreadsheetContent(next) === before) return false;
    const settle = () => void (settled = serializeSpreadsheetContent(next));
    calculate(next, false, () => {
      settle();
      publish();
    });
    settle();
    show(next, next.activeSheet, next.activeSheet === sheetIndex ? undefined : FIRST_CELL);
    return true;
  }

  function record(change: Parameters<typeof apply>[0]): void {
    const step = here();
    if (apply(change)) {
      const kept = Math.min(MAX_UNDO_STEPS, Math.ceil(MAX_UNDO_CHARS / settled.length));
      set({ past: [...get().past, step].slice(-kept), future: [] });
    }
    publish();
  }

  function commitEntry(): void {
    const { entry } = get();
    if (!entry) return;
    set({ entry: null });
    if (entry.isDirty) {
      const { row, col, text } = entry;
      record((_, sheet) => writeCell(sheet, row, col, cellOfTyped(text, sheet.columns[col]?.type)));
    }
  }

  function travel(from: 'past' | 'future', to: 'past' | 'future'): void {
    commitEntry();
    const step = get()[from].at(-1);
    if (!step || !get().isEditable) return;
    set({ [from]: get()[from].slice(0, -1), [to]: [...get()[to], here()] });
    settled = step.text;
    show(open(readWorkbook(settled)), step.sheetIndex, step.selection);
    publish();
  }

  return {
    ...store,

    /** The listener gets the whole content after every change, also after every key of an entry that is not ended. */
    reportTo(listener: (text: string) => void): void {
      report = listener;
    },

    commitEntry,

    /** Ends what was begun, so that the page holds it. */
    close(): void {
      commitEntry();
      if (unfinished && evaluateFor(Infinity, unfinished.evaluation)) unfinished.finish();
    },

    undo: () => travel('past', 'future'),
    redo: () => travel('future', 'past'),

    /** One step that can be undone. `change` gets a copy to work on. */
    edit(change: Parameters<typeof apply>[0]): void {
      commitEntry();
      if (get().isEditable) record(change);
    },

    /** Takes another workbook as it is, with the results that it has stored. */
    replace(text: string): void {
      commitEntry();
      set({ past: [...get().past, here()], future: [], order: null });
      settled = text;
      unfinished = undefined;
      set({ isCalculating: false });
      const content = readWorkbook(text);
      show(content, content.activeSheet, FIRST_CELL);
      publish();
    },

    /** A change that is not the owner's: no step, and an entry goes on. */
    follow(change: Parameters<typeof apply>[0]): void {
      if (apply(change)) publish();
    },

    /** Opens the active cell with its own text. */
    openEntry: (text: string) =>
      set({ entry: { ...activePlace(get()), text, isDirty: false, isTypedOver: false } }),

    type(text: string, isTypedOver = false): void {
      set({ entry: { ...(get().entry ?? { ...activePlace(get()), isTypedOver }), text, isDirty: true } });
      publish();
    },

    cancelEntry(): void {
      set({ entry: null });
      publish();
    },

    select(selection: Selection): void {
      commitEntry();
      show(get().content, get().sheetIndex, selection);
    },

    showSheet(index: number): void {
      commitEntry();
      if (index !== get().sheetIndex) show(get().content, index, FIRST_CELL);
    },

    /** What the page holds. When somebody else wrote it, undoing would undo their work, so the steps go. */
    receive(text: string): void {
      if (text === reported) return;
      settled = reported = text;
      const content = open(readWorkbook(text));
      const { entry, sheetIndex } = get();
      const sheet = content.sheets[sheetIndex];
      // Where their text has what is being typed, the next key goes on with it and does not replace it.
      const goesOn =
        entry &&
        sheet &&
        entryOf(cellIn(sheet, entry.row, entry.col)) ===
          entryOf(cellOfTyped(entry.text, sheet.columns[entry.col]?.type));
      set({
        entry: goesOn ? entry : null,
        past: [],
        future: [],
        isSpreadsheet: parseSpreadsheetForEditing(text) !== null,
      });
      show(content, Math.min(get().sheetIndex, content.sheets.length - 1));
    },
  };
}

export const SheetStoreContext = createContext<SheetStore | null>(null);

export function useSheetStore(): SheetStore {
  const store = useContext(SheetStoreContext);
  if (!store) throw new Error('This belongs inside a spreadsheet editor');
  return store;
}

export const useSheet = <Value>(select: (state: SheetState) => Value): Value =>
  useStore(useSheetStore(), select);
