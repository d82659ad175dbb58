/*
 * Edits a list of records as a table, one row per line and one control per column. The rows live
 * in the form's values, not here: each edit, addition or removal builds a new array and passes it
 * whole to onChange. An effect tops the list up with blank rows when it is shorter than minRows,
 * and the remove and add buttons stop at minRows and maxRows. Columns marked total are summed in
 * the footer.
 */
import { Plus, X } from 'lucide-react';
import { createElement, useEffect, useEffectEvent } from 'react';
import { isRecord } from '#shared/isRecord.ts';
import type { RichFormColumn } from '#shared/schemas/richForm.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { amountOf, blankRow, type FormValues } from '../formValues.ts';
import { columnControls } from './columnControls.ts';
import { UnknownField } from './simpleFields.tsx';
import type { FieldControlProps } from './fieldControl.ts';

/**
 * Unwraps an amount such as { value: 5, unit: 'kg' } to 5. An emptied cell gives 0, and so does
 * text that is no number, so that one unfinished cell doesn't turn the whole total into NaN.
 */
const numeric = (cell: unknown): number => {
  const number = Number(amountOf(cell));
  return Number.isFinite(number) ? number : 0;
};

/**
 * Quantities of 2 and '' add up to 2. The sum is written in the reader's locale.
 */
const totalOf = ({ key }: RichFormColumn, rows: FormValues[]): string =>
  rows.reduce((sum, row) => sum + numeric(row[key]), 0).toLocaleString();

/** Lines of an order, an invoice, a list of hours. */
export function LineItemsField({
  field,
  value,
  values,
  onChange,
  disabled = false,
}: FieldControlProps<'line_items'>) {
  const { columns, minRows, maxRows, addLabel = 'Add line' } = field;
  // A value that is no array counts as no rows. An entry that is no record becomes an empty row
  // instead of being dropped, so the other rows keep their index.
  const rows = Array.isArray(value) ? value.map((row: unknown) => (isRecord(row) ? row : {})) : [];
  // With minRows 2 and no rows this is 2; with three rows it is 0, never negative.
  const missing = Math.max(0, minRows - rows.length);
  // An effect event sees the rows, columns and onChange of the latest render, so the effect below
  // can depend on the missing count alone.
  const addRows = useEffectEvent((count: number) =>
    onChange([...rows, ...Array.from({ length: count }, () => blankRow(columns))]),
  );
  // Runs on mount and whenever the count changes. Once the added rows come back through value,
  // missing is 0 and the effect rests.
  useEffect(() => {
    if (missing > 0) addRows(missing);
  }, [missing]);

  // Copies the row being changed and leaves the current value untouched.
  const setCell = (at: number, key: string, cell: unknown) =>
    onChange(rows.map((row, index) => (index === at ? { ...row, [key]: cell } : row)));
  return (
    <div className="space-y-2">
      <div className="overflow-x-auto rounded-2 border border-line bg-sheet">
        <table className="w-full min-w-[520px] border-collapse">
          <thead>
            <tr className="border-b border-line text-left text-small text-ink-3">
              {columns.map(({ key, label }) => (
                <th key={key} className="px-3.5 py-1.5 font-medium">
                  {label}
                </th>
              ))}
              <td className="w-9" />
            </tr>
          </thead>
          <tbody>
            {rows.map((row, index) => (
              // A line has nothing of its own but its place, and all its cells are given from outside.
              // eslint-disable-next-line react/no-array-index-key
              <tr key={index} className="border-b border-line align-top last:border-b-0">
                {columns.map((column) => (
                  <td key={column.key} className="px-1 py-1">
                    {createElement(columnControls[column.type] ?? UnknownField, {
                      field: column,
                      value: row[column.key],
                      values,
                      // The control reports just its cell; setCell puts it into its row and passes
                      // on the whole list.
                      onChange: (cell: unknown) => setCell(index, column.key, cell),
                      'aria-label': `${column.label}, line ${index + 1}`,
                      disabled,
                    })}
                  </td>
                ))}
                <td className="py-1.5 pr-1">
                  <IconButton
                    icon={X}
                    label={`Remove line ${index + 1}`}
                    disabled={disabled || rows.length <= minRows}
                    onClick={() => onChange(rows.toSpliced(index, 1))}
                  />
                </td>
              </tr>
            ))}
          </tbody>
          {columns.some(({ total }) => total) && (
            <tfoot>
              <tr className="border-t border-line-2 font-semibold">
                {columns.map((column, index) => (
                  <td key={column.key} className="px-3.5 py-2">
                    {column.total ? totalOf(column, rows) : index === 0 && 'Total'}
                  </td>
                ))}
                <td />
              </tr>
            </tfoot>
          )}
        </table>
      </div>
      <Button
        size="sm"
        disabled={disabled || (maxRows !== undefined && rows.length >= maxRows)}
        onClick={() => onChange([...rows, blankRow(columns)])}
      >
        <Plus /> {addLabel}
      </Button>
    </div>
  );
}
