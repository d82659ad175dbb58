/** The extensions of files that are kept as files. */
export const BINARY_FORMATS: Readonly<Record<string, 'pdf' | 'docx' | 'xlsx' | 'pptx' | 'html'>> = {
  '.pdf': 'pdf',
  '.docx': 'docx',
  '.xlsx': 'xlsx',
  '.pptx': 'pptx',
  '.html': 'html',
  '.htm': 'html',
};
