import { createLogger } from '#main/log/index.ts';
import {
  type Block,
  type BlockDocument,
  documentToMarkdownLossy,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import type { DocxExport } from './writeDocx.ts';

const log = createLogger('files');

const loadWriter = async () => (await import('./writeDocx.ts')).writeDocx;

/**
 * A Word file from markdown, under the title unless the text begins with one. What Word cannot show is left out
 * and named in the warnings. The proposal layout is tighter and numbers its pages.
 */
export async function exportMarkdownToDocx(
  markdown: string,
  title: string,
  options: { proposalLayout?: boolean } = {},
): Promise<DocxExport> {
  return (await loadWriter())(markdown, title, options);
}

/** The same from a stored block document. A text that is none is read as markdown. */
export async function exportBlockNoteToDocx(documentJson: string, title: string): Promise<DocxExport> {
  const writeDocx = await loadWriter();
  try {
    return await writeDocx(separatedMarkdown(parseDocumentJson(documentJson)), title, { keepLineEnds: true });
  } catch (err) {
    log.debug({ err }, 'The stored text is exported as markdown');
    return writeDocx(documentJson, title, {});
  }
}

const isListItem = (block: Block | undefined) => block?.type.endsWith('ListItem') === true;

/**
 * `documentToMarkdownLossy()` sets line under line. Read as markdown again, its paragraphs would run together,
 * a divider would make a heading of the line above it, and a list inside a numbered one would not be inside.
 */
function separatedMarkdown(document: BlockDocument): string {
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
