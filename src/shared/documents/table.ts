import type { InlineItem, TableContent } from './schema.ts';

/** A markdown table. Line breaks inside a cell become spaces, since they would end the row. */
export function renderTable(table: TableContent, renderCell: (content: InlineItem[]) => string): string {
  const [first, ...rest] = table.rows.map(({ cells }) => {
    const texts = cells.map((cell) =>
      renderCell(Array.isArray(cell) ? cell : cell.content)
        .replaceAll('|', '\\|')
        .replaceAll(/[\n\r]+/g, ' '),
    );
    return `| ${texts.join(' | ')} |`;
  });
  if (first === undefined) return '';
  return [first, `|${' --- |'.repeat(table.rows[0]?.cells.length ?? 0)}`, ...rest].join('\n');
}
