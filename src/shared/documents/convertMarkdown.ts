import { keepTextInBrackets } from './keepTextInBrackets.ts';
import { type BlockDocument, DocumentSchema } from './schema.ts';
import { rehydrateShortcodes, tokenizeShortcodes } from './shortcodes.ts';

/** The two halves of the block editor's markdown parser. The second needs a page. */
export interface MarkdownParser {
  markdownToHtml: (markdown: string) => string;
  htmlToBlocks: (html: string) => unknown[];
}

/** Turns markdown into a document and its references to sourced claims into claims. */
export function convertMarkdown(markdown: string, parser: MarkdownParser): BlockDocument {
  const { source, refs } = tokenizeShortcodes(markdown);
  const html = keepTextInBrackets(parser.markdownToHtml(source));
  const document = DocumentSchema.parse({ schemaVersion: 1, blocks: parser.htmlToBlocks(html) });
  if (refs.length === 0) return document;
  const blocks = rehydrateShortcodes(document.blocks, refs);
  const stored = JSON.stringify(blocks);
  const warnings = refs
    .filter(({ text }) => stored.includes(text))
    .map(({ id }) => `The claim "${id}" stands where a document cannot hold one, and stays text.`);
  return { ...document, warnings, blocks };
}
