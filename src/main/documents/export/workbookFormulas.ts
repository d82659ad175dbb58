/**
 * Formulas as they must stand in an Excel file. Here the header line is row 0 and there it is row 1, so every
 * reference to a sheet with a header line goes down by one.
 */
import { isRange, type Token, tokenTypes } from '@borgar/fx';
import { fetchesOutside } from '#shared/formulas/fetchesOutside.ts';
import { columnLetter, isFormulaCell, type Sheet } from '#shared/spreadsheets/content.ts';
import { parseReference, tokensOf } from '#shared/spreadsheets/engine/references.ts';
import { lettersByPlace } from '#shared/spreadsheets/moveReferences.ts';

export interface PlacedSheet extends Sheet {
  /** Its name in the file. */
  title: string;
  hasHeader: boolean;
  /** In a file, a letter is always a column's place. */
  byPlace: ReturnType<typeof lettersByPlace>;
}

const MAX_NAME_LENGTH = 31;
const LAST_ROW = 1_048_576;

/** Without the prefix, Excel does not know the functions that came after its file format. */
const NEWER_FUNCTIONS = new Set(
  `CONCAT TEXTJOIN IFS IFNA SWITCH MAXIFS MINIFS XOR DAYS ISOWEEKNUM XLOOKUP XMATCH NUMBERVALUE UNICHAR UNICODE
  UNIQUE CEILING.MATH FLOOR.MATH STDEV.S STDEV.P VAR.S VAR.P RANK.EQ RANK.AVG MODE.SNGL PERCENTILE.INC
  PERCENTILE.EXC QUARTILE.INC QUARTILE.EXC NORM.DIST NORM.INV RRI PDURATION`.split(/\s+/),
);

function sanitizeSheetName(name: string, taken: Set<string>): string {
  const plain = name.replaceAll(/[\p{Cc}:\\/?*[\]]/gu, ' ');
  for (let attempt = 1; ; attempt += 1) {
    const suffix = attempt === 1 ? '' : ` (${attempt})`;
    const cut = plain.slice(0, MAX_NAME_LENGTH - suffix.length).toWellFormed();
    const title = (cut.replaceAll(/^['\s]+|['\s]+$/g, '') || 'Sheet') + suffix;
    if (taken.has(title.toLowerCase())) continue;
    taken.add(title.toLowerCase());
    return title;
  }
}

const tokensOfFormula = (formula: string) => tokensOf(formula.replace(/^=/, ''));

/** Columns that are only called A, B, C get no header line, unless a formula reads it. */
export function placeSheets(sheets: Sheet[]): PlacedSheet[] {
  // Excel keeps this name for itself.
  const taken = new Set(['history']);
  const byPlace = lettersByPlace(sheets);
  const placed = sheets.map((sheet) => ({
    ...sheet,
    byPlace,
    title: sanitizeSheetName(sheet.name, taken),
    hasHeader: sheet.columns.some(({ headerName }, at) => headerName && headerName !== columnLetter(at)),
  }));
  if (placed.every((sheet) => sheet.hasHeader)) return placed;
  for (const own of placed) {
    for (const { formula } of own.rows.flatMap((row) => Object.values(row)).filter(isFormulaCell)) {
      for (const token of tokensOfFormula(formula)) {
        const target = targetOf(token, own, placed);
        if (target?.reference.from.row === 0) target.sheet.hasHeader = true;
      }
    }
  }
  return placed;
}

function targetOf(token: Token | undefined, own: PlacedSheet, sheets: PlacedSheet[]) {
  const reference = token && isRange(token) ? parseReference(token.value, own.name) : null;
  if (!token || !reference) return undefined;
  const named = reference.sheet.toLowerCase();
  const sheet = token.value.includes('!') ? sheets.find(({ name }) => name.toLowerCase() === named) : own;
  return sheet && { sheet, reference };
}

/** Whether the formula names what no exported file has: another workbook's tables, names and runs of sheets. */
export const namesMissingThings = (formula: string, own: PlacedSheet, sheets: PlacedSheet[]): boolean =>
  tokensOfFormula(formula).some((token) =>
    isRange(token)
      ? !targetOf(token, own, sheets)
      : token.type === tokenTypes.REF_STRUCT ||
        // These are a formula's own, as in LET.
        (token.type === tokenTypes.REF_NAMED && !/^_xlpm\./i.test(token.value)),
  );

/** The result lacks the "=" at its start. */
export function exportedFormula(formula: string, own: PlacedSheet, sheets: PlacedSheet[]): string {
  const tokens = tokensOfFormula(own.byPlace(formula, own.name));
  // ROW must go on giving the number that it gives here.
  const isMovedRowCall = (at: number) =>
    tokens[at]?.type === tokenTypes.FUNCTION &&
    tokens[at].value.toUpperCase() === 'ROW' &&
    (targetOf(tokens[at + 2], own, sheets)?.sheet ?? own).hasHeader;
  const opened: boolean[] = [];

  return tokens
    .map((token, at) => {
      const { type, value } = token;
      const target = targetOf(token, own, sheets);
      if (target) return moveReference(value, target.sheet);
      if (isMovedRowCall(at)) return '(ROW';
      if (value === '(') opened.push(isMovedRowCall(at - 1));
      if (value === ')' && opened.pop()) return ')-1)';
      const name = value.toUpperCase();
      return type === tokenTypes.FUNCTION && NEWER_FUNCTIONS.has(name) ? `_xlfn.${name}` : value;
    })
    .join('');
}

/**
 * Whether a formula, as it is to stand in the file, would reach beyond the workbook. Tavrin runs none of these, so
 * the owner has not seen what one does that a stranger's file or a misled model put there.
 */
export function reachesOutside(formula: string, sheets: PlacedSheet[]): boolean {
  const isOwnSheet = (quoted: string) =>
    sheets.some(({ title }) => quoted === `'${title.replaceAll("'", "''")}'`);
  const code = formula.replaceAll(/"[^"]*"|'(?:[^']|'')*'/g, (quoted) =>
    quoted.startsWith('"') || isOwnSheet(quoted) ? ' ' : quoted,
  );
  // A bar calls a program; a path or brackets before a sheet name another file.
  return fetchesOutside(formula) || /\||'[^']*[:/\\[]|\][^[\]]*!/.test(code);
}

function moveReference(reference: string, { title, hasHeader }: PlacedSheet): string {
  const start = reference.lastIndexOf('!') + 1;
  const prefix = start > 0 ? `'${title.replaceAll("'", "''")}'!` : '';
  const down = hasHeader ? 1 : 0;
  const cells = reference
    .slice(start)
    .toUpperCase()
    .replaceAll(/\d+/g, (row) => String(Math.min(LAST_ROW, Number(row) + down)));
  // Excel knows whole columns, but none that begins further down.
  const [, first, row, last] = /^(\$?[A-Z]+)(\$?\d+)?:(\$?[A-Z]+)$/.exec(cells) ?? [];
  if (!first) return prefix + cells;
  const top = row ?? `$${1 + down}`;
  return prefix + (top === '$1' ? `${first}:${last}` : `${first}${top}:${last}$${LAST_ROW}`);
}
