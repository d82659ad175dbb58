/* eslint-disable react/no-array-index-key -- what is drawn here has no state, and nothing but its place */
import { columnKind } from '#renderer/knowledge/datasets/columnKind.ts';
import type { DatasetProfile } from '#shared/schemas/dataset.ts';
import { Paper, ThumbFrame } from './ThumbFrame.tsx';

/**
 * The head and the body cut to the same first four columns, so at most 24 body cells are drawn.
 */
const COLUMNS = 4;
const ROWS = 6;

interface DatasetThumbProps {
  dataset: { profile?: Pick<DatasetProfile, 'columns' | 'sampleRows'> | null };
  compact?: boolean;
}

/** Numbers stay ungrouped: a year or a postcode is one too. */
function display(value: unknown): string {
  // Rounds to two places, and the way back through Number drops trailing zeros: 3.14159 gives
  // 3.14, 2.50 gives 2.5 and 2024 stays 2024.
  if (typeof value === 'number') return String(Number(value.toFixed(2)));
  // A timestamp is cut to its day: 2024-05-01T10:30:00 reads 2024-05-01. Text of another shape
  // passes unchanged.
  if (typeof value === 'string') return value.replace(/^(\d{4}-\d\d-\d\d)[T ]\d\d:.*/, '$1');
  // Only null and undefined become a dash; false still reads "false", and a list or object shows
  // as its JSON.
  return value === null || value === undefined ? '—' : JSON.stringify(value);
}

export function DatasetThumb({ dataset: { profile }, compact }: DatasetThumbProps) {
  // Without a profile there are no columns and no rows, so just the blank paper is drawn.
  const columns = profile?.columns.slice(0, COLUMNS) ?? [];
  const cell = 'truncate border-b border-line px-[0.6em] py-[0.3em]';
  return (
    <ThumbFrame compact={compact}>
      <Paper compact={compact}>
        <table className="w-full table-fixed">
          <thead className="bg-well">
            <tr>
              {columns.map(({ name, duckType }) => (
                <td key={name} className={cell}>
                  <b className="block truncate text-ink">{name}</b>
                  {columnKind(duckType)}
                </td>
              ))}
            </tr>
          </thead>
          <tbody>
            {profile?.sampleRows.slice(0, ROWS).map((row, at) => (
              <tr key={at}>
                {columns.map(({ name }) => (
                  <td key={name} className={cell}>
                    {display(row[name])}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </Paper>
    </ThumbFrame>
  );
}
