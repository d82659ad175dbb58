import { z } from 'zod';

export const FileFormatSchema = z.enum(['pdf', 'docx', 'xlsx', 'pptx', 'html']);
export type FileFormat = z.infer<typeof FileFormatSchema>;

export const ExtractionSchema = z.object({
  /** What a new document stores. */
  content: z.string(),
  /** The same file as plain text; given for Word, Excel and PowerPoint. */
  indexText: z.string().optional(),
});
export type Extraction = z.infer<typeof ExtractionSchema>;

/** The extensions of files that are kept as files. */
export const BINARY_FORMATS: Readonly<Record<string, FileFormat>> = {
  '.pdf': 'pdf',
  '.docx': 'docx',
  '.xlsx': 'xlsx',
  '.pptx': 'pptx',
  '.html': 'html',
  '.htm': 'html',
};

/** The extensions of files that are read as text. */
export const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(['.txt', '.md', '.markdown', '.csv', '.tsv']);
