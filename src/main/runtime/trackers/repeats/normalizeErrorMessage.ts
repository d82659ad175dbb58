/** Two messages that differ only in names, numbers and places become the same text. */
export const normalizeErrorMessage = (message: string): string =>
  message
    .trim()
    .replace(/^(?:Type|Validation)?Error:\s*/i, '')
    .replace(/"[^"]{1,200}"/g, '"<STR>"')
    .replace(/'[^']{1,200}'/g, "'<STR>'")
    .replace(/\b\d{2,}\b/g, '<NUM>')
    .replace(/\b[\da-f]{8,}\b/gi, '<ID>')
    .replace(/https?:\/\/\S*/gi, '<URL>')
    .replace(/[\\/][\w./\\-]+/g, '<PATH>')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();
