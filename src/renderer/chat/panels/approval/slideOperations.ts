/*
 * Recognises requests that edit slides or spreadsheets and puts each of their steps into a short
 * line for the owner. A request comes either from a tool of its own or inside the `patch` of the
 * general `edit` tool. Slide steps are worded first, then sheet steps, and a step known to neither
 * shows its raw `op`. The operations are a model's writing, so their values are checked or turned
 * into text before they are shown.
 */
import { isRecord } from '#shared/isRecord.ts';

type Args = Record<string, unknown>;

/** One step of an edit of slides or of a spreadsheet, as it was written by a model. */
export type SlideOperation = Args & { op: string };

const TOOLS = new Set(['edit_slides', 'edit_spreadsheet']);
const TARGETS = new Set<unknown>(['slides', 'spreadsheet']);
const MAX_CHARS = 60;

/**
 * The tools of their own carry `operations` at the top level, `edit` carries them in `patch` and
 * needs a matching `target`. `documentEditOf` turns down whatever is accepted here, so a change to
 * this test also moves requests between the two kinds of card.
 */
export function isSlideEditArgs(toolName: string, args: Args): boolean {
  if (TOOLS.has(toolName)) return Array.isArray(args.operations);
  return (
    toolName === 'edit' &&
    TARGETS.has(args.target) &&
    isRecord(args.patch) &&
    Array.isArray(args.patch.operations)
  );
}

/** The edit itself, without the envelope of the tool that takes all kinds of edits. */
export const unwrapSlideEditArgs = (toolName: string, args: Args): Args =>
  toolName === 'edit' && isRecord(args.patch) ? args.patch : args;

/**
 * Objects, booleans and missing values become an empty string, which callers use to leave out a
 * part or to choose a default.
 */
const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

const quote = (text: unknown): string => {
  const shown = asText(text);
  // The three dots count towards the limit: a text of 61 characters is cut to 57 plus "...", which
  // makes 60, while one of exactly 60 stays whole.
  return `"${shown.length > MAX_CHARS ? `${shown.slice(0, MAX_CHARS - 3)}...` : shown}"`;
};

/** Says what one step does. */
export function describeSlideOp(operation: SlideOperation): string {
  const { op } = operation;
  switch (op) {
    case 'rewrite_text':
      // Only a missing text leaves the end blank; an empty one shows as `""`, so clearing the text
      // is visible.
      return `Change text to ${operation.plaintext === undefined ? '' : quote(operation.plaintext)}`;
    case 'format_text': {
      const formats = formatsOf(isRecord(operation.format) ? operation.format : {});
      return formats.length > 0 ? `Format text: ${formats.join(', ')}` : 'Format text';
    }
    case 'update_element':
      return 'Move or resize element';
    case 'remove_element':
      return 'Remove element from slide';
    case 'add_element': {
      const role = asText(operation.role);
      return `Add new ${asText(operation.elementType) || 'textbox'}${role && ` (${role})`}`;
    }
    case 'add_slide':
      return 'Add a new blank slide';
    case 'duplicate_slide':
      return 'Duplicate slide';
    case 'delete_slide_by_id':
      return 'Delete slide';
    case 'reorder_slide': {
      const { newIndex } = operation;
      // `newIndex` counts from 0 and people count from 1, so 2 reads as position 3. Anything but a
      // number reads as position 1.
      return `Move slide to position ${typeof newIndex === 'number' ? newIndex + 1 : 1}`;
    }
    case 'change_theme':
      return `Change theme to "${asText(operation.themeId)}"`;
    default:
      // The raw `op` is the last resort, so an unknown step still gets a line.
      return describeSheetOp(operation) ?? op;
  }
}

function describeSheetOp({ op, sheet, row, rows, values, name, column }: SlideOperation): string | undefined {
  // Empty without a sheet name, otherwise it brings its own leading space, as in " (Costs)", so it
  // can be appended as it is.
  const where = asText(sheet) && ` (${asText(sheet)})`;
  const list: unknown[] = Array.isArray(rows) ? rows : [];
  // JSON lets numbers, booleans and nested values show too. The outer quotes of a string are
  // stripped because `quote` adds its own: `Paid` and 12 come out as `"Paid"` and `"12"`, and null
  // as the bare word empty.
  const cellsOf = (cells: unknown) =>
    Object.entries(isRecord(cells) ? cells : {})
      .map(
        ([header, value]) =>
          `${header}: ${value === null ? 'empty' : quote(JSON.stringify(value).replaceAll(/^"|"$/g, ''))}`,
      )
      .join(', ');
  switch (op) {
    case 'set_cells':
      // Without readable values this gives undefined, and the caller falls back to the raw `op`.
      return isRecord(values) ? `Change row ${asText(row)}${where}: ${cellsOf(values)}` : undefined;
    case 'append_rows':
      // One row is spelled out cell by cell, several are only counted. Rows that are no list count
      // as 0.
      return list.length === 1 ? `Add a row${where}: ${cellsOf(list[0])}` : `Add ${list.length} rows${where}`;
    case 'delete_rows':
      return `Delete ${list.length === 1 ? 'row' : 'rows'} ${list.map(asText).join(', ')}${where}`;
    case 'add_column':
      return `Add column ${quote(name)}${where}`;
    case 'rename_column':
      return `Rename column ${quote(column)} to ${quote(name)}${where}`;
    case 'add_sheet':
      return `Add sheet ${quote(name)}`;
    default:
      return undefined;
  }
}

/**
 * Goes by truthiness, so `bold: false` is not mentioned, and neither is a size of 0.
 */
const formatsOf = ({ bold, italic, underline, fontSize, color, fontFamily }: Args): string[] => [
  ...(bold ? ['Bold'] : []),
  ...(italic ? ['Italic'] : []),
  ...(underline ? ['Underline'] : []),
  ...(fontSize ? [`Size ${asText(fontSize)}`] : []),
  ...(color ? [`Color ${asText(color)}`] : []),
  ...(fontFamily ? [`Font ${asText(fontFamily)}`] : []),
];
