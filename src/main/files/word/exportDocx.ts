import { createLogger } from '#main/log/index.ts';
import { parseDocumentJson, separatedMarkdown } from '#shared/documents/index.ts';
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
    const markdown = separatedMarkdown(parseDocumentJson(documentJson), { marksHanging: true });
    return await writeDocx(markdown, title, { keepLineEnds: true });
  } catch (err) {
    log.debug({ err }, 'The stored text is exported as markdown');
    return writeDocx(documentJson, title, {});
  }
}
