/*
 * Holds the one list of edit operations, from which both the text for the model and the check of
 * an operation's name are made, so the two cannot drift apart. Each editable kind has a target,
 * its operations and notes. Describing a kind for a task also records that the task has been told,
 * and a caller can ask for that later. The check of a name looks at own keys only, so "toString"
 * does not pass as an operation.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { isRecord } from '#shared/isRecord.ts';
import { BUILTIN_THEMES } from '#shared/slides/index.ts';

/** What the edit tool can do, with the fields of each operation as a model is told of them. */
export const EDIT_OPERATIONS = {
  blocks: {
    update_block: '{ id, content?, type?, props? }',
    insert_blocks: '{ blocks, referenceId?, placement: "before" | "after" }, at the top without a reference',
    replace_blocks: '{ ids, blocks }',
    remove_blocks: '{ ids }',
    move_block: '{ id, referenceId, placement }',
  },
  passages: {
    replace: '{ find, content }',
    insert_after: '{ find, content }',
    insert_before: '{ find, content }',
    delete: '{ find }',
  },
  slides: {
    rewrite_text: '{ slideId, elementId, plaintext }',
    format_text: '{ slideId, elementId, format: { bold, italic, underline, fontSize, color, fontFamily } }',
    update_element:
      '{ slideId, elementId, rect?: { x, y, w, h }, style?: { fill, stroke, strokeWidth, padding } }',
    remove_element: '{ slideId, elementId }',
    add_element:
      '{ slideId, elementType: "textbox" | "shape" | "image", role?: "title" | "subtitle" | "body", plaintext?, shape?, src?, rect? }',
    add_slide: '{ afterSlideId?, newSlideId? }: choose an id to fill it in the same call',
    duplicate_slide: '{ slideId }',
    delete_slide_by_id: '{ slideId }',
    reorder_slide: '{ slideId, newIndex }, from 0',
    change_theme: `{ themeId: ${BUILTIN_THEMES.map(({ id }) => id).join(' | ')} }`,
  },
  spreadsheet: {
    set_cells: '{ row, values: { "<column header or letter>": value } }',
    append_rows: '{ rows: [values] }',
    delete_rows: '{ rows: [numbers] }',
    add_column: '{ name }',
    rename_column: '{ column, name }',
    add_sheet: '{ name, columns: [headers] }',
  },
} as const;

/**
 * Taken from the list itself, so an operation added there is part of the type at once.
 */
export type EditOperationName<Kind extends keyof typeof EDIT_OPERATIONS> =
  keyof (typeof EDIT_OPERATIONS)[Kind];

/**
 * The groups are shared between kinds: a document takes blocks and passages, nine operations in
 * all, while a web page takes the four for passages only.
 */
const { blocks, passages, slides, spreadsheet } = EDIT_OPERATIONS;

const QUOTING =
  'find quotes a passage that occurs once, and its formatting stays. Content of several lines is read as markdown.';

/** Each kind of thing that can be edited: how the tool calls it, what can be done to it, and what to know for that. */
const EDITABLE = {
  document: {
    target: 'document',
    operations: { ...blocks, ...passages },
    notes: `A block is { type, props?, content, children? } of the type paragraph, heading (props.level), bulletListItem, numberedListItem, checkListItem, quote, codeBlock, divider or table (content { rows: [{ cells: ["text"] }] }). Its content is plain text, never markdown, or runs [{ type: "text", text, styles: { bold: true } }]. ${QUOTING}`,
  },
  web_page: { target: 'document', operations: passages, notes: QUOTING },
  slides: {
    target: 'slides',
    operations: slides,
    notes: 'A slide has 960 x 540 points. Colours are written as #RRGGBB.',
  },
  spreadsheet: {
    target: 'spreadsheet',
    operations: spreadsheet,
    notes:
      'Each takes sheet, a name; the first by default. Row 1 is the first below the headers, in formulas too. Give numbers as numbers; a text that begins with "=" is a formula; null empties a cell.',
  },
};

export type EditableKind = keyof typeof EDITABLE;

/**
 * Keyed by the task object itself, so a copy of a task counts as one that has been told nothing.
 * The weak keys let an entry go together with its task.
 */
const toldTo = new WeakMap<AgentTask, Set<EditableKind>>();

/** What a model must know to edit such a thing. */
export function describeEditOperations(task: AgentTask, kind: EditableKind): string {
  // Recorded as soon as the text is made. Whoever calls this has to pass the text on to the model,
  // or the task will pass for informed when it is not.
  toldTo.set(task, (toldTo.get(task) ?? new Set()).add(kind));
  const { target, operations, notes } = EDITABLE[kind];
  // Gives one line for each operation, such as "remove_blocks { ids }".
  const lines = Object.entries(operations).map(([op, fields]) => `${op} ${fields}`);
  return [`For edit with the target "${target}", each as { op, ...fields }:`, ...lines, notes].join('\n');
}

/**
 * Asks for the exact kind. Having been told of a document does not cover a web page, although both
 * are edited under the target "document". A task without an entry gives false, not undefined.
 */
export const knowsEditOperations = (task: AgentTask, kind: EditableKind): boolean =>
  toldTo.get(task)?.has(kind) === true;

/** Whether there is such an operation; its fields may still be wrong. */
export const isEditOperation = (kind: EditableKind, operation: unknown): boolean =>
  isRecord(operation) && Object.hasOwn(EDITABLE[kind].operations, String(operation.op));
