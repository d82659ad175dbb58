import { inlineContentToMarkdown } from './inlineMarkdown.ts';
import { headingLevel } from './plainText.ts';
import type { Block, BlockDocument, TableContent } from './schema.ts';
import { renderTable } from './table.ts';

const LIST_KINDS = new Set(['bulletListItem', 'numberedListItem', 'toggleListItem', 'checkListItem']);

export function tableContentToMarkdown(table: TableContent): string {
  return renderTable(table, inlineContentToMarkdown);
}

/** Markdown for reading and export. Block ids, numbering and sourced claims are lost. */
export function documentToMarkdownLossy(doc: BlockDocument): string {
  const lines: string[] = [];
  const walk = (blocks: Block[], listDepth: number) => {
    for (const block of blocks) {
      const markdown = blockToMarkdown(block, '  '.repeat(listDepth));
      if (markdown !== null) lines.push(markdown);
      walk(block.children, LIST_KINDS.has(block.type) ? listDepth + 1 : listDepth);
    }
  };
  walk(doc.blocks, 0);
  return lines.join('\n');
}

/** Null when the block leaves no line at all. */
function blockToMarkdown(block: Block, indent: string): string | null {
  const { type, props, content } = block;
  const inline = Array.isArray(content) ? inlineContentToMarkdown(content) : '';
  const prop = (name: string) => (typeof props[name] === 'string' ? props[name] : '');
  switch (type) {
    case 'heading':
      return `${'#'.repeat(Math.min(6, Math.max(1, headingLevel(block))))} ${inline}`;
    case 'paragraph':
      return inline;
    case 'quote':
      return `> ${inline}`;
    case 'bulletListItem':
    case 'toggleListItem':
      return `${indent}- ${inline}`;
    case 'numberedListItem':
      return `${indent}1. ${inline}`;
    case 'checkListItem':
      return `${indent}- [${props.checked === true ? 'x' : ' '}] ${inline}`;
    case 'codeBlock':
      return codeBlock(block, prop('language'));
    case 'divider':
      return '---';
    case 'image':
      return `![${prop('caption')}](${prop('url')})`;
    case 'video':
    case 'audio':
    case 'file':
      return `[${prop('name') || type}](${prop('url')})`;
    case 'table':
      return content && !Array.isArray(content) ? tableContentToMarkdown(content) : null;
    default:
      return inline === '' ? null : inline;
  }
}

function codeBlock({ content }: Block, language: string): string {
  const items = Array.isArray(content) ? content : [];
  const code = items.map((item) => (item.type === 'text' ? item.text : '')).join('');
  // A fence inside the code would end the block early, so the outer one is made longer.
  const inner = Array.from(code.matchAll(/^\s*(`{3,})/gm), ([, ticks = '']) => ticks.length);
  const fence = '`'.repeat(Math.max(3, ...inner.map((length) => length + 1)));
  return `${fence}${language}\n${code}\n${fence}`;
}

const isListItem = (block: Block | undefined) => block?.type.endsWith('ListItem') === true;

/**
 * `documentToMarkdownLossy()` sets line under line. Read as markdown again, its paragraphs would run together,
 * a divider would make a heading of the line above it, and a list inside a numbered one would not be inside.
 */
export function separatedMarkdown(document: BlockDocument): string {
  const write = (blocks: Block[], indent: string): string =>
    blocks
      .map((block, index) => {
        const own = documentToMarkdownLossy({ ...document, blocks: [{ ...block, children: [] }] });
        const before = blocks[index - 1];
        const staysClose = isListItem(block) && (before ? isListItem(before) : indent !== '');
        return (
          (staysClose ? '\n' : '\n\n') +
          own.replace(/^/gm, indent) +
          write(block.children, isListItem(block) ? `${indent}   ` : indent)
        );
      })
      .join('');
  return write(document.blocks, '');
}
