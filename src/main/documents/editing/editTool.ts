import { z } from 'zod';
import type { ToolDefinition } from '#main/tools/index.ts';
import { BUILTIN_THEMES } from '#shared/slides/index.ts';
import {
  editArtifact,
  editContextFile,
  findContextFile,
  findTarget,
  normalizeOperationsEnvelope,
} from './editTargets.ts';
import { isNothingLeft, spareNewText } from './spareNewText.ts';

const EDIT_TARGETS = ['document', 'slides', 'spreadsheet', 'context_file'] as const;

const CallSchema = z.object({ target: z.enum(EDIT_TARGETS), patch: z.record(z.string(), z.unknown()) });

const DESCRIPTION = `Change an existing document, deck or spreadsheet, or the knowledge file that the owner has open. First read a document with get_entity and forEditing: true, which shows the ids and row numbers. Put all changes into one call. Operations run in order; one that fails is reported and the others still apply. Each is { op, ...fields }:
document, context_file, by block id (preferred): update_block { id, content?, type?, props? }; insert_blocks { blocks, referenceId?, placement: "before" | "after" } (at the top without a reference); replace_blocks { ids, blocks }; remove_blocks { ids }; move_block { id, referenceId, placement }. A block is { type, props?, content, children? }: paragraph, heading (props.level), bulletListItem, numberedListItem, checkListItem, quote, codeBlock, divider, table (content { rows: [{ cells: ["text"] }] }). content is plain text, never markdown, or runs [{ type: "text", text, styles: { bold: true } }].
document, context_file, by a quoted passage that occurs once, keeping its formatting: replace, insert_after, insert_before { find, content }; delete { find }. Content of several lines is read as markdown. A web page takes only these.
slides (960 x 540 points, colours as #RRGGBB): rewrite_text { slideId, elementId, plaintext }; format_text { slideId, elementId, format: { bold, italic, underline, fontSize, color, fontFamily } }; update_element { slideId, elementId, rect?: { x, y, w, h }, style?: { fill, stroke, strokeWidth, padding } }; remove_element { slideId, elementId }; add_element { slideId, elementType: "textbox" | "shape" | "image", role?: "title" | "subtitle" | "body", plaintext?, shape?, src?, rect? }; add_slide { afterSlideId?, newSlideId? } (choose an id to fill it in the same call); duplicate_slide, delete_slide_by_id { slideId }; reorder_slide { slideId, newIndex } (from 0); change_theme { themeId: ${BUILTIN_THEMES.map(({ id }) => id).join(' | ')} }.
spreadsheet (each takes sheet, a name; the first by default): set_cells { row, values: { "<column header or letter>": value } }; append_rows { rows: [values] }; delete_rows { rows: [numbers] }; add_column { name }; rename_column { column, name }; add_sheet { name, columns: [headers] }. Row 1 is the first below the headers, in formulas too. Give numbers as numbers; a text that begins with "=" is a formula; null empties a cell.`;

export const editTool: ToolDefinition = {
  name: 'edit',
  description: DESCRIPTION,
  inputSchema: {
    type: 'object',
    properties: {
      target: { type: 'string', enum: EDIT_TARGETS },
      patch: {
        type: 'object',
        properties: {
          artifactId: {
            type: 'string',
            description: 'Leave it out for the open document, and for context_file',
          },
          summary: { type: 'string', description: 'One line for the owner on what the operations do' },
          operations: { type: 'array', items: { type: 'object', description: 'op and its fields' } },
        },
        required: ['operations'],
      },
    },
    required: ['target', 'patch'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  riskLevel: 'medium',
  permissionCategory: 'write_artifacts',
  asProposal(input, task) {
    const { target, patch } = CallSchema.safeParse(input).data ?? {};
    if (!target || !patch) return undefined;
    const document =
      target === 'context_file' ? findContextFile(patch, task) : findTarget(target, patch, task);
    const operations = normalizeOperationsEnvelope(patch);
    // What can only fail is not worth a question.
    if (typeof document === 'string' || !Array.isArray(operations) || operations.length === 0)
      return undefined;
    const text = ('draftContent' in document && document.draftContent) || document.content;
    const spared = spareNewText(task, document.id, text, operations);
    if (isNothingLeft(spared.operations, spared.errors)) return undefined;
    const { summary } = patch;
    return {
      target,
      patch: { artifactId: document.id, operations, ...(summary !== undefined && { summary }) },
    };
  },
  async execute(input, context) {
    const { data } = CallSchema.safeParse(input);
    if (!data) {
      return {
        error: 'invalid_edit_args',
        message: `edit: expected { target: "<one of: ${EDIT_TARGETS.join('|')}>", patch: {...} }; got ${JSON.stringify(input).slice(0, 200)}`,
      };
    }
    const { target, patch } = data;
    return target === 'context_file' ? editContextFile(patch, context) : editArtifact(target, patch, context);
  },
};
