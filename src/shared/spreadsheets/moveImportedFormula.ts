import { isRange, tokenize, tokenTypes } from '@borgar/fx';
import { parseReference } from './engine/references.ts';

/** Names may be defined by other names, and in a hostile file by themselves. */
const MAX_NAME_DEPTH = 2;

/**
 * A workbook's formula as it must stand here, where a header line is no row: every row number of a sheet whose
 * row 1 became one goes down by one. `definedNames` holds what the workbook's names stand for, by their
 * lower-case form; `hasHeader` gets "" for the formula's own sheet.
 */
export function moveImportedFormula(
  formula: string,
  definedNames: ReadonlyMap<string, string> = new Map(),
  hasHeader: (sheet: string) => boolean = () => true,
  depth = 0,
): string {
  const tokens = tokenize(formula, { allowTernary: true });
  // Nothing for another file's cells, which stay where they are.
  const sheetAt = (index: number) => {
    const token = tokens[index];
    return token && isRange(token) ? parseReference(token.value, '')?.sheet : undefined;
  };
  const isMovedRowCall = (index: number) =>
    tokens[index]?.type === tokenTypes.FUNCTION &&
    tokens[index].value.toUpperCase() === 'ROW' &&
    hasHeader(sheetAt(index + 2) ?? '');
  // For each open parenthesis, whether it belongs to ROW, whose answer must stay the workbook's.
  const opened: boolean[] = [];

  return tokens
    .map((token, index) => {
      const { type, value } = token;
      const sheet = sheetAt(index);
      if (sheet !== undefined) return hasHeader(sheet) ? moveReference(value) : value;
      if (isMovedRowCall(index)) return `(${value}`;
      if (value === '(') opened.push(isMovedRowCall(index - 1));
      if (value === ')' && opened.pop()) return ')+1)';
      const meaning = type === tokenTypes.REF_NAMED ? definedNames.get(value.toLowerCase()) : undefined;
      if (meaning === undefined || depth >= MAX_NAME_DEPTH) return value;
      const moved = moveImportedFormula(meaning, definedNames, hasHeader, depth + 1);
      return tokenize(meaning, { allowTernary: true }).length === 1 ? moved : `(${moved})`;
    })
    .join('');
}

function moveReference(reference: string): string {
  const start = reference.lastIndexOf('!') + 1;
  const cells = reference.slice(start);
  // A whole column took in the workbook's first row too.
  const moved = /\d/.test(cells)
    ? cells.replace(/\d+/g, (row) => String(Number(row) - 1))
    : cells.replace(':', '$$0:');
  return reference.slice(0, start) + moved;
}
