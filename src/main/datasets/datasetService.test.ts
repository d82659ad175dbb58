/*
 * Exercises the dataset service, its tools and the engine job together, on real data files and a
 * test database. Most tests import a few rows, keep the datasetId that comes back, and pass it to
 * the call under test. Some then edit the database rows or delete files directly, to reach states
 * such as an old dataset or a lost file. Queries are often sent at the same time, so the tests
 * also cover work that overlaps on one file.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import { chatSessions, datasetLineage, datasets, getDb, timestamp } from '#main/db/index.ts';
import { searchWorkspace, type ToolExecutionContext, type ToolInput } from '#main/tools/index.ts';
import type { ValidationRule } from '#shared/schemas/dataset.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { inferSemanticLabel } from './columnTypes.ts';
import { ask, chat, giveFile, importRows } from './datasets.fixture.ts';
import { datasetService } from './datasetService.ts';
import { runEngineJob } from './runEngineJob.ts';
import { startDatasetUpkeep } from './startDatasetUpkeep.ts';
import { datasetTools } from './tools/index.ts';

useDataFolder();
useTestDatabase();

/**
 * Sums a trillion hashes, far more than can finish during a test, so the query is surely still
 * running when it is timed out or aborted.
 */
const ENDLESS = 'SELECT SUM(hash(i)) FROM range(1000000000000) AS t(i)';

/**
 * Counts from 0: numbered(3, (n) => n) gives [0, 1, 2].
 */
const numbered = <Row>(length: number, row: (n: number) => Row) => Array.from({ length }, (_, n) => row(n));
const pathOf = (datasetId: string) => datasetService.getMetadata(datasetId)!.storagePath;

/**
 * Finds a tool by its name and runs it directly. The context is a cast that holds just the fields
 * set here, so a tool that reads another one gets undefined. A misspelt tool name throws at the
 * exclamation mark.
 */
function call(name: string, input: ToolInput, workspaceId = 'w') {
  const context = { workspaceId, task: { sessionId: 'chat' }, trace: [] as unknown } as ToolExecutionContext;
  return [...datasetTools, searchWorkspace].find((tool) => tool.name === name)!.execute(input, context);
}

test('keeps no question of an incognito chat', async () => {
  const { datasetId } = await importRows([{ pay: 1 }]);
  const times = { createdAt: timestamp(), updatedAt: timestamp() };
  // The incognito mark lives on the session's row, so the row has to be there before the question
  // is asked.
  getDb()
    .insert(chatSessions)
    .values({ id: 'chat', workspaceId: 'w', title: 'x', incognito: true, ...times })
    .run();
  await ask(datasetId, 'SELECT pay FROM data');
  const kept = getDb().select().from(datasetLineage).where(eq(datasetLineage.op, 'query')).all();
  // toEqual allows no further keys, so the test fails if the statement's text is kept beside the
  // row count.
  expect(kept.map(({ detailsJson }) => detailsJson)).toEqual([{ rowCount: 1, truncated: false }]);
});

test('a profile tells ranges, few values, and what would mislead', async () => {
  // The figures sit right at the limits. sub_total has 40 nulls in 200 rows, which is 20% and
  // earns a warning, and 16 distinct values, which are listed. nearly has 39 nulls, so no warning,
  // and 17 distinct values, so no list.
  const rows = numbered(200, (n) => ({
    order_id: n,
    sub_total: n < 40 ? null : n % 16,
    nearly: n < 39 ? null : n % 17,
    placed: new Date(Date.UTC(2026, 0, 1 + (n % 2))),
    note: 'x'.repeat(600),
  }));
  const { datasetId, profile, sample } = await importRows(rows, { description: 'All of them' });
  expect(profile.columns).toMatchObject([
    { min: 0, max: 199, distinctCount: 200 },
    { nullCount: 40, sampleValues: expect.toSatisfy((values: number[]) => values.length === 16) },
    expect.not.objectContaining({ sampleValues: expect.anything() }),
    { min: '2026-01-01 00:00:00', max: '2026-01-02 00:00:00' },
    expect.not.objectContaining({ min: expect.anything() }),
  ]);
  // Of the 600 characters, the sample keeps 500 and adds an ellipsis.
  expect(sample[0]?.note).toBe(`${'x'.repeat(500)}…`);

  const { profileHash } = datasetService.getMetadata(datasetId)!;
  // Wipes the stored profile, so the refresh has to work it out again from the data file. The hash
  // compared at the end shows that the same profile came back. There is no condition, as the table
  // holds a single dataset.
  getDb().update(datasets).set({ profileJson: null, profileHash: '' }).run();
  const { promptSummary, lineageSummary } = await datasetService.describe(datasetId, {
    refreshProfile: true,
  });
  expect(promptSummary.split('\n')).toEqual([
    `- ${datasetId}: Orders (200 rows) — All of them`,
    '  Columns: order_id:identifier BIGINT, sub_total:currency BIGINT, nearly BIGINT, placed:datetime TIMESTAMP, note VARCHAR',
    '  Warnings: order_id is unique across all rows (looks like an identifier).; sub_total is 20% null (40/200). Filter or coalesce before aggregating.; note has only one distinct value across 200 rows — probably not selective for filtering.',
  ]);
  // The match also checks the array's length, so refreshing a profile must not add a step of its
  // own.
  expect(lineageSummary).toMatchObject([{ op: 'import', sourceKind: 'inline' }]);
  expect(datasetService.getMetadata(datasetId)?.profileHash).toBe(profileHash);
});

// order_state counts as geo because "state" follows an underscore, while subtotal has none before
// "total". price has a fitting name but a text type. prices fits because that pattern is open at
// its end. created says nothing by its name, so its type alone decides.
test.each([
  ['order_state', 'VARCHAR', 'geo'],
  ['Order_Status', 'VARCHAR', 'enum'],
  ['subtotal', 'DOUBLE', undefined],
  ['price', 'VARCHAR', undefined],
  ['prices', 'DECIMAL(18,2)', 'currency'],
  ['paid', 'INTERVAL', undefined],
  ['ship_date', 'VARCHAR', 'date_text'],
  ['created', 'TIMESTAMP WITH TIME ZONE', 'datetime'],
])('%s of type %s is labelled %s', (name, duckType, label) => {
  expect(inferSemanticLabel(name, duckType)).toBe(label);
});

test('a query gives no more rows than its cap, and says when there were more', async () => {
  const { datasetId } = await importRows(numbered(3000, (n) => ({ n })));
  // In turn: a trailing SQL comment cannot cut off the cap of 1000 rows; a limit of 0 still gives
  // one row; two matches with a limit of 2 are complete, while three are truncated. The last
  // statement covers values that JSON cannot carry as they are, and the second column called x
  // becomes x_1.
  const answers = await Promise.all(
    [
      { where: '1=1 --', limit: 5000 },
      { sql: 'SELECT n FROM data ORDER BY n DESC', limit: 0 },
      { where: 'n < 2', limit: 2 },
      { where: 'n < 3', limit: 2 },
      { sql: "SELECT TIME '09:30' AS t, INTERVAL 2 DAY AS i, [DATE '2026-03-01'] AS d, 1 / 0 AS x, 1 AS x" },
    ].map((form) => datasetService.query(chat, { datasetId, ...form })),
  );
  expect(answers).toMatchObject([
    { rowCount: 1000, truncated: true, referencedColumns: ['n'] },
    { rows: [{ n: 2999 }], truncated: true },
    { rowCount: 2, truncated: false },
    { rowCount: 2, truncated: true },
    { rows: [{ t: '09:30:00', i: '2 days', d: ['2026-03-01'], x: 'Infinity', x_1: 1 }] },
  ]);
});

test('a statement that got past the gate still changes nothing and reaches nothing', async () => {
  const { datasetId } = await importRows(numbered(3000, (n) => ({ n })));
  const storagePath = pathOf(datasetId);
  const bytes = readFileSync(storagePath);
  const secret = giveFile('secret.csv', 'key\n1\n');
  // Goes straight to the engine job, past the service and its SQL gate, so that the engine's own
  // barriers are what is tested. The timeout is generous unless a case sets a shorter one.
  const run = (statement: string, timeoutMs = 50_000) =>
    runEngineJob({ kind: 'query', storagePath, statement, mostRows: 3 }, z.array(z.unknown()), { timeoutMs });

  // Each statement is paired with the barrier expected to stop it. The last one returns a single
  // row, so the row cap does not help and the limit on the result's size must act.
  const refusals: [string, RegExp][] = [
    ['WITH x AS (DELETE FROM data RETURNING *) SELECT * FROM x', /read-only/],
    ['COMMIT; SELECT 1', /Multiple statements/],
    [`SELECT * FROM read_text('${secret}')`, /Permission Error/],
    [`COPY data TO '${secret}'`, /Permission Error/],
    ["SELECT * FROM read_csv('http://127.0.0.1:9/a.csv')", /Permission Error/],
    ['SET enable_external_access = true', /locked/],
    ["SELECT repeat('x', 20000000)", /The result is too large/],
  ];
  await Promise.all(refusals.map(([statement, message]) => expect(run(statement)).rejects.toThrow(message)));
  await expect(run(ENDLESS, 1000)).rejects.toThrow('ran longer than 1 seconds');
  // The file has 3000 rows, and mostRows cuts them to 3. It also shows that the file can still be
  // read after all the refusals.
  expect(await run('SELECT * FROM data')).toHaveLength(3);
  // Compares the whole file byte for byte, so even a change that a query would not show fails the
  // test.
  expect(readFileSync(storagePath).equals(bytes)).toBe(true);
});

test('a file goes only when the query on it has ended, and a missing one is never made again', async () => {
  const [{ datasetId }, lost] = await Promise.all([
    importRows([{ a: 1 }]),
    importRows([{ a: 1 }], { name: 'Lost' }),
  ]);
  // Read before the drop, as the path is needed to watch the file after the dataset is gone.
  const storagePath = pathOf(datasetId);
  const stop = new AbortController();
  // Not awaited on purpose: the query must hold the file while the dataset is dropped.
  const running = datasetService.query({ ...chat, signal: stop.signal }, { datasetId, sql: ENDLESS });
  // The first drop takes effect at once although the query is still running, so the second finds
  // nothing left to drop.
  expect([datasetService.dropDataset(datasetId), datasetService.dropDataset(datasetId)]).toEqual([
    true,
    false,
  ]);
  expect(existsSync(storagePath)).toBe(true);
  stop.abort();
  await expect(running).rejects.toThrow('was stopped');
  // The file is removed some time after the aborted query has ended, hence the wait instead of a
  // direct check.
  await vi.waitFor(() => expect(existsSync(storagePath)).toBe(false));
  // The dataset is already deleted here, and its history still takes the export as the newest
  // step.
  datasetService.recordExport(datasetId, { artifactId: 'a', filePath: 'f', byteSize: 1, sheetCount: 1 });
  expect(getDb().select().from(datasetLineage).all().at(-1)).toMatchObject({ op: 'export', sourceRef: 'f' });

  // The order matters: the query and the append must both fail while the file is missing, and the
  // replace comes last because it is what creates a file again.
  rmSync(pathOf(lost.datasetId));
  await expect(ask(lost.datasetId)).rejects.toThrow("This dataset's data file is missing");
  await expect(importRows([{ a: 2 }], { name: 'Lost', mode: 'append' })).rejects.toThrow('file is missing');
  await importRows([{ a: 3 }], { name: 'Lost', mode: 'replace' });
  expect(await ask(lost.datasetId)).toEqual([{ a: 3 }]);
});

test('every rule reports how many rows offend, and a few of them', async () => {
  // Makes 15 rows, 7 of them with a null value. The code column has no null, because the template
  // turns null into the text "Anull".
  const values = [1, 1, 2, 2, 2, 3, -1, 11, ...numbered(7, () => null)];
  const [{ datasetId }, keys] = await Promise.all([
    importRows(values.map((value) => ({ value, code: `A${value}`, day: new Date(0), big: 3e9 }))),
    importRows([{ id: '1', none: null }, { id: '2' }, { id: 'x' }, { id: null }], { name: 'Keys' }),
  ]);
  const key = { kind: 'foreign_key_dataset', column: 'value', targetDatasetId: keys.datasetId } as const;
  // These hold at the edges: a column name in another case, bounds that equal the smallest or
  // largest value, a number above the 32-bit range, an empty list of values, and a foreign key
  // into the same column, where nulls do not offend.
  const passing: ValidationRule[] = [
    { kind: 'required', column: 'CODE' },
    { kind: 'regex', column: 'code', pattern: '^a', flags: 'i' },
    { kind: 'range', column: 'value', min: -1, max: 11 },
    { kind: 'range', column: 'day', max: '2026-01-01' },
    { kind: 'range', column: 'big', min: 3e9 },
    { kind: 'enum', column: 'value', values: [] },
    { ...key, targetDatasetId: datasetId, targetColumn: 'value' },
  ];
  // Nulls count for not_null alone. unique finds 5 rows, two with 1 and three with 2. The range
  // from 1.2 is broken by 1, 1 and -1. The list '1' and 2 leaves 3, -1 and 11, so text and number
  // match each other. For code, the 8 that are not "Anull" offend, since "A1'" with its quote
  // differs from "A1". Rules that cannot be checked come back as issues with a count of 0.
  const failing: [ValidationRule, string, number][] = [
    [{ kind: 'not_null', column: 'value' }, 'not_null(value)', 7],
    [{ kind: 'unique', column: 'value' }, 'unique(value)', 5],
    [{ kind: 'regex', column: 'value', pattern: '^\\d+$' }, 'regex(value ~ /^\\d+$/)', 1],
    [{ kind: 'range', column: 'value', min: 1.2 }, 'range(value between 1.2 and +∞)', 3],
    [{ kind: 'enum', column: 'value', values: ['1', 2] }, 'enum(value)', 3],
    [{ kind: 'enum', column: 'code', values: ["A1'", 'Anull', 5] }, 'enum(code)', 8],
    [{ ...key, targetColumn: 'id' }, `foreign_key(value -> ${keys.datasetId}.id)`, 3],
    [{ ...key, targetColumn: 'none' }, ' — target column "none" is empty', 0],
    [{ ...key, targetColumn: 'value' }, ' — unknown target column "value"', 0],
    [{ kind: 'unique', column: 'nope' }, 'unique(nope) — unknown column "nope"', 0],
  ];
  const report = await datasetService.validate({
    datasetId,
    rules: [...passing, ...failing.map(([rule]) => rule)],
  });
  // The issues must come in the order of the rules, and toMatchObject also fails if there is one
  // too many.
  expect(report).toMatchObject({
    passed: passing.length,
    issues: failing.map(([, label, count]) => ({ rule: expect.stringContaining(label), count })),
  });
  // Seven rows offend but five are shown. The sample for unique, checked next, holds a value with
  // its number of occurrences instead of whole rows.
  expect(report.issues[0]?.rowSample).toHaveLength(5);
  expect(report.issues[1]?.rowSample).toContainEqual({ value: 2, occurrences: 3 });
});

test('the tools answer failures as results, and know no dataset of another workspace', async () => {
  const source = { kind: 'inline', path: null, rows: [{ vendor_id: 'V1', note: null }] };
  // The same name is imported in two workspaces, which must give two separate datasets.
  const made = await Promise.all(
    ['w', 'other'].map((id) => call('import_dataset', { name: 'Vendors', mode: null, source }, id)),
  );
  const [datasetId, theirs] = made.map((result) => (result as { datasetId: string }).datasetId);
  expect(made[0]).toMatchObject({ rowCount: 1, sample: source.rows });

  // The rule points at the other workspace's dataset. It is used twice: in the loop the dataset
  // itself is foreign, and after it only the target is.
  const rules = [
    { kind: 'foreign_key_dataset', column: 'vendor_id', targetDatasetId: theirs, targetColumn: 'vendor_id' },
  ];
  // One input serves all four tools. The answer has to read "not found", so it does not reveal
  // that the id exists elsewhere.
  for (const name of ['describe_dataset', 'query_dataset', 'validate_dataset', 'promote_dataset']) {
    expect(await call(name, { datasetId: theirs, select: [], rules })).toEqual({
      error: 'Dataset not found in this project',
    });
  }
  expect(await call('validate_dataset', { datasetId, rules })).toEqual({
    error: 'Validation target not found in this project',
  });
  // A misspelt column comes back with the known names and a near match, so the caller can correct
  // the query and try again.
  expect(await call('query_dataset', { datasetId, sql: 'SELECT vendr_id FROM data' })).toEqual({
    error: 'Unknown column(s): vendr_id. Known columns: vendor_id, note.',
    didYouMean: { vendr_id: ['vendor_id'] },
    hint: 'Call describe_dataset to refresh column names and retry.',
  });
  expect(await call('query_dataset', { datasetId, sql: '' })).toEqual({
    error: expect.stringContaining('requires either'),
  });
  expect(await call('query_dataset', { datasetId, limit: 0 })).toEqual({
    error: expect.stringContaining('Invalid query_dataset input: limit'),
  });
  expect(await call('promote_dataset', { datasetId })).toMatchObject({ scopeKind: 'workspace' });
  // Searching the answer as text finds the id wherever it stands, so the test does not depend on
  // the result's shape.
  const found = JSON.stringify(await call('search_workspace', { query: 'vendors', entityType: 'dataset' }));
  expect([found.includes(datasetId!), found.includes(theirs!)]).toEqual([true, false]);
});

test('datasets of runs and chats are seen there alone, and expire unless they were promoted', async () => {
  // The first context names both a run and a chat. Its dataset belongs to the run, so the chat
  // must not see it below.
  const contexts = [{ workspaceId: 'w', runId: 'run', sessionId: 'chat' }, chat, chat];
  const imports = await Promise.all(
    contexts.map((context, n) => importRows([{ n }], { name: `${n}` }, context)),
  );
  const [ofRun, ofChat, kept] = imports.map(({ datasetId }) => datasetId) as [string, string, string];
  await datasetService.promote(kept);
  const seenBy = (context: object) => datasetService.listForContext('w', context).map(({ id }) => id);
  // kept comes first although it was not imported first under each view, because promoting it
  // changed it last.
  expect([seenBy({ runId: 'run' }), seenBy(chat), seenBy({})]).toEqual([
    [kept, ofRun],
    [kept, ofChat],
    [kept],
  ]);

  // Makes two datasets equally old. The promoted one must survive all the same, and ofChat
  // survives because it is recent.
  for (const id of [ofRun, kept])
    getDb().update(datasets).set({ updatedAt: '2020' }).where(eq(datasets.id, id)).run();
  // Taken before the upkeep runs, since the dataset's record is removed along with its file.
  const expiredPath = pathOf(ofRun);
  const abandoned = join(dirname(expiredPath), 'draft-abandoned');
  mkdirSync(abandoned);
  // The function that comes back is called at once, and the leftover draft folder and the expired
  // file must still disappear afterwards.
  startDatasetUpkeep()();
  await vi.waitFor(() => expect([abandoned, expiredPath].filter(existsSync)).toEqual([]), 30_000);
  // kept now stands last, as its time was set back to 2020.
  expect(datasetService.listAllInWorkspace('w').map(({ id }) => id)).toEqual([ofChat, kept]);
  // With 0 even the recent chat dataset is old enough, so one goes. The promoted one is not
  // counted.
  expect(datasetService.gc(0)).toBe(1);
});
