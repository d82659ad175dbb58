import { isRange, tokenize, tokenTypes } from '@borgar/fx';

/** Names may be defined by other names, and in a hostile file by themselves. */
const MAX_NAME_DEPTH = 2;

/**
 * A workbook's formula as it must stand in a sheet whose header line was the workbook's row 1: every row
 * number goes down by one. `definedNames` holds what the workbook's names stand for, by their lower-case form.
 */
export function moveImportedFormula(
  formula: string,
  definedNames: ReadonlyMap<string, string> = new Map(),
  depth = 0,
): string {
  // For each open parenthesis, whether it belongs to ROW, whose answer must stay the workbook's.
  const opened: boolean[] = [];
  const isRowFunction = (token?: { type: string; value: string }) =>
    token?.type === tokenTypes.FUNCTION && token.value.toUpperCase() === 'ROW';

  return tokenize(formula)
    .map((token, index, tokens) => {
      const { type, value } = token;
      if (isRange(token)) return moveReference(value);
      if (isRowFunction(token)) return `(${value}`;
      if (value === '(') opened.push(isRowFunction(tokens[index - 1]));
      if (value === ')' && opened.pop()) return ')+1)';
      const meaning = type === tokenTypes.REF_NAMED ? definedNames.get(value.toLowerCase()) : undefined;
      if (meaning === undefined || depth >= MAX_NAME_DEPTH) return value;
      const moved = moveImportedFormula(meaning, definedNames, depth + 1);
      return tokenize(meaning).length === 1 ? moved : `(${moved})`;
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
