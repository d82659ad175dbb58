import { isTableLine, tableCells } from '#shared/documents/tableLines.ts';

/** A shorter name, such as "No", stands in any text. */
const MIN_NAME_CHARS = 3;

/**
 * Whether a line of the text names a row of the table, and gives only figures that the row does not hold: an offer with
 * "Door sign: $48" beside a price list that says $54. Rows without figures tell nothing.
 */
export function differsFromTable(text: string, table: string): boolean {
  const lines = text.split('\n').map((line) => ({ line: line.toLowerCase(), figures: figuresIn(line) }));
  return table
    .split('\n')
    .filter(isTableLine)
    .some((row) => {
      const cells = tableCells(row);
      const name = cells.find((cell) => /^\p{L}/u.test(cell))?.toLowerCase() ?? '';
      const figures = figuresIn(cells.filter((cell) => cell.toLowerCase() !== name).join(' | '));
      return (
        name.length >= MIN_NAME_CHARS &&
        figures.length > 0 &&
        lines.some(
          (own) =>
            own.figures.length > 0 &&
            own.line.includes(name) &&
            !own.figures.some((figure) => figures.includes(figure)),
        )
      );
    });
}

/** "1,200.00" and "1200" are the same, as are "12,5" and "12.50". */
const figuresIn = (text: string): number[] =>
  Array.from(text.matchAll(/\d+(?:[.,]\d+)*/g), ([figure]) =>
    Number(figure.replaceAll(/[.,](?=\d{3}(?!\d))/g, '').replace(',', '.')),
  );
