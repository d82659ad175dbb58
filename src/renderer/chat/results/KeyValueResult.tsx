/*
 * Lays out a result's entries as a two-column table, with a readable form of the key beside its
 * value. `renderValue` picks the form by type, testing special cases before general ones. Long or
 * nested data is shortened to a count or a cut piece of JSON, so that a row stays small.
 */
import type { ReactNode } from 'react';
import { readableName } from '#shared/readableName.ts';
import { cut, formatCellValue } from '../model/output/formatCellValue.ts';
import { ExternalLink, isUrl } from './ExternalLink.tsx';

const MAX_JSON = 150;

/** A result's members, one to a row. */
export function KeyValueResult({ entries }: { entries: { key: string; value: unknown }[] }) {
  return (
    <table className="w-full border-collapse text-ui">
      <tbody>
        {entries.map(({ key, value }) => (
          <tr key={key} className="border-t border-line first:border-t-0">
            <th
              scope="row"
              className="w-px py-1 pr-4 text-left align-top font-normal whitespace-nowrap text-ink-3"
            >
              {readableName(key)}
            </th>
            <td className="py-1 break-all">{renderValue(value, key)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function renderValue(value: unknown, key: string): ReactNode {
  const muted = (text: string) => <span className="text-ink-3">{text}</span>;
  // Has to come before the object case, because `typeof null` is 'object' as well.
  if (value === null || value === undefined) return muted('—');
  if (value === true) return <span className="text-done-ink">Yes</span>;
  if (value === false) return muted('No');
  if (typeof value === 'string' && isUrl(value)) {
    return (
      <ExternalLink url={value} className="inline-block max-w-100 truncate align-bottom">
        {value}
      </ExternalLink>
    );
  }
  if (Array.isArray(value)) {
    // Tested first, since `every` is true for an empty array and `join` would leave the cell
    // blank.
    if (value.length === 0) return muted('Empty list');
    // [1, 'a'] is shown as "1, a", but a single object among three items turns the whole list into
    // "3 items".
    const isPlain = value.every((item) => typeof item === 'string' || typeof item === 'number');
    return isPlain ? value.join(', ') : muted(`${value.length} items`);
  }
  if (typeof value !== 'object') return formatCellValue(value, key);
  const json = JSON.stringify(value);
  // JSON of up to 150 characters is shown whole; anything longer is cut and muted.
  return json.length > MAX_JSON ? muted(cut(json, MAX_JSON)) : json;
}
