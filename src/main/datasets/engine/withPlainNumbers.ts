import { COMMA_NUMBER, decimalCommaIn } from '#shared/decimalComma.ts';

type Row = readonly string[];

/**
 * Turns numbers as most of the world writes them into those that the engine adds up. It would take 250.000 for 250, and
 * 250.000,50 for a text. The whole file tells which way it is written; nothing is changed where both occur.
 */
export function withPlainNumbers(
  rows: readonly Row[],
  delimiter: string,
): { rows: readonly Row[]; warnings: string[] } {
  const cells = rows.flatMap((row) => row.map((cell) => cell.trim()));
  const numbers = cells.filter((cell) => /\d[.,]\d/.test(cell) && COMMA_NUMBER.test(cell));
  const isSure = decimalCommaIn(cells);
  // Columns are parted by semicolons where the comma is taken.
  if (isSure === false || numbers.length === 0 || !(isSure || delimiter === ';'))
    return { rows, warnings: [] };

  const isOfNumbers = (at: number) =>
    rows.every((row) => !row[at]?.trim() || COMMA_NUMBER.test(row[at].trim()));
  const columns = new Set([...(rows[0] ?? []).keys()].filter(isOfNumbers));
  const plain = (cell: string): string => {
    const [, minus, bracket, sign, digits = ''] = COMMA_NUMBER.exec(cell.trim()) ?? [];
    // A code such as 01234 stays as it is.
    if (!/[.,]/.test(digits) && digits === cell.trim()) return cell;
    return `${minus || bracket || sign ? '-' : ''}${digits.replaceAll('.', '').replace(',', '.')}`;
  };
  const example = numbers.find((cell) => cell.includes('.'));
  return {
    rows: rows.map((row) => row.map((cell, at) => (columns.has(at) && cell.trim() ? plain(cell) : cell))),
    warnings:
      isSure || !example
        ? []
        : [
            `Numbers such as ${example} were read as ${plain(example)}. Say so if the dot is a decimal point.`,
          ],
  };
}
