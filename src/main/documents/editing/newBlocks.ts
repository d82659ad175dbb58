/** From blocks as a model writes them to blocks that can be stored and that the editor can open. */
import {
  type Block,
  type BlockDocument,
  DocumentSchema,
  expandInlineShortcodes,
} from '#shared/documents/index.ts';
import { describeIssues } from '#shared/editResult.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';

const TEXT_TYPES = [
  'paragraph',
  'heading',
  'bulletListItem',
  'numberedListItem',
  'checkListItem',
  'toggleListItem',
  'codeBlock',
  'quote',
];
const BLOCK_TYPES = [
  ...TEXT_TYPES,
  'table',
  'divider',
  'image',
  'video',
  'audio',
  'file',
  'sourcedClaimBlock',
];

export const allBlocks = (blocks: Block[]): Block[] =>
  blocks.flatMap((block) => [block, ...allBlocks(childrenOf(block))]);

/** Until a batch is validated, its children may be anything that a model sent. */
export const childrenOf = (block: Block): Block[] =>
  isRecord(block) && Array.isArray(block.children) ? block.children : [];

/** A plain text stands for one unstyled run, also in a list, a link or a table's cell. The rest is left to validation. */
export function coerceContent(content: unknown): unknown {
  if (typeof content === 'string') return content === '' ? [] : [{ type: 'text', text: content, styles: {} }];
  if (Array.isArray(content)) {
    return content.flatMap((item: unknown) =>
      typeof item === 'string' ? coerceContent(item) : coerceInner(item),
    );
  }
  if (!isRecord(content) || !Array.isArray(content.rows)) return content;
  const coerceCell = (cell: unknown) => (isRecord(cell) ? coerceInner(cell) : coerceContent(cell));
  const rows = content.rows.map((row: unknown) =>
    isRecord(row) && Array.isArray(row.cells) ? { ...row, cells: row.cells.map(coerceCell) } : row,
  );
  return { type: 'tableContent', ...content, rows };
}

const coerceInner = (item: unknown): unknown =>
  isRecord(item) && 'content' in item ? { ...item, content: coerceContent(item.content) } : item;

/** A supplied id survives unless the document holds it already. */
export function materialize(newBlocks: unknown[], doc: BlockDocument): Block[] {
  const taken = new Set(allBlocks(doc.blocks).map((block) => block?.id));
  const complete = (raw: unknown): Block => {
    const given = isRecord(raw) ? raw : {};
    const id = typeof given.id === 'string' && given.id && !taken.has(given.id) ? given.id : generateId();
    taken.add(id);
    const content = given.content ?? (TEXT_TYPES.includes(given.type as string) ? [] : undefined);
    return {
      id,
      type: given.type,
      props: given.props ?? {},
      ...(content !== undefined && { content: coerceContent(content) }),
      children: Array.isArray(given.children) ? given.children.map(complete) : [],
    } as Block;
  };
  return newBlocks.map(complete);
}

/**
 * The schema takes any kind of block, so that stored ones survive; but the editor cannot open a document with a
 * kind that a model made up. So only those of `before` pass beside the known ones.
 */
export function validateEdited(doc: BlockDocument, before: BlockDocument): BlockDocument | string {
  const types = new Set([...BLOCK_TYPES, ...allBlocks(before.blocks).map(({ type }) => type)]);
  const check = (blocks: Block[], parent: PropertyKey[]): { path: PropertyKey[]; message: string }[] =>
    blocks.flatMap(({ type, content, children }, index) => {
      const path = [...parent, index];
      const isTable = content !== undefined && !Array.isArray(content);
      return [
        ...(types.has(type)
          ? []
          : [{ path: [...path, 'type'], message: `must be one of ${BLOCK_TYPES.join(', ')}` }]),
        ...(isTable === (type === 'table')
          ? []
          : [
              {
                path: [...path, 'content'],
                message: 'a table, and only a table, holds { rows: [{ cells }] }',
              },
            ]),
        ...check(children, [...path, 'children']),
      ];
    });
  const { data, error } = DocumentSchema.safeParse(doc);
  const issues = error ? error.issues : check(data.blocks, ['blocks']);
  if (!data || issues.length > 0) return `${INVALID_RESULT}${describeIssues(issues)}`;
  for (const block of allBlocks(data.blocks)) placeClaims(block);
  return data;
}

/** A model writes a sourced value as its shortcode, also where it gives plain text. */
function placeClaims(block: Block): void {
  const { type, content } = block;
  if (!content || type === 'codeBlock') return;
  if (Array.isArray(content)) {
    block.content = expandInlineShortcodes(content);
    return;
  }
  for (const row of content.rows) {
    row.cells = row.cells.map((cell) =>
      Array.isArray(cell)
        ? expandInlineShortcodes(cell)
        : { ...cell, content: expandInlineShortcodes(cell.content) },
    );
  }
}

export const INVALID_RESULT = 'Resulting document failed schema validation: ';
