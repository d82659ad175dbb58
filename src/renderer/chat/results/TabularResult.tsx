/*
 * Draws records as a table with a sticky header and says below it how much was left out. Nobody
 * passes the columns in: they are gathered from the keys of the rows that are shown, and each
 * one's classes are worked out once for its header and its cells. Each value then goes through
 * Cell, which formats it.
 */
import { readableName } from '#shared/readableName.ts';
import { cn } from '#renderer/ui/cn.ts';
import { formatCellValue, isNumericColumn } from '../model/output/formatCellValue.ts';
import type { TableRow } from '../model/output/displayableOutput.ts';
import { ExternalLink } from './ExternalLink.tsx';

/** A result is looked over here, not worked through: the rest stands in the raw view. */
const MAX_ROWS = 100;
const MAX_COLUMNS = 12;

interface TabularResultProps {
  rows: TableRow[];
  /** What the rows were found in. */
  rawResult?: unknown;
  maxHeightClass?: string;
}

export function TabularResult({ rows, maxHeightClass = 'max-h-64' }: TabularResultProps) {
  const shown = rows.slice(0, MAX_ROWS);
  // The set keeps the order in which keys first appear: rows with a, b and then b, c give the
  // columns a, b, c. Only the shown rows are asked, so a key that first occurs after them gets no
  // column.
  const keys = [...new Set(shown.flatMap((row) => Object.keys(row)))];
  const columns = keys.slice(0, MAX_COLUMNS).map((key) => ({
    key,
    className: cn('py-1 pr-4 last:pr-0', isNumericColumn(shown, key) && 'text-right whitespace-nowrap'),
  }));
  // With 130 rows and 15 keys this reads "30 more rows, 3 more columns". A count within its limit
  // leaves false, which the filter drops, so the line below the table disappears when nothing was
  // cut.
  const hidden = [
    rows.length > MAX_ROWS && `${(rows.length - MAX_ROWS).toLocaleString('en-US')} more rows`,
    keys.length > MAX_COLUMNS && `${keys.length - MAX_COLUMNS} more columns`,
  ].filter(Boolean);
  return (
    <div>
      <div tabIndex={0} role="region" aria-label="Result" className={cn('overflow-auto', maxHeightClass)}>
        <table className="w-full border-collapse text-ui">
          <thead className="sticky top-0 bg-(--ground,var(--sheet)) shadow-[inset_0_-1px_var(--line-2)]">
            <tr>
              {columns.map(({ key, className }) => (
                <th
                  key={key}
                  scope="col"
                  className={cn('text-left text-small font-medium whitespace-nowrap text-ink-3', className)}
                >
                  {readableName(key)}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map((row, index) => (
              // Rows have no id, and a result never changes.
              // eslint-disable-next-line react/no-array-index-key
              <tr key={index} className="border-t border-line first:border-t-0">
                {columns.map(({ key, className }) => (
                  <td key={key} className={cn('max-w-80 truncate align-top', className)}>
                    <Cell value={row[key]} name={key} />
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {hidden.length > 0 && <p className="mt-1 text-small text-ink-3">{hidden.join(', ')}</p>}
    </div>
  );
}

/**
 * A string is handed to ExternalLink as it came, with the formatted text as its label; other
 * values are text only. A row that lacks the column's key passes undefined.
 */
function Cell({ value, name }: { value: unknown; name: string }) {
  const text = formatCellValue(value, name);
  return typeof value === 'string' ? <ExternalLink url={value}>{text}</ExternalLink> : text;
}
