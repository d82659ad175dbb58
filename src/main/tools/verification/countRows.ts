import { isTableLine, isTableSeparator } from './tableLines.ts';

/** The rows below the headers of all tables. A table without a separator line has none. */
export function countMarkdownTableRows(content: string): number {
  let rows = 0;
  let isInTable = false;
  let hasHeader = false;
  for (const line of content.split('\n').map((raw) => raw.trim())) {
    if (!isTableLine(line)) {
      isInTable = false;
      hasHeader = false;
    } else if (!isInTable) isInTable = true;
    else if (hasHeader) rows++;
    else hasHeader = isTableSeparator(line);
  }
  return rows;
}

/** The items of all lists in fenced JSON. */
export function countJsonArrayItems(content: string): number {
  const blocks = Array.from(content.matchAll(/```json[ \t]*\n([\s\S]*?)```/g), ([, body = '']) => body);
  return blocks.reduce((total, body) => total + listLength(body), 0);
}

function listLength(json: string): number {
  try {
    const value: unknown = JSON.parse(json);
    return Array.isArray(value) ? value.length : 0;
  } catch {
    return 0;
  }
}
