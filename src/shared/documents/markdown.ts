import { inlineContentToMarkdown } from './inlineMarkdown.ts';
import { listNumbers } from './listNumbers.ts';
import { headingLevel } from './plainText.ts';
import { type Block, type BlockDocument, DocumentSchema, type TableContent } from './schema.ts';
import { rehydrateShortcodes, tokenizeShortcodes } from './shortcodes.ts';
import { renderTable } from './table.ts';

const LIST_KINDS = new Set(['bulletListItem', 'numberedListItem', 'toggleListItem', 'checkListItem']);

/** Elements whose text the block editor reads; a page's own frame means nothing inside a document. */
const ELEMENTS = new Set(
  `a abbr address article aside audio b big blockquote br button caption center cite code col colgroup dd
  del details dfn div dl dt em embed fieldset figcaption figure font footer form h1 h2 h3 h4 h5 h6 header hgroup
  hr i iframe img input ins kbd label legend li link main mark menu meta nav ol optgroup option p picture pre q
  s samp script search section select small source span strike strong style sub summary sup svg table tbody td
  textarea tfoot th thead time tr track tt u ul var video wbr`.split(/\s+/),
);
const FRAME = new Set(['html', 'head', 'body']);

const MARKUP = /<!--[^]*?-->|<!doctype[^>]*>|<\/?([a-z][a-z0-9-]*)(?:[\s/][^<>]*)?>|</gi;

export function tableContentToMarkdown(table: TableContent): string {
  return renderTable(table, inlineContentToMarkdown);
}

/** Markdown for reading and export. Block ids and sourced claims are lost. */
export function documentToMarkdownLossy(doc: BlockDocument): string {
  const lines: string[] = [];
  const walk = (blocks: Block[], listDepth: number) => {
    const numbers = listNumbers(blocks);
    for (const [index, block] of blocks.entries()) {
      const markdown = blockToMarkdown(block, '  '.repeat(listDepth), numbers[index]);
      if (markdown !== null) lines.push(markdown);
      walk(block.children, LIST_KINDS.has(block.type) ? listDepth + 1 : listDepth);
    }
  };
  walk(doc.blocks, 0);
  return lines.join('\n');
}

/** Null when the block leaves no line at all. */
function blockToMarkdown(block: Block, indent: string, number?: number): string | null {
  const { type, props, content } = block;
  const inline = Array.isArray(content) ? inlineContentToMarkdown(content) : '';
  const prop = (name: string) => (typeof props[name] === 'string' ? props[name] : '');
  switch (type) {
    case 'heading':
      return `${'#'.repeat(Math.min(6, Math.max(1, headingLevel(block))))} ${inline}`;
    case 'paragraph':
      // A number that was typed is no list, which would count for itself.
      return inline.replace(/^(\d+)(?=[.)]\s)/, '$1\\');
    case 'quote':
      return `> ${inline}`;
    case 'bulletListItem':
    case 'toggleListItem':
      return `${indent}- ${inline}`;
    case 'numberedListItem':
      return `${indent}${number}. ${inline}`;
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

/** Begins a paragraph that hangs under another, such as "(a)" under a clause, once for each level. Markdown has no sign for it. */
const HANGING = '\u2003';

/** How deep a paragraph of an export hangs, and its text without the signs of that. */
export function hangingText(text: string): { depth: number; plain: string } {
  const plain = text.replace(new RegExp(`^${HANGING}+`), '');
  return { depth: text.length - plain.length, plain };
}

/**
 * `documentToMarkdownLossy()` sets line under line. Read as markdown again, its paragraphs would run together,
 * a divider would make a heading of the line above it, and a list inside a numbered one would not be inside.
 */
export function separatedMarkdown(document: BlockDocument, { marksHanging = false } = {}): string {
  const write = (blocks: Block[], indent: string, depth = 0): string => {
    const numbers = listNumbers(blocks);
    return blocks
      .map((block, index) => {
        const start = numbers[index];
        const alone = { ...block, props: { ...block.props, start }, children: [] };
        const own = documentToMarkdownLossy({ ...document, blocks: [alone] });
        const before = blocks[index - 1];
        const staysClose = isListItem(block) && (before ? isListItem(before) : indent !== '');
        return (
          (staysClose ? '\n' : '\n\n') +
          (block.type === 'paragraph' && own ? HANGING.repeat(depth) + own : own).replace(/^/gm, indent) +
          (isListItem(block)
            ? write(block.children, indent + ' '.repeat(`${start ?? 1}. `.length))
            : write(block.children, indent, marksHanging ? depth + 1 : 0))
        );
      })
      .join('');
  };
  return write(document.blocks, '');
}

/** The two halves of the block editor's markdown parser. The second needs a page. */
export interface MarkdownParser {
  markdownToHtml: (markdown: string) => string;
  htmlToBlocks: (html: string) => unknown[];
}

/** Turns markdown into a document and its references to sourced claims into claims. */
export function convertMarkdown(markdown: string, parser: MarkdownParser): BlockDocument {
  const { source, refs } = tokenizeShortcodes(markdown);
  // The editor would read the line feed after a break as a blank, and indent every line of an address.
  const html = keepTextInBrackets(parser.markdownToHtml(source)).replaceAll(/(<br\s*\/?>)\n/g, '$1');
  const document = DocumentSchema.parse({ schemaVersion: 1, blocks: parser.htmlToBlocks(html) });
  if (refs.length === 0) return document;
  const blocks = rehydrateShortcodes(document.blocks, refs);
  const stored = JSON.stringify(blocks);
  const warnings = refs
    .filter(({ text }) => stored.includes(text))
    .map(({ id }) => `The claim "${id}" stands where a document cannot hold one, and stays text.`);
  return { ...document, warnings, blocks };
}

/**
 * Keeps what only looks like a tag as text: "Dear <customer>" and "List<String>" are words, and a
 * browser's parser would drop them without a trace.
 */
function keepTextInBrackets(html: string): string {
  return html.replace(MARKUP, (found, name: string | undefined) => {
    if (name === undefined) {
      if (found.startsWith('<!--')) return found;
      return found === '<' ? '&lt;' : '';
    }
    if (FRAME.has(name.toLowerCase())) return '';
    return ELEMENTS.has(name.toLowerCase()) ? found : found.replace('<', '&lt;').replace('>', '&gt;');
  });
}
