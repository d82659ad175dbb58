import { cellOf, getCellDisplayValue, isFormulaCell, type Sheet, type SheetColumn } from './content.ts';

/** A figure with more has been computed somewhere. */
const MOST_TYPED = 4;

/**
 * How many decimals a column of money or percentages shows: the same in every cell, and as many as somebody has typed, so
 * that a tax of 8.875% or a price of $0.045 stands there as it is. What was computed is rounded.
 */
export function shownDecimals({ rows }: Pick<Sheet, 'rows'>, column: SheetColumn): number {
  const isPercent = column.type === 'percent';
  const ofComputed = isPercent ? 1 : 2;
  return rows.reduce(
    (most, row) => {
      const cell = cellOf(row, column);
      const value = getCellDisplayValue(cell);
      if (typeof value !== 'number') return most;
      const shown = Number((isPercent ? value * 100 : value).toPrecision(12));
      const typed = isFormulaCell(cell) ? Infinity : decimalsIn(shown);
      return Math.max(most, typed > MOST_TYPED ? decimalsIn(Number(shown.toFixed(ofComputed))) : typed);
    },
    isPercent ? 0 : ofComputed,
  );
}

const decimalsIn = (value: number): number => /\.(\d+)/.exec(String(value))?.[1]?.length ?? 0;
