import { z } from 'zod';

/** Each is the ending of its files. */
export const ExportFormatSchema = z.enum(['md', 'html', 'pdf', 'docx', 'pptx', 'xlsx']);
export type ExportFormat = z.infer<typeof ExportFormatSchema>;

export const EXPORT_FORMAT_NAMES: Record<ExportFormat, string> = {
  md: 'Markdown',
  html: 'HTML',
  pdf: 'PDF',
  docx: 'Word',
  pptx: 'PowerPoint',
  xlsx: 'Excel',
};

/** What a document can leave as, in the order of the menu. */
export function exportFormatsOf(type: string, content: string): ExportFormat[] {
  if (type === 'folder') return [];
  if (type === 'spreadsheet') return ['xlsx'];
  if (type !== 'slides') return ['pdf', 'docx', 'md', 'html'];
  return /^\{\s*"schemaVersion"/.test(content) ? ['pptx', 'pdf', 'html'] : ['pdf', 'html'];
}
