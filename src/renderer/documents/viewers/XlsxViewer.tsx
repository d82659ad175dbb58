/* eslint-disable react/no-array-index-key -- what is drawn here has no state, and nothing but its place */
import { useMemo, useState } from 'react';
import {
  cellOf,
  getCellDisplayValue,
  parseSpreadsheetForEditing,
  sheetsOf,
  withoutMidnight,
} from '#shared/spreadsheets/content.ts';
import { parseSheets, type TextSheet } from '#shared/spreadsheets/workbookText.ts';
import { Button } from '#renderer/ui/Button.tsx';

/**
 * The number of rows drawn at first, and added with each step of scrolling.
 */
const ROWS_AT_ONCE = 500;

/** Workbooks that were imported earlier hold a spreadsheet's JSON in place of the text. */
function readSheets(content: string): TextSheet[] {
  // Content that does not start with a brace, or that the parser gives nothing for, is read as
  // text. Otherwise the JSON is turned into the same shape that parseSheets returns: the column
  // heads as the first row, then the values as strings. A column without a head shows its field,
  // and a missing value becomes an empty string.
  const stored = content.trimStart().startsWith('{') && parseSpreadsheetForEditing(content);
  if (!stored) return parseSheets(content);
  return sheetsOf(stored).map(({ name, columns, rows }) => ({
    name,
    rows: [
      columns.map(({ headerName, field }) => headerName || field),
      ...rows.map((row) => columns.map((column) => String(getCellDisplayValue(cellOf(row, column)) ?? ''))),
    ],
  }));
}

export function XlsxViewer({ content }: { content: string }) {
  // Parsed once for each content, so that choosing a sheet does not read the workbook again.
  const sheets = useMemo(() => readSheets(content), [content]);
  const [chosen, setChosen] = useState<string>();
  // Nothing is chosen at first, which gives the first sheet. The same happens when new content has
  // no sheet of the chosen name.
  const sheet = sheets.find(({ name }) => name === chosen) ?? sheets[0];
  if (!sheet) return <p className="m-auto text-ui text-ink-2">No spreadsheet data available</p>;
  return (
    <>
      {sheets.length > 1 && (
        <div className="flex shrink-0 flex-wrap gap-1 border-b border-line px-4 py-2">
          {sheets.map((one, at) => (
            <Button
              key={at}
              size="sm"
              variant="quiet"
              aria-pressed={one === sheet}
              className="aria-pressed:bg-selected aria-pressed:text-ink"
              onClick={() => setChosen(one.name)}
            >
              {one.name}
            </Button>
          ))}
        </div>
      )}
      <SheetTable key={sheet.name} {...sheet} />
    </>
  );
}

/**
 * Expects the heads as the first row; a sheet without rows gets an empty head. The parent keys
 * this table by the sheet's name, so another sheet starts again at 500 rows.
 */
function SheetTable({ name, rows: all }: TextSheet) {
  const [header = [], ...rows] = all;
  const [shown, setShown] = useState(ROWS_AT_ONCE);
  // Spaces and line breaks within a cell are kept, and long text is not wrapped: the table scrolls
  // sideways instead.
  const cell = 'h-7 border-r border-b border-line px-2.5 text-left whitespace-pre';
  return (
    <div
      role="region"
      aria-label={name}
      tabIndex={0}
      className="min-h-0 flex-1 overflow-auto -outline-offset-2"
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        // The distance includes the visible part, so rows are added when less than two screens
        // remain below. In an area 600 high this happens under 1800, and 500 rows become 1000. The
        // second condition stops the growth once all rows are drawn.
        if (scrollHeight - scrollTop < 3 * clientHeight && shown < rows.length)
          setShown(shown + ROWS_AT_ONCE);
      }}
    >
      <table className="border-separate border-spacing-0 text-ui tabular-nums">
        <thead className="sticky top-0 bg-well">
          <tr>
            {['#', ...header].map((text, at) => (
              <th key={at} scope="col" className={cell}>
                {text}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.slice(0, shown).map((row, index) => (
            <tr key={index}>
              <th scope="row" className={`${cell} bg-well font-normal text-ink-2`}>
                {index + 1}
              </th>
              {row.map((text, at) => (
                <td key={at} className={cell}>
                  {withoutMidnight(text)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
