import { z } from 'zod';
import { DocumentSchema } from '#shared/documents/schema.ts';

export const FileFormatSchema = z.enum(['pdf', 'docx', 'xlsx', 'pptx', 'html']);
export type FileFormat = z.infer<typeof FileFormatSchema>;

export const ExtractionSchema = z.object({
  /** What a new document stores. */
  content: z.string(),
  /** What there is to read in it, where the content is JSON. */
  indexText: z.string().optional(),
  /** Of a workbook, what its content leaves out: "charts". */
  leftOut: z.array(z.string()).optional(),
});
export type Extraction = z.infer<typeof ExtractionSchema>;

export const WordBlocksSchema = z.object({
  document: DocumentSchema,
  pictures: z.array(z.object({ key: z.string(), mimeType: z.string(), bytes: z.instanceof(Uint8Array) })),
  /** What was left out or changed, in sentences for the owner. */
  warnings: z.array(z.string()),
});
export type WordBlocks = z.infer<typeof WordBlocksSchema>;

export { BINARY_FORMATS } from '#shared/documents/importFormats.ts';

/** The extensions of files that are read as text. */
export const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(['.txt', '.md', '.markdown', '.csv', '.tsv']);
