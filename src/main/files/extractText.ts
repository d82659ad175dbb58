import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import {
  type Extraction,
  ExtractionSchema,
  FileFormatSchema,
  type WordBlocks,
  WordBlocksSchema,
} from './formats.ts';
import { MAX_TEXT_LENGTH } from './limits.ts';
import { runFileJob } from './runFileJob.ts';

const log = createLogger('files');

/**
 * The text of a PDF, Word or HTML file, or the JSON of a workbook or deck; empty for any other format.
 * A file that cannot be read fails with an `UnreadableFileError`.
 */
export async function extractText(filePath: string, format: string): Promise<Extraction> {
  const known = FileFormatSchema.safeParse(format).data;
  if (!known) return { content: '' };
  const { content, indexText, ...more } = await runFileJob({ filePath, extract: known }, ExtractionSchema);

  const isJson = known === 'xlsx' || known === 'pptx';
  if (!isJson && content.length > MAX_TEXT_LENGTH) {
    log.warn(
      { filePath, format, length: content.length, cap: MAX_TEXT_LENGTH },
      'Extracted text exceeded the cap and was truncated',
    );
  }
  return {
    ...more,
    content: isJson ? content : capText(content),
    ...(indexText !== undefined && { indexText: capText(indexText) }),
  };
}

/** A workbook as the viewer of stored files reads it. */
export const extractWorkbookText = (filePath: string): Promise<string> =>
  runFileJob({ filePath, workbookText: true }, z.string());

/** A Word file as a block document. The address of each picture is `pictureUrl` followed by its key. */
export const extractWordBlocks = (filePath: string, pictureUrl: string): Promise<WordBlocks> =>
  runFileJob({ filePath, pictureUrl }, WordBlocksSchema);

/** The owner and agents must not take a part for the whole. */
const CUT_NOTICE = '\n\n(This file is longer: only the first part of its text is kept here.)';

/** The cut may fall inside a character, and model vendors refuse half of one. */
export const capText = (text: string): string =>
  text.slice(0, MAX_TEXT_LENGTH).toWellFormed().trim() + (text.length > MAX_TEXT_LENGTH ? CUT_NOTICE : '');
