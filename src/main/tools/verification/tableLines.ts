/** Both take a line without the blanks around it. */
export const isTableLine = (line: string): boolean =>
  line.length > 1 && line.startsWith('|') && line.endsWith('|');

export const isTableSeparator = (line: string): boolean => /^\|[\s:|-]+\|$/.test(line);
