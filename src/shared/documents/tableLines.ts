/** The lines of a markdown table. Each function takes a line without the blanks around it. */
export const isTableLine = (line: string): boolean =>
  line.length > 1 && line.startsWith('|') && line.endsWith('|');

export const isTableSeparator = (line: string): boolean => /^\|[\s:|-]+\|$/.test(line);

/** A bar inside a cell is written with a backslash. */
export const tableCells = (line: string): string[] =>
  line
    .split(/(?<!\\)\|/)
    .slice(1, -1)
    .map((cell) => cell.trim().replaceAll('\\|', '|'));
