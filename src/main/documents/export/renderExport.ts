/** The bytes of a document in another format. Each writer is loaded when it is first needed. */
import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import { pageRenderer } from '#main/contracts/desktop.ts';
import { exportBlockNoteToDocx, exportMarkdownToDocx } from '#main/files/index.ts';
import { runWorkerOnce, ServiceError, claimValues } from '#main/lib/index.ts';
import { decodeText } from '#shared/decodeText.ts';
import { escapeHtml } from '#shared/escapeHtml.ts';
import { type ExportFormat, isBlockNoteDocumentJson } from '#shared/documents/index.ts';
import { type Presentation, readSlideContentForEditing } from '#shared/slides/index.ts';
import { parseSpreadsheetForEditing, type SpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { PREVIEW_CONTENT_SECURITY_POLICY } from '../previews/htmlPreviews.ts';
import type { StoredArtifact } from '../record/readArtifacts.ts';
import { embedSlidePictures, pictureLeftOut } from './pictures.ts';
import { renderPresentationDocumentHtml, renderPresentationPdfHtml, slidePaper } from './slidePages.ts';

export interface RenderedExport {
  data: Uint8Array | string;
  /** What could not be carried over, for the owner. */
  warnings: string[];
}

const OUTWARD_FORMULAS =
  'Formulas that would reach the internet, another file or a program were exported as text.';

const margins = (inches: number) => ({ top: inches, right: inches, bottom: inches, left: inches });

const generatePdf = (html: string) => pageRenderer.toPdf(html, { format: 'A4', margin: margins(0.5) });
const generateSlidePdf = (deck: Presentation, title: string) =>
  pageRenderer.toPdf(renderPresentationPdfHtml(deck, title), {
    format: slidePaper(deck),
    margin: margins(0),
  });

const damaged = () =>
  new ServiceError(
    'UNPROCESSABLE_CONTENT',
    'This document is damaged and cannot be exported. Ask the agent that wrote it to write it again.',
  );

/** The format must be one of the document's `exportFormatsOf`. */
export async function renderExport(
  document: StoredArtifact,
  storedContent: string,
  format: ExportFormat,
): Promise<RenderedExport> {
  const { name, type, filePath, fileFormat, contentFormat } = document;
  const content = withoutCitationMarkers(storedContent, document.citations);
  // Of a document that is kept as its file, the content is only an extract.
  if (filePath && contentFormat !== 'blocknote' && (fileFormat === format || fileFormat === 'html')) {
    const data = await readFile(filePath).catch((cause: unknown) => {
      throw new ServiceError('NOT_FOUND', "This document's file is gone. Import it again.", { cause });
    });
    if (fileFormat === format) return { data, warnings: [] };
    return renderExport({ ...document, filePath: null }, decodeText(data), format);
  }
  if (type === 'slides') return renderSlides(content, name, format);
  if (type === 'html' && (format === 'html' || format === 'pdf')) return renderWebPage(name, content, format);
  if (type !== 'spreadsheet') return renderText(document, content, format);
  const workbook = parseSpreadsheetForEditing(content);
  if (!workbook) throw damaged();
  const claims = claimValues(document.workspaceId);
  claims.fillCells(workbook);
  const { bytes, hasOutwardFormulas } = await writeWorkbook(workbook);
  return { data: bytes, warnings: [...claims.warnings, ...(hasOutwardFormulas ? [OUTWARD_FORMULAS] : [])] };
}

/** They lead to a list that only the owner sees, and an offer goes to a customer. */
const withoutCitationMarkers = (content: string, citations: StoredArtifact['citations']): string =>
  content.replaceAll(/ ?\[cite:(\d+)\]/g, (marker, index) =>
    citations?.some((citation) => citation.index === Number(index)) ? '' : marker,
  );

const WrittenSchema = z.object({
  bytes: z.instanceof(Uint8Array),
  sheetNames: z.array(z.string()),
  hasOutwardFormulas: z.boolean(),
});

/** An Excel file, and the names that its sheets got. A large one takes seconds, so a worker writes it. */
export async function writeWorkbook(content: SpreadsheetContent): Promise<z.infer<typeof WrittenSchema>> {
  const program = new URL('./workbookWorker.ts', import.meta.url);
  return WrittenSchema.parse(await runWorkerOnce(program, content, { timeoutMs: 120_000, maxHeapMb: 2048 }));
}

async function renderSlides(content: string, title: string, format: ExportFormat): Promise<RenderedExport> {
  const deck = readSlideContentForEditing(content)?.presentation;
  if (!deck) throw damaged();
  if (deck.slides.length === 0)
    throw new ServiceError('BAD_REQUEST', 'This deck has no slides yet. Add one first.');
  const warnings = embedSlidePictures(deck).map(pictureLeftOut);
  if (format === 'html') return { data: renderPresentationDocumentHtml(deck, { title }), warnings };
  if (format === 'pdf') return { data: await generateSlidePdf(deck, title), warnings };
  const { createPptxExporter } = await import('./pptxExporter.ts');
  const written = await createPptxExporter().exportPresentation(deck, title);
  return { data: written.buffer, warnings: written.warnings };
}

/**
 * A web page keeps its own look and its scripts, and the limits under which Tavrin shows it. Whoever wrote it could have
 * it lead on to an address with what it knows, as soon as it is opened. So it stands in a frame that leads nowhere by
 * itself; its links open beside it.
 */
async function renderWebPage(name: string, content: string, format: 'html' | 'pdf'): Promise<RenderedExport> {
  const policy = `<meta http-equiv="Content-Security-Policy" content="${PREVIEW_CONTENT_SECURITY_POLICY}">`;
  const begin = `<!DOCTYPE html>\n<meta charset="utf-8">\n${policy}\n`;
  const page = content.replace(/^\s*<!doctype[^>]*>/i, '');
  if (format === 'html') {
    const framed = escapeHtml(`${begin}<base target="_blank">\n${page}`);
    const data = `${begin}<title>${escapeHtml(name)}</title>
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0 }</style>
<iframe title="${escapeHtml(name)}" sandbox="allow-scripts allow-popups allow-popups-to-escape-sandbox" srcdoc="${framed}"></iframe>`;
    return { data, warnings: [] };
  }
  const html = `${begin}${page}`;
  const warnings = /<script\b/i.test(content)
    ? ['What this page draws with scripts is missing from the PDF. Export it as HTML to keep that.']
    : [];
  return { data: await generatePdf(html), warnings };
}

async function renderText(
  { name, type, workspaceId }: StoredArtifact,
  content: string,
  format: ExportFormat,
): Promise<RenderedExport> {
  const { renderTextPage, textOfBlocks, textOfMarkdown, withEmbeddedPictures, withoutWebPictures } =
    await import('./textPages.ts');
  const text = isBlockNoteDocumentJson(content)
    ? textOfBlocks(content, workspaceId)
    : textOfMarkdown(type === 'html' ? await markdownOfPage(content) : content);

  if (format === 'html' || format === 'pdf') {
    const { html, warnings } = renderTextPage(text, name);
    return { data: format === 'pdf' ? await generatePdf(html) : html, warnings };
  }
  if (format === 'md') {
    const { markdown, warnings } = withoutWebPictures(withEmbeddedPictures(text.markdown));
    return { data: markdown, warnings: [...text.warnings, ...warnings] };
  }
  const { buffer, warnings } = await (text.document
    ? exportBlockNoteToDocx(withEmbeddedPictures(JSON.stringify(text.document)), name)
    : exportMarkdownToDocx(withEmbeddedPictures(text.markdown), name));
  return { data: buffer, warnings: [...text.warnings, ...warnings] };
}

async function markdownOfPage(html: string): Promise<string> {
  const { createMarkdownConverter } = await import('#shared/documents/htmlToMarkdown.ts');
  return createMarkdownConverter().remove(['head', 'title', 'script', 'style']).turndown(html);
}
