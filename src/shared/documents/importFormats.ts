/** The extensions of files that are kept as files. */
export const BINARY_FORMATS: Readonly<Record<string, 'pdf' | 'docx' | 'xlsx' | 'pptx' | 'html'>> = {
  '.pdf': 'pdf',
  '.docx': 'docx',
  '.xlsx': 'xlsx',
  '.pptx': 'pptx',
  '.html': 'html',
  '.htm': 'html',
};

/** Files that become tables to calculate with. A workbook can be kept as a file, too. */
export const DATA_FILE_ENDINGS = ['csv', 'tsv', 'json', 'jsonl', 'ndjson', 'xlsx'] as const;

/** What the programs that write these can save in a form that is read here. */
const SAVED_AS: Readonly<Record<string, string>> = {
  '.doc': '.docx',
  '.docm': '.docx',
  '.odt': '.docx',
  '.rtf': '.docx',
  '.pages': '.docx',
  '.xls': '.xlsx',
  '.xlsm': '.xlsx',
  '.xlsb': '.xlsx',
  '.ods': '.xlsx',
  '.numbers': '.xlsx',
  '.ppt': '.pptx',
  '.pptm': '.pptx',
  '.odp': '.pptx',
  '.key': '.pptx',
};

/** Tells the owner about a file of none of these formats. */
export function unsupportedFile(extension: string): string {
  if (DATA_FILE_ENDINGS.some((ending) => extension === `.${ending}`))
    return `Files of type ${extension} hold data: open Data in Documents, and import it there.`;
  const better = Object.hasOwn(SAVED_AS, extension) && SAVED_AS[extension];
  return better
    ? `Files of type ${extension} cannot be read. Open it in its own program, save it as ${better}, and import that.`
    : `Unsupported file type: ${extension || 'none'}. Supported: PDF, Word, Excel, PowerPoint, HTML`;
}
