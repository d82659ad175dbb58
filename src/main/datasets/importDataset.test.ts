/*
 * Drives imports from a source to the stored table and checks what comes back. The tests write
 * small files or pass inline rows, import them through the dataset service, and compare the
 * sample, the profile, the warnings or the answer to a query. Imports that share the name "Orders"
 * meet in one dataset when they append or replace, which the tests of order and of failure rest
 * on. Others insert rows straight into the database to set up vaults, papers or sizes before the
 * code under test runs.
 */
import { mkdirSync, readdirSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import { sql } from 'drizzle-orm';
import { expect, onTestFinished, test } from 'vitest';
import { getAppConfig, getWorkspaceDir } from '#main/config/index.ts';
import { browserDownloads } from '#main/contracts/browserDownloads.ts';
import { type Desktop, desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { artifacts, datasets, getDb, knowledgeDocs, knowledgeVaults, timestamp } from '#main/db/index.ts';
import type { ColumnDef, ImportSource } from '#shared/schemas/dataset.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { ask, chat, giveFile, importRows } from './datasets.fixture.ts';
import { isOfPaper } from './datasetOfPaper.ts';
import { datasetService } from './datasetService.ts';
import type { ImportInput } from './importDataset.ts';
import { importPickedFiles } from './importPickedFiles.ts';
import { DATASET_LIMITS } from './limits.ts';
import { resolveImportPath } from './resolveImportPath.ts';
import { lookThroughOldTables } from './startDatasetUpkeep.ts';
import { datasetTools } from './tools/index.ts';

// Several tests expect workspace "w" to hold nothing but what they put there, and some insert the
// same ids, such as "v" and "paper". Rows or files left over from one test would break the next.
useDataFolder();
useTestDatabase();

/**
 * What is in "more" is spread last, so a test can override the name too. Without a mode the import
 * creates: it looks up no earlier "Orders" and makes a new dataset.
 */
const importFile = (source: ImportSource, more: Partial<ImportInput> = {}) =>
  datasetService.importDataset(chat, { name: 'Orders', source, ...more });
/**
 * Columns are nullable unless a test passes false, which then asks the engine for NOT NULL.
 */
const column = (name: string, duckType: string, nullable = true): ColumnDef => ({ name, duckType, nullable });
const typesOf = (schema: ColumnDef[]) => schema.map(({ name, duckType }) => `${name} ${duckType}`);

test('inline rows get the union of their keys, and types that lose nothing', async () => {
  // In "whole", 2n ** 53n stands beside true, so BIGINT has to hold both, and true becomes 1. In
  // "mixed", 1 stands beside "x", and only text keeps both.
  const { datasetId, schema } = await importRows([
    { whole: 2n ** 53n, part: 1, flag: true, mixed: 1, at: new Date(0), 'a "b"': { n: [1] }, none: null },
    { whole: true, part: 0.1, mixed: 'x', huge: 1e21, constructor: 'c' },
  ]);
  // Columns come in the order in which their keys are first met, so "huge" and "constructor"
  // follow those of the first row. 1e21 is beyond the range of BIGINT and becomes DOUBLE; a column
  // of nulls alone becomes VARCHAR.
  expect(typesOf(schema).join()).toBe(
    'whole BIGINT,part DOUBLE,flag BOOLEAN,mixed VARCHAR,at TIMESTAMP,a "b" VARCHAR,none VARCHAR,huge DOUBLE,constructor VARCHAR',
  );
  // 2 ** 53 is one above the largest safe integer of JavaScript, so it arrives as a string, while
  // the 1 below it arrives as a number. The first row has no key "constructor" of its own and must
  // give null there, not the function that each plain object inherits.
  expect((await ask(datasetId)).map(Object.values)).toEqual([
    ['9007199254740992', 1, true, '1', '1970-01-01T00:00:00.000Z', '{"n":[1]}', null, null, null],
    [1, 0.1, null, 'x', null, null, null, 1e21, 'c'],
  ]);
});

// Each case gives a file name, its content, the source options, an asked schema and the rows
// expected. The brackets and the star in the first name must not act as a glob pattern. An asked
// schema picks, orders and casts columns by name, so "cast.csv" gives b, then a as text, and drops
// c. A quote as delimiter and in a column name shows that both are escaped. In "numbers.csv" the
// line that begins with # is data. Byte 0x80 is the euro sign in Windows-1252, and "wide.csv" is
// UTF-16 with a byte order mark.
test.each<
  [name: string, content: string | Buffer, source: object, schema: ColumnDef[] | undefined, rows: unknown[]]
>([
  [
    'sales [*].csv',
    'zip,day\n01234,2026-03-01\n',
    { kind: 'csv' },
    undefined,
    [{ zip: '01234', day: '2026-03-01' }],
  ],
  [
    'bare.csv',
    '1|2\n',
    { kind: 'csv', delimiter: '|', header: false },
    undefined,
    [{ column0: 1, column1: 2 }],
  ],
  [
    'cast.csv',
    'a,b,c\n1,2.5,3\n',
    { kind: 'csv' },
    [column('b', 'DECIMAL(18,2)'), column('a', 'VARCHAR')],
    [{ b: 2.5, a: '1' }],
  ],
  [
    'told.csv',
    "1.50'x\n",
    { kind: 'csv', autoDetect: false, delimiter: "'" },
    [column("it's", 'VARCHAR'), column('b', 'VARCHAR')],
    [{ "it's": '1.50', b: 'x' }],
  ],
  [
    'numbers.csv',
    'a,b\n#1,2\n3,4\n',
    { kind: 'csv' },
    undefined,
    [
      { a: '#1', b: 2 },
      { a: '3', b: 4 },
    ],
  ],
  [
    'windows.csv',
    Buffer.from('a;b\nCafé \x80;1\n', 'latin1'),
    { kind: 'csv' },
    undefined,
    [{ a: 'Café €', b: 1 }],
  ],
  [
    'wide.csv',
    Buffer.from('\uFEFFa\tb\nCafé\t1\n', 'utf16le'),
    { kind: 'csv' },
    undefined,
    [{ a: 'Café', b: 1 }],
  ],
  ['list.json', '[{"a":{"b":[1]}}]', { kind: 'json' }, undefined, [{ a: { b: [1] } }]],
  ['lines.json', '{"a":1}\n{"a":2}\n', { kind: 'json', format: 'ndjson' }, undefined, [{ a: 1 }, { a: 2 }]],
])('reads %s', async (name, content, source, schema, rows) => {
  // The source gets the bare name instead of the path that giveFile returns, so the lookup of a
  // relative name is covered as well.
  giveFile(name, content);
  expect((await importFile({ ...source, path: name } as ImportSource, { schema })).sample).toEqual(rows);
});

// With 01/02 and 02/02 both orders are possible, so the month is taken first and one warning is
// due. In the second case 20 cannot be a month, which settles the whole column: 01/02 becomes 1
// February, and there is nothing to warn of.
test.each([
  ['month first where every row fits both', 'day\n01/02/2026\n02/02/2026\n', ['2026-01-02', '2026-02-02'], 1],
  [
    'day first where one row has no other reading',
    'day\n01/02/2026\n20/02/2026\n',
    ['2026-02-01', '2026-02-20'],
    0,
  ],
  ['as they stand', 'day\n2026-02-01\n', ['2026-02-01'], 0],
])('an American owner gets dates %s', async (_how, content, days, warnings) => {
  const imported = await importFile({ kind: 'csv', path: giveFile('days.csv', content) });
  // Cutting to ten characters leaves the day alone, whether or not a time follows it.
  expect(imported.sample.map(({ day }) => String(day).slice(0, 10))).toEqual(days);
  // Only warnings about the order of day and month are counted, so another warning would not upset
  // the case.
  expect(imported.warnings.filter((warning) => warning.includes('month first'))).toHaveLength(warnings);
});

// Brackets mean a negative amount, with or without a currency sign: (200.00) gives -200 and
// $(50.00) gives -50.
test('amounts as reports write them are numbers, and codes are not', async () => {
  const path = giveFile(
    'report.csv',
    'sum,code,note\n"1,200.00",01234,"$5"\n(200.00),"1,2",none\n$(50.00),12,\n',
  );
  const { sample } = await importFile({ kind: 'csv', path });
  expect(sample.map(({ sum }) => sum)).toEqual([1200, -200, -50]);
  // 01234 would lose its zero as a number, and "1,2" does not group thousands. "$5" shares its
  // column with the word "none", so it has to stay text.
  expect(sample[0]).toMatchObject({ code: '01234', note: '$5' });
});

test('a fraction far down a file is kept', async () => {
  // The fraction comes after 60,000 whole numbers, so a type guessed from the first lines alone
  // would be a whole number, and 9.5 would be rounded or refused. The maximum in the profile shows
  // that the last line arrived intact.
  const path = giveFile('late.csv', `amount\n${'1\n'.repeat(60_000)}9.5\n`);
  expect((await importFile({ kind: 'csv', path })).profile.columns).toMatchObject([{ max: 9.5 }]);
});

test('reads one sheet of a workbook, under the names in its first line', async () => {
  // The first sheet has an empty line and one line of text, which is used up as the names, so it
  // has no rows to give.
  const workbook = utils.book_new(utils.aoa_to_sheet([[], ['no names']]), 'Notes');
  // The second heading is empty and becomes "col_2". "beyond" lies past the last heading and is
  // dropped, the empty line is skipped, and the short last line is filled with nulls.
  const sheet = utils.aoa_to_sheet([['A', null, 'day', 'sum'], [1, 'x', 0, 0, 'beyond'], [], [2]]);
  // A date is a day number with a date format: 46,082 stands for 2026-03-01. D2 holds a formula
  // over its own row, and its stored result 2 is read as an ordinary value.
  Object.assign(sheet, { C2: { t: 'n', v: 46_082, z: 'yyyy-mm-dd' }, D2: { t: 'n', v: 2, f: 'A2*2' } });
  utils.book_append_sheet(workbook, sheet, 'Orders');
  const source = { kind: 'xlsx', path: giveFile('book.xlsx', write(workbook, { type: 'buffer' })) } as const;

  // The index points at "Notes" and the name at "Orders"; the name wins.
  expect((await importFile({ ...source, sheetIndex: 0, sheetName: 'Orders' })).sample).toEqual([
    { A: 1, col_2: 'x', day: '2026-03-01T00:00:00.000Z', sum: 2 },
    { A: 2, col_2: null, day: null, sum: null },
  ]);
  // Without a sheet in the source the index falls back to 0, which is "Notes" and has no rows.
  await expect(importFile(source)).rejects.toThrow('Cannot create empty dataset');
  await expect(importFile({ ...source, sheetIndex: 2 })).rejects.toThrow('Worksheet not found: index 2');
});

// The names stand in the fourth line, below a title, a line with two filled cells and an empty
// one. Taking the first filled line as the names would turn the true headings into a record.
test('the lines above a report are no part of its table', async () => {
  const sheet = utils.aoa_to_sheet([
    ['Blue Harbor LLC'],
    ['Sales', 'March 2026'],
    [],
    ['Date', 'Type', 'Name', 'Memo', 'Amount'],
    ['a', 'Invoice', 'Dana', null, 20],
    ['b', 'Invoice', 'Leo', null, 30],
  ]);
  const rows = [
    { Name: 'Dana', Amount: 20 },
    { Name: 'Leo', Amount: 30 },
  ];
  const path = giveFile('report.xlsx', write(utils.book_new(sheet, 'Sheet1'), { type: 'buffer' }));
  expect((await importFile({ kind: 'xlsx', path })).sample).toMatchObject(rows);
  // Each line has as many commas as the table.
  const csv = giveFile('report.csv', utils.sheet_to_csv(sheet));
  expect((await importFile({ kind: 'csv', path: csv })).sample).toMatchObject(rows);
});

// In the first case 1200.5 - 200 is the closing 1000.5, so that line goes. In the second, 20 + 5
// gives Dana's 25 and 25 + 30 the final 55; the group names move down into the empty first cells.
// In the third, 1 + 2 equals the 3 of "Hooks", yet nothing calls it a total, so the row stays and
// isAsked expects a warning. In the last, 500 + 80 is not 500, so the repeated payment is a plain
// record.
test.each<[name: string, lines: (string | number | null)[][], rows: unknown[], isAsked?: boolean]>([
  [
    'without a closing total and the day of the report',
    [
      ['Date', 'Num', 'Customer', 'Amount'],
      ['01/14/2026', 11, 'Dana', 1200.5],
      ['02/02/2026', 12, 'Leo', -200],
      ['TOTAL', null, null, 1000.5],
      ['Made on Monday', null, null, null],
    ],
    [
      { Num: 11, Customer: 'Dana', Amount: 1200.5 },
      { Num: 12, Customer: 'Leo', Amount: -200 },
    ],
  ],
  [
    'without the totals of groups, under whose names they stand',
    [
      ['Who', 'Date', 'Kind', 'Amount'],
      ['Dana', null, null, null],
      [null, '01/14/2026', 'Invoice', 20],
      ['Dana: shop', null, null, null],
      [null, '01/15/2026', 'Invoice', 5],
      ['Total for Dana: shop', null, null, 5],
      ['Total for Dana', null, null, 25],
      ['Leo', null, null, null],
      [null, '02/02/2026', 'Invoice', 30],
      ['Total for Leo', null, null, 30],
      ['TOTAL', null, null, 55],
    ],
    [
      { Who: 'Dana', Amount: 20 },
      { Who: 'Dana: shop', Amount: 5 },
      { Who: 'Leo', Amount: 30 },
    ],
  ],
  [
    'with a last row that may be the sum by chance',
    [
      ['Item', 'Count', 'Each'],
      ['Nails', 1, 5],
      ['Screws', 2, 7],
      ['Hooks', 3, null],
    ],
    [{ Item: 'Nails' }, { Item: 'Screws' }, { Item: 'Hooks' }],
    true,
  ],
  [
    'with one that repeats an amount and lacks a note',
    [
      ['Payee', 'For', 'Amount'],
      ['Dana', 'rent', 500],
      ['Leo', 'fuel', 80],
      ['Dana', null, 500],
    ],
    [{ Payee: 'Dana' }, { Payee: 'Leo' }, { Payee: 'Dana' }],
  ],
])('a report gives its records %s', async (_what, lines, rows, isAsked = false) => {
  const sheet = utils.aoa_to_sheet(lines);
  const xlsx = giveFile('sales.xlsx', write(utils.book_new(sheet, 'Sheet1'), { type: 'buffer' }));
  const csv = giveFile('sales.csv', utils.sheet_to_csv(sheet));
  // Both formats are made from one sheet and have to give the same records and the same warnings.
  for (const source of [{ kind: 'xlsx', path: xlsx } as const, { kind: 'csv', path: csv } as const]) {
    const { sample, warnings } = await importFile(source);
    expect(sample).toHaveLength(rows.length);
    expect(sample).toMatchObject(rows);
    // The flag is compared both ways: the warning must appear in the third case and must be absent
    // from the others.
    expect(warnings.some((warning) => warning.includes('("Hooks") gives the sums'))).toBe(isAsked);
  }
});

test('rows that a filter hides are marked, and the total of the others is no record', async () => {
  const sheet = utils.aoa_to_sheet([
    ['Item', 'Day', 'Amount'],
    ['Oak', 'Monday', 200],
    ['Ash', 'Monday', 300],
    ['Elm', 'Friday', 50],
    ['Total', null, 250],
  ]);
  // The entries count from the heading line, so index 2 is the row of Ash. The total 250 is 200 +
  // 50, the rows still shown; all three would give 550. A check against the full sum would
  // therefore keep the total as a record.
  sheet['!rows'] = [{}, {}, { hidden: true }];
  const path = giveFile('filtered.xlsx', write(utils.book_new(sheet, 'Orders'), { type: 'buffer' }));
  const { sample, warnings } = await importFile({ kind: 'xlsx', path });
  expect(sample).toEqual([
    { Item: 'Oak', Day: 'Monday', Amount: 200, 'Hidden row': false },
    { Item: 'Ash', Day: 'Monday', Amount: 300, 'Hidden row': true },
    { Item: 'Elm', Day: 'Friday', Amount: 50, 'Hidden row': false },
  ]);
  // The whole list is compared, so the mark for hidden rows has to bring exactly one warning.
  expect(warnings).toEqual([expect.stringContaining('Hidden row')]);
});

test('what a workbook works out from its rows is no row, however many lines close the table', async () => {
  // Makes a cell with a formula and its stored result, as the file keeps both. The value is given
  // by hand because the library writes it without working it out.
  const sum = (f: string, v: number) => ({ t: 'n', f, v });
  // Only 1800 is the sum of all three rows. 1140 is the largest of them, and 1590 is 1140 + 450,
  // as under a filter that leaves Baker out. The amounts alone would not give away the last two
  // lines; their formulas over other rows do.
  const sheet = utils.aoa_to_sheet([
    ['Customer', 'Net'],
    ['Kestrel', 1140],
    ['Lind', 450],
    ['Baker', 210],
    ['Subtotal', sum('SUM(B2:B4)', 1800)],
    ['Largest', sum('MAX(B$2:B$4)', 1140)],
    ['Shown', sum('SUBTOTAL(109,Invoices[Net])', 1590)],
  ]);
  const path = giveFile('closing.xlsx', write(utils.book_new(sheet, 'Invoices'), { type: 'buffer' }));
  expect((await importFile({ kind: 'xlsx', path })).sample).toEqual([
    { Customer: 'Kestrel', Net: 1140 },
    { Customer: 'Lind', Net: 450 },
    { Customer: 'Baker', Net: 210 },
  ]);
});

// DuckDB ignores case in column names, so "phone" clashes with "Phone" and becomes "phone_1". The
// third becomes "Phone_2", and the heading "Phone_1" now finds its own name taken, which makes it
// "Phone_1_1".
test('columns of one name all arrive', async () => {
  const sheet = utils.aoa_to_sheet([
    ['Phone', 'phone', 'Phone', 'Phone_1'],
    ['a', 'b', 'c', 'd'],
  ]);
  const path = giveFile('twice.xlsx', write(utils.book_new(sheet, 'Customers'), { type: 'buffer' }));
  expect((await importFile({ kind: 'xlsx', path })).sample).toEqual([
    { Phone: 'a', phone_1: 'b', Phone_2: 'c', Phone_1_1: 'd' },
  ]);
});

test('appends that come at once all count, and a run replaces what the workspace keeps', async () => {
  const schema = [column('a', 'BIGINT', false), column('b', 'BIGINT')];
  // No rows are allowed here because a schema is given; the same import without one is refused.
  const { datasetId, schema: stored } = await importRows([], { schema, description: 'Kept' });
  expect(stored).toEqual(schema);
  // The three start together and would each copy the same empty table if they did not take turns,
  // leaving only the last one's row. The columns of "turned.csv" are matched by name whatever
  // their case and order. Those of "other.csv" match no name and go by position, 3 to a and 30 to
  // b.
  await Promise.all([
    importRows([{ a: 1 }], { mode: 'append' }),
    importFile({ kind: 'csv', path: giveFile('turned.csv', 'B,a\n20,2\n') }, { mode: 'append' }),
    importFile({ kind: 'csv', path: giveFile('other.csv', 'x,y\n3,30\n') }, { mode: 'append' }),
  ]);
  expect(await ask(datasetId)).toEqual([
    { a: 1, b: null },
    { a: 2, b: 20 },
    { a: 3, b: 30 },
  ]);

  // A run sees its own scope and what the workspace keeps. So the append fails before promote and
  // the replace finds the dataset after it.
  const run = { workspaceId: 'w', runId: 'run' };
  await expect(importRows([{ a: 4 }], { mode: 'append' }, run)).rejects.toThrow('There is no dataset named');
  const { profileHash } = await datasetService.promote(datasetId);
  await importRows([{ c: 'new' }], { mode: 'replace' }, run);
  expect(await ask(datasetId)).toEqual([{ c: 'new' }]);
  // "others" must be empty, which shows that the run replaced the kept dataset and made no second
  // one beside it. The description is carried over from the old record, as the new import gives
  // none.
  const [only, ...others] = datasetService.listAllInWorkspace('w');
  expect([only, others]).toMatchObject([{ description: 'Kept', status: 'promoted', rowCount: 1 }, []]);
  expect(only?.profileHash).not.toBe(profileHash);
});

test('a failed import leaves the rows, the record and the folder as they were', async () => {
  const { datasetId } = await importRows([{ amount: 1 }]);
  // The record and the list of files are taken before the failures and compared after them. A
  // draft left behind would show up in the list.
  const before = datasetService.getMetadata(datasetId)!;
  const files = readdirSync(dirname(before.storagePath));
  const huge = giveFile('huge.csv', '');
  // Growing an empty file sets its size to one byte above the limit without writing that much
  // content.
  truncateSync(huge, DATASET_LIMITS.MAX_BYTES + 1);

  // Each entry names only what breaks an otherwise valid replace of the amount by 2.5. The
  // failures fall at different stages: before the file is opened, while it is read, and while its
  // rows are fitted to the stored columns. In the last entry 3 would fit and "x" does not, and 3
  // must not stay behind.
  const failures: [Partial<ImportInput>, string][] = [
    [{ source: { kind: 'json', path: giveFile('cut.json', '[{"a":') } }, 'This JSON file is cut off'],
    [
      { source: { kind: 'csv', path: giveFile('cut.csv', `a,b,c\n${'1,x,3\n'.repeat(50)}2,y`) } },
      'This CSV file is cut off',
    ],
    [{ source: { kind: 'csv', path: giveFile('empty.csv', '') } }, 'This file is empty'],
    [{ source: { kind: 'xlsx', path: giveFile('cut.xlsx', 'PK') } }, 'This file is damaged'],
    [{ source: { kind: 'csv', path: huge } }, 'exceeds DATASET_MAX_BYTES'],
    [{ source: { kind: 'inline', rows: [] } }, 'Cannot create empty dataset without explicit schema'],
    [{ schema: [column('amount', 'INT); DROP TABLE data; --')] }, 'no plain DuckDB type name'],
    [{ schema: [column('due', 'DATE', false)] }, 'NOT NULL'],
    [{ mode: 'append' }, 'holds whole numbers'],
    [
      { mode: 'append', source: { kind: 'csv', path: giveFile('new.csv', 'amount,tax\n1,2\n') } },
      'The file has 2 columns',
    ],
    [
      { mode: 'append', name: 'Orders', source: { kind: 'inline', rows: [{ amount: 3 }, { amount: 'x' }] } },
      'convert',
    ],
  ];
  for (const [input, message] of failures) {
    // The imports run one after the other on the same dataset, so damage done by an earlier one
    // would still be seen by the checks below.
    await expect(importRows([{ amount: 2.5 }], { mode: 'replace', ...input })).rejects.toThrow(message);
  }
  expect(await ask(datasetId)).toEqual([{ amount: 1 }]);
  expect(datasetService.listAllInWorkspace('w')).toEqual([before]);
  expect(readdirSync(dirname(before.storagePath))).toEqual(files);
});

test('a dataset that is dropped while it is being replaced stays dropped', async () => {
  const { datasetId } = await importRows([{ a: 1 }]);
  const { storagePath } = datasetService.getMetadata(datasetId)!;
  // It is not awaited, so the drop comes after the import has found the dataset and before it
  // swaps the new file in. Had the lookup come later, it would have found nothing and created a
  // new dataset.
  const replacing = importRows([{ a: 2 }], { mode: 'replace' });
  datasetService.dropDataset(datasetId);
  await expect(replacing).rejects.toThrow('Dataset not found');
  // Removing the file must fail because there is none: the import gave up before it could move its
  // draft into place.
  expect(() => rmSync(storagePath)).toThrow('ENOENT');
});

test('a workspace may import until it is above its cap', async () => {
  const row = { name: 'Old', scopeKind: 'run', storagePath: '', createdAt: '', updatedAt: '' } as const;
  // Three records have the size of the whole cap, but the deleted one and that of the other
  // workspace do not count. So "w" stands exactly at its cap, where an import still passes. That
  // import lifts it above, and the next is refused.
  const byteSize = DATASET_LIMITS.WORKSPACE_BYTES_CAP;
  getDb()
    .insert(datasets)
    .values([
      { ...row, byteSize, id: 'full', workspaceId: 'w' },
      { ...row, byteSize, id: 'gone', workspaceId: 'w', status: 'deleted' },
      { ...row, byteSize, id: 'theirs', workspaceId: 'other' },
    ])
    .run();
  await importRows([{ a: 1 }]);
  await expect(importRows([{ a: 1 }])).rejects.toThrow('Workspace dataset byte cap exceeded');
});

test('an agent reads only the files that the owner has given to its workspace', () => {
  // The content is the same whatever the extension, since here only the place of a file matters.
  const fileIn = (folder: string, name: string) => {
    const path = join(getAppConfig().userDataDir, folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, 'a\n1\n');
    return path;
  };
  const [ownUpload, theirUpload] = [fileIn('files', 'own.xlsx'), fileIn('files', 'their.xlsx')];
  // "notes-2" begins with the name of the connected folder "notes", so comparing paths as plain
  // text without the separator would let it through.
  const [note, download, secret] = [
    fileIn('notes', 'n.csv'),
    fileIn('run', 'd.csv'),
    fileIn('notes-2', 's.csv'),
  ];
  const row = { name: 'N', type: 'spreadsheet', createdAt: '', updatedAt: '', lastModified: '' } as const;
  getDb()
    .insert(artifacts)
    .values([
      { ...row, id: 'own', workspaceId: 'w', filePath: ownUpload },
      { ...row, id: 'their', workspaceId: 'other', filePath: theirUpload },
    ])
    .run();
  getDb()
    .insert(knowledgeVaults)
    .values([
      { ...row, id: 'own', workspaceId: 'w', rootPath: dirname(note) },
      { ...row, id: 'their', workspaceId: 'other', rootPath: dirname(secret) },
    ])
    .run();
  onTestFinished(provide(browserDownloads, { folderOf: () => dirname(download) }));
  // The link lies in the workspace's own folder but leads to a file of the other workspace. What
  // counts is where it leads.
  symlinkSync(secret, join(getWorkspaceDir('w'), 'files', 'link.csv'));

  // A file can be named by the id of its record or by its path, and both lead to the same place.
  const allowed = ['own', ownUpload, note, download];
  expect(allowed.map((path) => resolveImportPath(chat, path))).toEqual([
    ownUpload,
    ownUpload,
    note,
    download,
  ]);
  // The database file has to exist, or its refusal would prove no more than that of "missing.csv".
  fileIn('workspaces/w', 'workspace.db');
  const refused = [secret, 'link.csv', '../workspace.db', 'their', theirUpload, 'missing.csv'];
  // Added to the list are a file in a dot folder inside the connected folder and one that was
  // given to another workspace. Each gets the same message as a file that does not exist.
  for (const path of [...refused, fileIn('notes/.keys', 'k.json'), giveFile('theirs.csv', 'a', 'other')]) {
    expect(() => resolveImportPath(chat, path)).toThrow('that this project may import');
  }
});

test('files that the owner picks are read wherever they lie, each by itself', async () => {
  // One file is cut off and the other has its extension in capitals. The broken one comes first,
  // so the good one arrives only if a failure does not end the loop.
  const paths = Object.entries({ 'cut.json': '[{', 'Prices.TSV': 'a\tb\n1\t2\n' }).map(([name, content]) => {
    const path = join(getAppConfig().userDataDir, name);
    writeFileSync(path, content);
    return path;
  });
  onTestFinished(provide(desktop, { pickFiles: async () => paths } as Partial<Desktop> as Desktop));
  expect(await importPickedFiles('w')).toMatchObject({
    canceled: false,
    imported: [{ name: 'Prices', rowCount: 1 }],
    failures: [{ name: 'cut.json' }],
  });
  // There is neither a run nor a session behind a picked file, so the dataset belongs to the
  // workspace as a whole.
  expect(datasetService.listForContext('w')).toMatchObject([{ scopeKind: 'workspace' }]);
});

test("a connected folder that holds Tavrin's own folder does not open that", () => {
  const { userDataDir } = getAppConfig();
  const row = { id: 'home', workspaceId: 'w', name: 'Home', createdAt: '', updatedAt: '' };
  // The vault's root is the parent of the data folder, so by its path alone everything in there
  // would count as connected.
  getDb()
    .insert(knowledgeVaults)
    .values({ ...row, rootPath: dirname(userDataDir) })
    .run();
  const profile = join(userDataDir, 'window', 'Preferences');
  mkdirSync(dirname(profile), { recursive: true });
  writeFileSync(profile, '{}');
  for (const path of [profile, giveFile('theirs.csv', 'a', 'other')]) {
    expect(() => resolveImportPath(chat, path)).toThrow('that this project may import');
  }
  // The workspace's own files lie in that same data folder and have to stay readable all the same.
  expect(resolveImportPath(chat, giveFile('own.csv', 'a'))).toMatch(/own\.csv$/);
});

test('a table in a connected folder answers at once, and always as its file is now', async () => {
  const root = join(getAppConfig().userDataDir, 'Shop');
  const file = join(root, 'Sales/Orders.csv');
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, 'sum\n1\n2\n');
  const now = timestamp();
  const times = { createdAt: now, updatedAt: now };
  getDb()
    .insert(knowledgeVaults)
    .values({ id: 'v', workspaceId: 'w', name: 'Shop', rootPath: root, ...times })
    .run();
  const paper = { workspaceId: 'w', title: 'Orders', sourceVaultId: 'v', sourcePath: 'Sales/Orders.csv' };
  getDb()
    .insert(knowledgeDocs)
    .values({ id: 'paper', ...paper, ...times })
    .run();

  // Asks through the tool, as an agent would; "task" changes the context, for instance to
  // incognito.
  const query = (datasetId: string, task = {}) =>
    datasetTools
      .find(({ name }) => name === 'query_dataset')!
      .execute({ datasetId, sql: 'SELECT SUM(sum) AS sum FROM data' }, toolContext(task));
  const kept = () => datasetService.listAllInWorkspace('w').map(({ name }) => name);
  // An incognito task gets its answer, 1 + 2, but leaves no dataset behind, as the next line
  // checks.
  expect(await query('paper', { incognito: true })).toMatchObject({ rows: [{ sum: 3 }] });
  expect(kept()).toEqual([]);
  const { datasetId } = (await query('paper')) as { datasetId: string };
  // The file changes after it was read once. Asking by the id of the kept dataset must give 1 + 5
  // under the same id, not the stored 3.
  writeFileSync(file, 'sum\n1\n5\n');
  expect(await query(datasetId)).toMatchObject({ datasetId, rows: [{ sum: 6 }] });
  expect(await query('paper', { incognito: true })).toMatchObject({ datasetId, rows: [{ sum: 6 }] });
  // The name is made of the vault's name and the path within it. The repeated queries have left
  // one dataset, not one for each.
  expect(kept()).toEqual(['Shop/Sales/Orders.csv']);
  expect((await importFile({ kind: 'csv', path: 'Sales/Orders.csv' })).rowCount).toBe(2);

  const book = utils.book_new(utils.aoa_to_sheet([['sum'], [1]]), 'Tents');
  utils.book_append_sheet(book, utils.aoa_to_sheet([['sum'], [7]]), 'Chairs & more');
  writeFileSync(join(root, 'Stock.xlsx'), write(book, { type: 'buffer' }) as Buffer);
  const bookId = 'cc475b5d-67a8-4f61-9d74-9ffddaf6060a';
  getDb()
    .insert(knowledgeDocs)
    .values({ ...paper, ...times, id: bookId, sourcePath: 'Stock.xlsx' })
    .run();
  // A sheet is chosen by its name after the document's id and a slash. The space and the ampersand
  // are passed as they are.
  const chairs = (await query(`${bookId}/Chairs & more`)) as { datasetId: string };
  expect(chairs).toMatchObject({ rows: [{ sum: 7 }] });
  // The dataset of a sheet remembers which one it came from: its own id still gives 7, while the
  // bare document id gives the first sheet's 1.
  expect(await query(chairs.datasetId)).toMatchObject({ rows: [{ sum: 7 }] });
  expect(await query(bookId)).toMatchObject({ rows: [{ sum: 1 }] });
  // The one left is the "Orders" that importFile made above; the others belong to documents.
  expect(datasetService.listAllInWorkspace('w').filter((dataset) => !isOfPaper(dataset))).toHaveLength(1);
});

test('what an earlier way of reading took for records is read again, or warned of', async () => {
  const root = join(getAppConfig().userDataDir, 'Shop');
  mkdirSync(root, { recursive: true });
  writeFileSync(
    join(root, 'Sales.csv'),
    'day,customer,sum\n2026-03-01,Kestrel,200\n2026-03-02,Leo,300\nTOTAL,,500\n',
  );
  const times = { createdAt: timestamp(), updatedAt: timestamp() };
  getDb()
    .insert(knowledgeVaults)
    .values({ id: 'v', workspaceId: 'w', name: 'Shop', rootPath: root, ...times })
    .run();
  const paper = { workspaceId: 'w', title: 'Sales', sourceVaultId: 'v', sourcePath: 'Sales.csv' };
  getDb()
    .insert(knowledgeDocs)
    .values({ id: 'paper', ...paper, ...times })
    .run();
  // These are the rows as they came out when the closing line, 200 + 300, was still taken for a
  // record.
  const rows = [
    { day: '2026-03-01', customer: 'Kestrel', sum: 200 },
    { day: '2026-03-02', customer: 'Leo', sum: 300 },
    { day: 'TOTAL', customer: null, sum: 500 },
  ];
  // The same rows are stored twice. The name "Our sales" leads to no file, while "Shop/Sales.csv"
  // is that of the file in the vault, from which it can be read again.
  const own = await importRows(rows, { name: 'Our sales' }, { workspaceId: 'w' });
  const ofPaper = await importRows(rows, { name: 'Shop/Sales.csv' }, { workspaceId: 'w' });
  // Without the number of its reading, a profile looks like one from before that number was kept,
  // so both tables are due to be looked through.
  getDb()
    .update(datasets)
    .set({ profileJson: sql`json_remove(profile_json, '$.reading')` })
    .run();

  await lookThroughOldTables();
  const sum = { datasetId: 'paper', sql: 'SELECT SUM(sum) AS sum FROM data' };
  const query = datasetTools.find(({ name }) => name === 'query_dataset')!;
  // The table of the file is read again under its old id, and the sum falls from 1000 to 500.
  expect(await query.execute(sum, toolContext())).toMatchObject({
    datasetId: ofPaper.datasetId,
    rows: [{ sum: 500 }],
  });
  // The table without a file keeps its rows, so the sum is still 1000, but the answer now names
  // the suspect line.
  expect(await query.execute({ ...sum, datasetId: own.datasetId }, toolContext())).toMatchObject({
    rows: [{ sum: 1000 }],
    warnings: [expect.stringContaining('"TOTAL"')],
  });
});

test('thousands after a point are added up as such, and said', async () => {
  // Nothing here proves which sign is the decimal one, so the semicolon between the columns
  // decides for the comma, and 1.234 becomes 1234. The dates have dots too, but stay dates.
  const path = giveFile('sums.csv', 'Tag;Betrag\n03.04.2026;1.234\n15.04.2026;2.500\n');
  const { profile } = await importFile({ kind: 'csv', path });
  expect(profile.columns).toMatchObject([{ duckType: 'DATE' }, { min: 1234, max: 2500 }]);
  // Since that reading was a choice and not certain, the import says so, with the first dotted
  // number as its example.
  expect(profile.fileWarnings).toEqual([expect.stringContaining('such as 1.234 were read as 1234')]);
});
