/*
 * Builds a workbook with a filtered row, a column, a sheet and a row hidden by hand, then sends it
 * through import, an edit, recalculation and export. The exported bytes are checked twice: read
 * back through the same import, and printed by LibreOffice, which shows whether another program
 * hides the same parts.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { extractText } from '#main/files/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { parseSpreadsheetContent, spreadsheetToMarkdownTable } from '#shared/spreadsheets/index.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import { convertWithLibreOffice, printedText, testWithLibreOffice } from '#tests/support/libreOffice.ts';
import { writeWorkbook } from './renderExport.ts';

useDataFolder();

/**
 * Takes the same road as an import: bytes to a file, extracted text, then parsed content. A second
 * call overwrites the first file.
 */
async function read(bytes: Uint8Array) {
  const path = join(getAppConfig().userDataDir, 'orders.xlsx');
  writeFileSync(path, bytes);
  return parseSpreadsheetContent((await extractText(path, 'xlsx')).content);
}

testWithLibreOffice(
  'what a workbook hides is marked, left out of subtotals, and hidden in the export',
  async () => {
    const sheet = utils.aoa_to_sheet([
      ['Orders of March'],
      [],
      ['Item', 'Cost', 'Amount'],
      ['Oak', 1, 200],
      ['Ash', 2, 300],
      ['Elm', 3, 50],
      ['Seen', null, { t: 'n', f: 'SUBTOTAL(9,C4:C6)', v: 250 }],
    ]);
    // Entries count from 0, so the hidden one is row 5, Ash. That is why the subtotal starts at
    // 250 (200 + 50) and not at 550.
    sheet['!rows'] = [{}, {}, {}, {}, { hidden: true }];
    sheet['!cols'] = [{}, { hidden: true }];
    sheet['!autofilter'] = { ref: 'A3:C6' };
    const book = utils.book_new(sheet, 'Orders');
    utils.book_append_sheet(book, utils.aoa_to_sheet([['Margin'], [0.4]]), 'Margins');
    // Hidden by hand, a row still counts for a subtotal up to 11, whatever is filtered on another sheet.
    const months = utils.aoa_to_sheet([
      ['Month', 'Sales'],
      ['May', 7],
      ['June', 5],
      ['All', { t: 'n', f: 'SUBTOTAL(9,B2:B3)', v: 12 }],
    ]);
    months['!rows'] = [{}, {}, { hidden: true }];
    utils.book_append_sheet(book, months, 'Months');
    book.Workbook = { Sheets: [{ Hidden: 0 }, { Hidden: 1 }, { Hidden: 0 }] };
    const parts = unzipSync(write(book, { type: 'buffer' }) as Buffer);
    // Ash is missing from the accepted values, which makes row 5 filtered out and not merely
    // hidden by hand. The criteria are put into the sheet's XML directly, in place of the plain
    // range.
    const filter =
      '<autoFilter ref="A3:C6"><filterColumn colId="0"><filters><filter val="Oak"/><filter val="Elm"/></filters></filterColumn></autoFilter>';
    const page = strFromU8(parts['xl/worksheets/sheet1.xml']!).replace(/<autoFilter[^>]*>/, filter);
    const file = zipSync({ ...parts, 'xl/worksheets/sheet1.xml': strToU8(page) });

    const content = await read(file);
    expect(spreadsheetToMarkdownTable(content).split('\n').filter(Boolean)).toEqual([
      '### Orders',
      '| A | B (hidden column) | C | Hidden row |',
      '| --- | --- | --- | --- |',
      '| Orders of March |  |  |  |',
      '| Item | Cost | Amount |  |',
      '| Oak | 1 | 200 |  |',
      '| Ash | 2 | 300 | yes |',
      '| Elm | 3 | 50 |  |',
      '| Seen |  | 250 |  |',
      '### Margins (hidden sheet)',
      '| Margin |',
      '| --- |',
      '| 0.4 |',
      '### Months',
      '| Month | Sales | Hidden row |',
      '| --- | --- | --- |',
      '| May | 7 |  |',
      '| June | 5 | yes |',
      '| All | 12 |  |',
    ]);

    // Row index 3 is row 4, Oak. The subtotal must become 1000 + 50 = 1050, still without Ash's
    // 300.
    content.sheets[0]!.rows[3]!.C = 1000;
    new TavrinFormulaEngine(content).evaluateAll();
    const { bytes } = await writeWorkbook(content);
    expect(spreadsheetToMarkdownTable(await read(bytes))).toContain('| Seen |  | 1050 |  |');
    const [pdf] = await convertWithLibreOffice({ 'orders.xlsx': bytes }, 'pdf');
    // Cost, Ash, Margins and June must not be printed, yet June's 5 stays in the total of 12.
    expect((await printedText(pdf!)).split(/\s+/).filter(Boolean)).toEqual(
      'Orders of March Item Amount Oak 1000 Elm 50 Seen 1050 Month Sales May 7 All 12'.split(' '),
    );
  },
);
