import { extractText, getDocumentProxy } from 'unpdf';
import type { Extraction } from '../formats.ts';
import { Refusal } from '../refusals.ts';

export async function extractPdf(bytes: Buffer): Promise<Extraction> {
  try {
    const document = await getDocumentProxy(new Uint8Array(bytes), { verbosity: 0 });
    const { text: pages } = await extractText(document, { mergePages: false });
    return { content: pages.join('\n\n') };
  } catch (cause) {
    const isLocked = cause instanceof Error && cause.name === 'PasswordException';
    throw new Refusal(isLocked ? 'locked' : 'damaged', { cause });
  }
}

/** The others are never opened. */
export async function firstPdfPages(
  bytes: Buffer,
  count: number,
): Promise<{ text: string; totalPages: number }> {
  const document = await getDocumentProxy(new Uint8Array(bytes), { verbosity: 0 });
  const pages: string[] = [];
  for (let number = 1; number <= Math.min(count, document.numPages); number++) {
    const { items } = await (await document.getPage(number)).getTextContent();
    pages.push(items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join(''));
  }
  return { text: pages.join('\n\n'), totalPages: document.numPages };
}
