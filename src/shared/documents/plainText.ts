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

/** The same for some neighbours, as a reader sees them: an item of a numbered list with its number. */
export function shownTexts(blocks: Block[]): string[] {
  const numbers = listNumbers(blocks);
  return blocks.map((block, index) => {
    const text = blockSelfText(block);
    return text && numbers[index] ? `${numbers[index]}. ${text}` : text;
  });
}

const linesOf = (blocks: Block[], textsOf: (blocks: Block[]) => string[]): string[] => {
  const texts = textsOf(blocks);
  return blocks.flatMap(({ children }, index) => [texts[index] || [], linesOf(children, textsOf)].flat());
};

/** One line for every block that has text, a parent before its children. */
export const documentToPlainText = ({ blocks }: BlockDocument): string =>
  linesOf(blocks, (some) => some.map(blockSelfText)).join('\n');

/** The same for whoever may be asked for "item 3". */
export const documentToNumberedText = ({ blocks }: BlockDocument): string =>
  linesOf(blocks, shownTexts).join('\n');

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
