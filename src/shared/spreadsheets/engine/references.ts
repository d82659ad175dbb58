/**
 * References in A1 form. Row 0 is the header line: that is where the first row of an imported workbook went,
 * and its formulas still name it.
 */
import { type AstExpression, fromCol, MAX_COLS, MAX_ROWS, parse, type Token, tokenize } from '@borgar/fx';

/** Both numbers count from 1. */
export interface CellPosition {
  row: number;
  col: number;
}

export interface CellReference extends CellPosition {
  sheet: string;
}

export interface RangeReference {
  sheet: string;
  from: CellPosition;
  to: CellPosition;
}

const LONE_ZERO = /(?<![\d./])0(?!\d)/g;
const REFERENCE = /^(?:(.+)!)?\$?([A-Z]*)\$?(\d*)(:\$?([A-Z]*)\$?(\d*))?$/is;

export function parseSheetFormula(formula: string): AstExpression {
  return parse(tokensOf(formula.replace(/^=/, '')));
}

export function tokensOf(text: string): Token[] {
  // The lexer knows no row 0. It reads the text with ones in place, and each token gets its own text back.
  const masked = text.replace(LONE_ZERO, '1');
  const tokens = tokenize(masked, { allowTernary: true });
  if (masked === text) return tokens;
  let end = 0;
  for (const token of tokens) token.value = text.slice(end, (end += token.value.length));
  return tokens;
}

/** Null for what names no rectangle of one sheet: a table, another file, a run of sheets. */
export function parseReference(text: string, ownSheet: string): RangeReference | null {
  const match = REFERENCE.exec(text);
  if (!match) return null;
  const [, prefix, firstCol, firstRow, isRange] = match;
  if (prefix && /^'?\[|^[^']*:/.test(prefix)) return null;
  const [lastCol, lastRow] = isRange ? match.slice(5) : [firstCol, firstRow];
  const span = (first: number | undefined, last: number | undefined, max: number): [number, number] => {
    if (first === undefined || last === undefined) return [first ?? last ?? 1, max + 1];
    return first <= last ? [first, last] : [last, first];
  };
  const row = (digits?: string) => (digits ? Number(digits) : undefined);
  const col = (letters?: string) => (letters ? fromCol(letters) + 1 : undefined);
  const [top, bottom] = span(row(firstRow), row(lastRow), MAX_ROWS);
  const [left, right] = span(col(firstCol), col(lastCol), MAX_COLS);
  const sheet = prefix?.startsWith("'") ? prefix.slice(1, -1).replaceAll("''", "'") : (prefix ?? ownSheet);
  return { sheet, from: { row: top, col: left }, to: { row: bottom, col: right } };
}

export const isOneCell = ({ from, to }: RangeReference): boolean =>
  from.row === to.row && from.col === to.col;

export const keyOf = ({ sheet, from, to }: RangeReference): string =>
  `${from.row},${from.col},${to.row},${to.col},${sheet}`;
