/** The extensions of files that are kept as files. */
export const BINARY_FORMATS: Readonly<Record<string, 'pdf' | 'docx' | 'xlsx' | 'pptx' | 'html'>> = {
  '.pdf': 'pdf',
  '.docx': 'docx',
  '.xlsx': 'xlsx',
  '.pptx': 'pptx',
  '.html': 'html',
  '.htm': 'html',
};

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

/** For the owner, about a file of none of these formats. */
export function unsupportedFile(extension: string): string {
  const better = Object.hasOwn(SAVED_AS, extension) && SAVED_AS[extension];
  return better
    ? `Files of type ${extension} cannot be read. Open it in its own program, save it as ${better}, and import that.`
    : `Unsupported file type: ${extension || 'none'}. Supported: PDF, Word, Excel, PowerPoint, HTML`;
}
