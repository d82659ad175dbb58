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
