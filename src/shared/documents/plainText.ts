import { listNumbers } from './listNumbers.ts';
import type { Block, BlockDocument, InlineItem } from './schema.ts';
import { renderTable } from './table.ts';

/** The text of one inline item as it reads; a sourced claim has none of its own. */
export function inlineItemText(item: InlineItem): string {
  switch (item.type) {
    case 'text':
      return item.text;
    case 'link':
      return inlineText(item.content);
    case 'sourcedClaimNarrative':
      return inlineText(item.content ?? []);
    case 'sourcedClaimInline':
      return '';
  }
}

const inlineText = (content: InlineItem[]): string => content.map(inlineItemText).join('');

/**
 * The plain text of one block without its children: exactly the texts of its inline items in a row.
 * A table reads as a markdown table, so that it stays one when its text is edited and converted back.
 */
export function blockSelfText({ content }: Block): string {
  if (!content) return '';
  if (Array.isArray(content)) return inlineText(content);
  const isBlank = content.rows.every(({ cells }) =>
    cells.every((cell) => inlineText(Array.isArray(cell) ? cell : cell.content).trim() === ''),
  );
  return isBlank ? '' : renderTable(content, inlineText);
}

/** One line for every block that has text, a parent before its children. */
export function documentToPlainText(doc: BlockDocument): string {
  const lines: string[] = [];
  const walk = (blocks: Block[]) => {
    for (const block of blocks) {
      const text = blockSelfText(block);
      if (text !== '') lines.push(text);
      walk(block.children);
    }
  };
  walk(doc.blocks);
  return lines.join('\n');
}

/** One line for every block, empty ones included, by which a reader can name any block by its id. */
export function documentToAddressableOutline(doc: BlockDocument): string {
  const lines: string[] = [];
  const walk = (blocks: Block[], depth: number) => {
    const numbers = listNumbers(blocks);
    for (const [index, block] of blocks.entries()) {
      const number = numbers[index];
      const level =
        block.type === 'heading' ? ` level=${headingLevel(block)}` : number ? ` number=${number}` : '';
      const text = blockSelfText(block).replaceAll(/\s+/g, (space) => (/[\n\r]/.test(space) ? ' ⏎ ' : space));
      lines.push(`${'  '.repeat(depth)}[${block.id}] ${block.type}${level}: ${text}`);
      walk(block.children, depth + 1);
    }
  };
  walk(doc.blocks, 0);
  return lines.join('\n');
}

/** As stored; a heading without a level is one of level 1. */
export function headingLevel(block: Block): number {
  return typeof block.props.level === 'number' ? block.props.level : 1;
}
