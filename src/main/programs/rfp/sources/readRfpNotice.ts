import { readPdfPages } from '#main/files/index.ts';
import { mediaType, readText } from '#main/web/index.ts';

export const MAX_NOTICE_BYTES = 1_000_000;
const MAX_PDF_PAGES = 20;

export const isPdf = (response: Response): boolean => mediaType(response).includes('application/pdf');

/** A fetched notice as text: a page's source, or the words of a PDF. Of a longer PDF no part is taken for the whole. */
export async function readRfpNotice(response: Response, signal: AbortSignal): Promise<string> {
  if (!response.body) return '';
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body.pipeThrough(new TransformStream<Uint8Array, Uint8Array>(), {
    signal,
  })) {
    size += chunk.byteLength;
    if (size > MAX_NOTICE_BYTES) throw new Error('RFP notice exceeds verification size limit');
    chunks.push(chunk);
  }
  const bytes = Buffer.concat(chunks);
  if (!isPdf(response)) return readText(new Response(bytes, { headers: response.headers }));
  const { text, totalPages } = await readPdfPages(bytes, MAX_PDF_PAGES, signal);
  if (totalPages > MAX_PDF_PAGES || !text.trim()) throw new Error('RFP PDF requires manual review');
  return text;
}
