/** A text document as markdown that reads back as it was written, and as a page of HTML. Load it on first use. */
import { claimValues } from '#main/lib/index.ts';
import { decodeHTML } from 'entities';
import { Marked, type MarkedToken, type Tokens } from 'marked';
import {
  type Block,
  type BlockDocument,
  hangingText,
  type InlineItem,
  parseDocumentJson,
  separatedMarkdown,
  setPicturesAside,
} from '#shared/documents/index.ts';
import { escapeHtml } from '#shared/escapeHtml.ts';
import { isSafeLink } from '#shared/externalUrl.ts';
import { paperColumns } from '#shared/documents/paperColumns.ts';
import { embeddedPicture, pictureLeftOut } from './pictures.ts';

export interface ExportText {
  markdown: string;
  /** The blocks that it was written from. In these, every line end is one that the owner typed. */
  document?: BlockDocument;
  /** The widths that the owner gave to pictures, by their addresses. */
  pictureWidths: Map<string, number>;
  warnings: string[];
}

export const textOfMarkdown = (markdown: string): ExportText => ({
  markdown,
  pictureWidths: new Map(),
  warnings: [],
});

/** What markdown, through which every text is exported, cannot say; as it stands in a document's JSON. */
const UNEXPORTED_LOOKS = [
  ['underlining', /"underline":true/],
  ['colours', /"(?:text|background)Color":"(?!default")/],
  ['alignment', /"textAlignment":"(?!left")/],
  ['merged table cells', /"(?:col|row)span":(?!1\b)/],
] as const;

export function textOfBlocks(content: string, workspaceId: string): ExportText {
  const document = parseDocumentJson(content);
  const pictureWidths = new Map<string, number>();
  const claims = claimValues(workspaceId);

  const prepareItems = (items: InlineItem[]) => {
    for (const [index, stored] of items.entries()) {
      const item = stored.type === 'sourcedClaimInline' ? claims.inline(stored.props.id) : stored;
      items[index] = item;
      if (item.type !== 'text') prepareItems((item.content ?? []) as InlineItem[]);
      else if (!item.styles.code) item.text = escapeMarkdown(item.text, index === 0);
    }
  };
  const prepare = (block: Block) => {
    if (block.type === 'sourcedClaimBlock') Object.assign(block, claims.block(block.props.id));
    const { type, props, content: own } = block;
    if (typeof props.previewWidth === 'number') pictureWidths.set(String(props.url), props.previewWidth);
    if (typeof props.caption === 'string') props.caption = props.caption.replaceAll(/[[\]\\]/g, '\\$&');
    if (Array.isArray(own)) {
      if (type !== 'codeBlock') prepareItems(own);
    } else {
      for (const cell of own?.rows.flatMap((row) => row.cells) ?? []) {
        prepareItems(Array.isArray(cell) ? cell : cell.content);
      }
    }
    block.children.forEach(prepare);
  };
  document.blocks.forEach(prepare);
  const markdown = `${separatedMarkdown(document, { marksHanging: true }).trim()}\n`;
  const lostLooks = UNEXPORTED_LOOKS.filter(([, mark]) => mark.test(content)).map(([name]) => name);
  const lost = lostLooks.length > 0 ? [`The words are all there, but not: ${lostLooks.join(', ')}.`] : [];
  return { markdown, document, pictureWidths, warnings: [...claims.warnings, ...lost] };
}

/** What the owner typed is text: "2*3*4" is no emphasis, and "2025. A good year" no list. */
function escapeMarkdown(text: string, beginsBlock: boolean): string {
  const lineStart = beginsBlock ? '(^|\\n)' : '(\\n)';
  // Inside an address that stands as text, a backslash would become part of the link.
  return text
    .replaceAll(/https?:\/\/[^\s<*`]+|[\\`*~[\]<]|&(?=#?\w+;)|(?<![\p{L}\d])_|_(?![\p{L}\d])/gu, (found) =>
      found.length > 1 ? found : `\\${found}`,
    )
    .replaceAll(
      new RegExp(`${lineStart} *(?:(?=>|(?:#+|\\+|-+|=+)(?:\\s|$))|(\\d+)(?=[.)](?:\\s|$)))`, 'g'),
      '$1$2\\',
    )
    .replaceAll(new RegExp(`${lineStart}(?: {4,}|\\t+)`, 'g'), '$1');
}

/** For Markdown and Word files, which hold their pictures themselves. */
export const withEmbeddedPictures = (text: string): string =>
  text.replaceAll(/tavrin-attachment:\/\/[^\s)"\\]+/g, embeddedPicture);

/** A picture that lies on the web, as a reader of Markdown would fetch it. */
const WEB_PICTURE = /!\[(?<caption>[^\]]*)\](?=\(\s*<?(?<url>(?:https?:)?\/\/[^\s)>]*))/gi;
const PICTURE_TAG = /<(?=img\b)/gi;

/** Their addresses could carry data out as soon as the file is opened, so they stand there as links. */
export function withoutWebPictures(text: string): { markdown: string; warnings: string[] } {
  const warnings: string[] = [];
  const { markdown, sourceOf } = setPicturesAside(text);
  const blocks = new Marked().lexer(markdown).map(({ type, raw }) => {
    if (type === 'code') return raw;
    return raw
      .replaceAll(WEB_PICTURE, (...match) => {
        const { caption, url } = match.at(-1) as Record<'caption' | 'url', string>;
        warnings.push(pictureLeftOut(caption || url));
        return `[${caption || 'Picture'}]`;
      })
      .replaceAll(PICTURE_TAG, '&lt;');
  });
  return warnings.length > 0 || markdown.search(PICTURE_TAG) !== -1
    ? { markdown: blocks.join('').replaceAll(/tavrin-picture:\d+/g, sourceOf), warnings }
    : { markdown: text, warnings };
}

/**
 * The text may be a stranger's. No markup of its own gets through: tags are shown as text, and only addresses of
 * the web and of mail become links. No picture is fetched: the editor does not show such a one, and its address could
 * carry data out.
 */
export function renderTextPage(text: ExportText, name: string) {
  const warnings = [...text.warnings];
  const { markdown, sourceOf } = setPicturesAside(text.markdown);
  const marked = new Marked({
    gfm: true,
    breaks: text.document !== undefined,
    // Otherwise what follows a tag such as <pre> passes unescaped.
    tokenizer: { html: () => undefined, tag: () => undefined },
    renderer: {
      paragraph({ tokens }) {
        const { depth, plain } = hangingText(this.parser.parseInline(tokens));
        return `<p${depth > 0 ? ` style="margin-left: ${2 * depth}em"` : ''}>${plain}</p>\n`;
      },
      checkbox: ({ checked }) => (checked ? '☑ ' : '☐ '),
      // Word processors open these pages too. They do not strike the text of a <del>.
      del({ tokens }) {
        return `<s>${this.parser.parseInline(tokens)}</s>`;
      },
      link({ href, tokens }) {
        const label = this.parser.parseInline(tokens);
        return isSafeLink(href) ? `<a href="${escapeHtml(href)}">${label}</a>` : label;
      },
      image({ href, text: caption }) {
        const source = embeddedPicture(sourceOf(href));
        if (!source.startsWith('data:image/')) {
          if (href) warnings.push(pictureLeftOut(caption || href));
          return escapeHtml(caption);
        }
        const width = text.pictureWidths.get(sourceOf(href));
        return `<img src="${escapeHtml(source)}" alt="${escapeHtml(caption)}"${width ? ` width="${Math.round(width)}"` : ''}>`;
      },
    },
  });
  const tokens = marked.lexer(markdown.trimStart());
  void marked.walkTokens(tokens, (token) => {
    if (token.type === 'table') alignAmounts(token as Tokens.Table);
  });
  const [first] = tokens as MarkedToken[];
  // A text that begins with its own title does not get a second one.
  const ownTitle =
    first?.type === 'heading' && first.depth === 1 && !first.tokens.some(({ type }) => type === 'image')
      ? decodeHTML(marked.parser([first]).replaceAll(/<[^>]*>/g, '')).trim()
      : '';
  // Nor do they read a table's width from the style: its columns would be one letter wide.
  const body = marked.parser(tokens.slice(ownTitle ? 1 : 0)).replaceAll('<table>', '<table width="100%">');
  return { html: wrapHtmlDocument(ownTitle || name, body), warnings };
}

function alignAmounts({ header, rows }: Tokens.Table): void {
  for (const [index, { isOfAmounts }] of paperColumns([header, ...rows]).entries()) {
    if (!isOfAmounts) continue;
    for (const cell of [header, ...rows].flatMap((cells) => cells[index] ?? [])) cell.align ??= 'right';
  }
}

const STYLE = `
body { font-family: -apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, Helvetica, Arial, sans-serif; max-width: 800px; margin: 40px auto; padding: 0 20px; line-height: 1.6; color: #333; overflow-wrap: break-word; }
h1 { font-size: 1.8rem; border-bottom: 1px solid #eee; padding-bottom: 0.3rem; }
h2 { font-size: 1.4rem; }
h3 { font-size: 1.15rem; }
code { background: #f5f5f5; padding: 2px 6px; border-radius: 3px; font-size: 0.9em; font-family: ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, monospace; }
pre { background: #f5f5f5; padding: 16px; border-radius: 6px; overflow-x: auto; }
pre code { background: none; padding: 0; }
blockquote { border-left: 3px solid #ddd; margin-left: 0; padding-left: 1rem; color: #666; }
table { border-collapse: collapse; width: 100%; }
th, td { border: 1px solid #ddd; padding: 8px 12px; }
th:not([align]) { text-align: left; }
th { background: #f5f5f5; font-weight: 600; }
img { max-width: 100%; }
a { color: #0066cc; }
@media print {
  pre { white-space: pre-wrap; }
  h1, h2, h3, h4 { break-after: avoid; }
  tr, img { break-inside: avoid; }
}
`;

/** The body goes in as it is. */
const wrapHtmlDocument = (title: string, bodyHtml: string): string => `<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>
<h1>${escapeHtml(title)}</h1>
${bodyHtml}</body>
</html>
`;
