/** Finding cells: by a value, by a pattern with * and ?, by a condition such as ">=100". Case never matters. */
import { parseValue } from 'numfmt';
import { asWritten, single } from '../../formulas/index.ts';
import { compareCells, isBlank, perRange, withDayAsSerial } from './cellValues.ts';

const keyOf = (value: unknown): unknown =>
  typeof value === 'string' ? value.toLowerCase() : typeof value === 'number' ? asWritten(value) : value;

const positionsByValue = perRange((cells: unknown[]) =>
  Map.groupBy(cells.keys(), (index) => keyOf(cells[index])),
);

const isPattern = (value: unknown): value is string => typeof value === 'string' && /[*?~]/.test(value);

/** Not a regular expression, which a pattern of many stars would keep busy for ever. */
export function patternTest(pattern: string): (text: string) => boolean {
  const parts = pattern.toLowerCase().match(/~[*?~]|[^]/g) ?? [];
  return (given) => {
    const text = given.toLowerCase();
    let [part, at, lastStar, starEnd] = [0, 0, -1, 0];
    while (at < text.length) {
      const wanted = parts[part];
      if (wanted === '*') [lastStar, starEnd] = [part++, at];
      else if (wanted === '?' || wanted?.at(-1) === text[at]) [part, at] = [part + 1, at + 1];
      else if (lastStar >= 0) [part, at] = [lastStar + 1, ++starEnd];
      else return false;
    }
    return parts.slice(part).every((rest) => rest === '*');
  };
}

function positionsWhere(cells: unknown[], test: (cell: unknown) => boolean): number[] {
  const positions: number[] = [];
  for (const [index, cell] of cells.entries()) if (test(cell)) positions.push(index);
  return positions;
}

export function positionsOf(cells: unknown[], wanted: unknown, allowPattern = true): number[] {
  if (isBlank(wanted)) return [];
  if (!allowPattern || !isPattern(wanted))
    return positionsByValue(cells).get(keyOf(withDayAsSerial(wanted))) ?? [];
  const fits = patternTest(wanted);
  return positionsWhere(cells, (cell) => typeof cell === 'string' && fits(cell));
}

/** In cells that are sorted (`direction` 1: rising), the last one that does not lie beyond the wanted value. */
export function lastPositionUpTo(cells: unknown[], wanted: unknown, direction: 1 | -1): number | undefined {
  const value = withDayAsSerial(wanted) ?? 0;
  let found: number | undefined;
  for (const [index, cell] of cells.entries()) {
    if (typeof cell !== typeof value) continue;
    if (compareCells(cell, value) * direction > 0) break;
    found = index;
  }
  return found;
}

const ORDER_TESTS: Record<string, (order: number) => boolean> = {
  '<': (order) => order < 0,
  '<=': (order) => order <= 0,
  '>': (order) => order > 0,
  '>=': (order) => order >= 0,
};

const MAX_KEPT_POSITIONS = 1_000_000;

/** What a range's conditions found: thousands of rows ask for the same "paid". */
const foundIn = perRange<unknown[], { byCondition: Map<unknown, Set<number>>; size: number }>(() => ({
  byCondition: new Map(),
  size: 0,
}));

/** The cells that meet a condition of COUNTIF and its kin, in rising order. */
export function positionsMeeting(cells: unknown[], condition: unknown): ReadonlySet<number> {
  const given = single(condition) ?? 0;
  const known = foundIn(cells);
  let positions = known.byCondition.get(given);
  if (positions) return positions;
  if (known.size > MAX_KEPT_POSITIONS) {
    known.byCondition.clear();
    known.size = 0;
  }
  positions = new Set(findMeeting(cells, given));
  known.byCondition.set(given, positions);
  known.size += positions.size;
  return positions;
}

function findMeeting(cells: unknown[], given: unknown): number[] {
  const [, operator = '', text = ''] =
    typeof given === 'string' ? (/^(<>|[<>]?=?)(.*)$/s.exec(given) ?? []) : [];
  const value = typeof given === 'string' ? (parseValue(text)?.value ?? text) : given;

  const inOrder = ORDER_TESTS[operator];
  if (inOrder) {
    return positionsWhere(
      cells,
      (cell) => typeof cell === typeof value && inOrder(compareCells(cell, value)),
    );
  }
  let equal: number[];
  if (value === '') {
    equal = positionsWhere(cells, (cell) => isBlank(cell) || (cell === '' && operator === ''));
  } else if (typeof value === 'number') {
    // Order numbers and postcodes are often kept as texts.
    const asText = positionsByValue(cells).get(keyOf(text || String(value))) ?? [];
    equal = [...positionsOf(cells, value), ...asText].toSorted((a, b) => a - b);
  } else {
    equal = positionsOf(cells, value);
  }
  if (operator !== '<>') return equal;
  const excluded = new Set(equal);
  return [...cells.keys()].filter((index) => !excluded.has(index));
}
