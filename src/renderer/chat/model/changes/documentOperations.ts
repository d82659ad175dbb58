import { isRecord } from '#shared/isRecord.ts';

/** A change that an agent proposes to a document's blocks, as it was written by a model. */
export type DocumentOperation = Record<string, unknown> & { op: string };

export type OperationIcon = 'text' | 'palette' | 'plus' | 'minus' | 'copy' | 'move' | 'pencil';

interface OperationDescription {
  icon: OperationIcon;
  title: string;
  preview?: string;
}

/** One change for a before and after view. */
export interface CopilotChange {
  label: string;
  before?: string;
  after?: string;
}

const LABELS: Record<string, string> = {
  bulletListItem: 'bullet',
  numberedListItem: 'numbered item',
  checkListItem: 'checklist item',
  codeBlock: 'code block',
};
const PREVIEW_LENGTH = 120;
const LISTED_PREVIEW_LENGTH = 60;

function blockLabel(block: unknown): string {
  const { type, props } = isRecord(block) ? block : {};
  if (typeof type !== 'string' || type === '') return 'block';
  if (type === 'heading') {
    const level = isRecord(props) ? props.level : undefined;
    return level ? `heading ${String(level as number)}` : 'heading';
  }
  return Object.hasOwn(LABELS, type) ? (LABELS[type] ?? type) : type;
}

/** The plain text of a block's inline content, which a model may also write as mere text. */
export function inlineText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((item: unknown) => {
      if (typeof item === 'string') return item;
      if (!isRecord(item)) return '';
      return typeof item.text === 'string' ? item.text : inlineText(item.content);
    })
    .join('');
}

const blocksOf = ({ blocks }: DocumentOperation): unknown[] => (Array.isArray(blocks) ? blocks : []);
const idsOf = ({ ids }: DocumentOperation): unknown[] => (Array.isArray(ids) ? ids : []);
const textOfBlock = (block: unknown): string => (isRecord(block) ? inlineText(block.content) : '');

const joinBlockText = (blocks: unknown[]): string =>
  blocks
    .map(textOfBlock)
    .filter((text) => text.trim() !== '')
    .join('\n');

/** Blocks that are content without any text of their own. */
const TEXTLESS: ReadonlySet<unknown> = new Set(['image', 'table', 'divider', 'file', 'video', 'audio']);
const isMeaningfulBlock = (block: unknown): boolean =>
  isRecord(block) && (TEXTLESS.has(block.type) || textOfBlock(block).trim() !== '');

/** An update names what changes itself, or in a block of its own. */
function patchOf(operation: DocumentOperation): { type?: unknown; props?: unknown; content?: unknown } {
  const block = isRecord(operation.block) ? operation.block : {};
  return {
    type: operation.type ?? block.type,
    props: operation.props ?? block.props,
    content: operation.content ?? block.content,
  };
}

const quote = (text: string, length: number): string =>
  `"${text.length > length ? `${text.slice(0, length - 1)}…` : text}"`;
const blockCount = (count: number): string => `${count} ${count === 1 ? 'block' : 'blocks'}`;

function previewOf(blocks: unknown[]): { preview?: string } {
  const lines = blocks.map(
    (block) => `${blockLabel(block)}: ${quote(textOfBlock(block), LISTED_PREVIEW_LENGTH)}`,
  );
  return lines.length > 0 ? { preview: lines.join('\n') } : {};
}

/** An operation that quotes its passage: what stands there before it and after it. */
function quotedChange({ op, find, content }: DocumentOperation): Required<CopilotChange> | undefined {
  if (typeof find !== 'string') return undefined;
  const text = typeof content === 'string' ? content : '';
  if (op === 'insert_after') return { label: 'Add text', before: find, after: find + text };
  if (op === 'insert_before') return { label: 'Add text', before: find, after: text + find };
  if (op !== 'replace' && op !== 'delete') return undefined;
  return { label: text === '' ? 'Remove text' : 'Replace text', before: find, after: text };
}

/** Says what one operation does, before the owner approves it. */
export function describeDocOp(operation: DocumentOperation): OperationDescription {
  const blocks = blocksOf(operation);
  const meaningful = blocks.filter(isMeaningfulBlock);

  switch (operation.op) {
    case 'update_block': {
      const patch = patchOf(operation);
      const label = blockLabel(patch);
      if (patch.content === undefined) return { icon: 'palette', title: `Reformat ${label}` };
      const text = inlineText(patch.content);
      const preview = text === '' ? '(cleared)' : quote(text, PREVIEW_LENGTH);
      return { icon: 'text', title: `Edit ${label}`, preview };
    }
    case 'insert_blocks': {
      const [only, ...others] = meaningful;
      if (only === undefined || others.length > 0) {
        return { icon: 'plus', title: `Add ${blockCount(blocks.length)}`, ...previewOf(meaningful) };
      }
      const text = textOfBlock(only);
      const preview = text === '' ? {} : { preview: quote(text, PREVIEW_LENGTH) };
      return { icon: 'plus', title: `Add ${blockLabel(only)}`, ...preview };
    }
    case 'remove_blocks':
      return { icon: 'minus', title: `Remove ${blockCount(idsOf(operation).length)}` };
    case 'replace_blocks': {
      const title = `Replace ${blockCount(idsOf(operation).length)} with ${blocks.length} new`;
      return { icon: 'copy', title, ...previewOf(meaningful) };
    }
    case 'move_block':
      return { icon: 'move', title: 'Move block' };
    default: {
      const quoted = quotedChange(operation);
      if (!quoted) return { icon: 'pencil', title: operation.op };
      const texts = [quoted.before, quoted.after].filter(Boolean).map((text) => quote(text, PREVIEW_LENGTH));
      return { icon: 'text', title: quoted.label, preview: texts.join(' → ') };
    }
  }
}

/** The operations as texts before and after, given the text that each block has now. */
export const buildCopilotChanges = (
  operations: DocumentOperation[],
  oldText: (blockId: string) => string,
): CopilotChange[] =>
  operations.map((operation) => {
    const { title: label } = describeDocOp(operation);
    const removed = idsOf(operation)
      .map((id) => oldText(String(id)))
      .filter((text) => text.trim() !== '')
      .join('\n\n');
    const added = joinBlockText(blocksOf(operation));

    switch (operation.op) {
      case 'update_block': {
        const before = operation.id === undefined ? '' : oldText(String(operation.id as string));
        return change(label, before, inlineText(patchOf(operation).content));
      }
      case 'insert_blocks':
        return change(label, '', added);
      case 'remove_blocks':
        return change(label, removed, '');
      case 'replace_blocks':
        return change(label, removed, added);
      default: {
        const { before = '', after = '' } = quotedChange(operation) ?? {};
        return change(label, before, after);
      }
    }
  });

const change = (label: string, before: string, after: string): CopilotChange => ({
  label,
  ...(before === '' ? {} : { before }),
  ...(after === '' ? {} : { after }),
});

/** The first block that the operations address. */
export const firstAnchorId = (operations: DocumentOperation[]): string | null =>
  operations
    .map((operation) =>
      operation.op === 'insert_blocks' ? operation.referenceId : (operation.id ?? idsOf(operation)[0]),
    )
    .find((id): id is string => typeof id === 'string' && id !== '') ?? null;
