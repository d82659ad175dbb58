/*
 * Runs the staging store against a test database, partly through the tools and partly through
 * `runStaging` itself, so that both are held to the same rows. Records are staged under the scope
 * of `task`, then paged, filtered, folded, finalized or deleted by age. The helpers `page` and
 * `keys` read back the `opportunities` collection, in staging order unless a query names a field.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { call, stageAll, task } from './records.fixture.ts';
import { runStaging, type RecordQuery } from './runStaging.ts';

useTestDatabase();

const page = (query: RecordQuery = {}) => runStaging.queryRecordsPage(task, 'opportunities', query);
const keys = (query: RecordQuery = {}) => page(query).rows.map(({ key }) => key);

test('a key names one record of one collection and scope, and a finalized one stays so', async () => {
  const stage = (fields: object, more = {}, other = {}) =>
    call('stage_record', { collection: 'opportunities', key: ' k ', fields, ...more }, other);
  // The padded key is stored as `k`. The second call merges, so `a` survives beside the new `b`,
  // and the upsert hands back the id of the existing row, which is how `isNew` becomes false.
  const { id, isNew } = await stage({ a: 1, b: 2 }, { merge: true });
  expect(isNew).toBe(true);
  expect(await stage({ b: 3 }, { merge: true })).toMatchObject({ id, isNew: false });
  expect(page().rows).toEqual([{ id, key: 'k', fields: { a: 1, b: 3 }, status: 'staged' }]);

  // Key and id name the same record and `none` names nothing, so one row comes back. On the second
  // call the record is already final and its key already in stream `s`: both counts drop to 0, yet
  // the row is still returned.
  const finalize = () => runStaging.finalizeRecords(task, 'opportunities', ['k', id as string, 'none'], 's');
  expect(finalize()).toMatchObject({ finalized: 1, promoted: 1, rows: [{ id }] });
  expect(finalize()).toMatchObject({ finalized: 0, promoted: 0, rows: [{ id }] });
  // Without merging, `a` is gone. The status survives because the upsert sets just the fields and
  // the time of writing.
  await stage({ b: 4 }, { merge: false });
  expect(page().rows).toEqual([{ id, key: 'k', fields: { b: 4 }, status: 'finalized' }]);

  // Even the exact id finds nothing here, since the lookup by id also compares scope, collection
  // and workspace.
  for (const stranger of [{ runId: 'other' }, { workspaceId: 'other' }]) {
    const other = { ...task, ...stranger };
    expect(runStaging.queryRecords(other, 'opportunities')).toEqual([]);
    expect(runStaging.finalizeRecords(other, 'opportunities', ['k', id as string]).rows).toEqual([]);
  }
  expect(await stage({}, { collection: 'other' })).toMatchObject({ isNew: true });
  // The rehearsal writes to its parent's scope, so it meets the record staged above instead of
  // creating one.
  expect(await stage({}, {}, { runId: 'rehearsal', parentScopeId: 'run' })).toMatchObject({ id });
  expect((await stage({}, {}, { runId: undefined, sessionId: undefined })).error).toContain(
    'no active scope',
  );
  expect((await stage({}, {}, { incognito: true })).error).toContain('incognito');
});

const SAMPLES = {
  high: { score: 90, verified: true, title: 'ÜBER its [roof]', due: '2026-05-01', place: { state: 'CA' } },
  low: { score: 12, verified: false, title: 'Roof', due: '2026-03-01' },
  highText: { score: '85' },
  lowText: { score: '12' },
  word: { score: 'high', title: null },
  none: {},
};

// Ranges and `ne` read "85" as a number and pass over a word, while plain equality keeps types
// apart: 12 does not select "12". A null filter also takes records that lack the field. In
// `contains`, case is ignored and `%` stands for any text, but `[` and `*` are literal.
test.each<[Record<string, unknown>, string]>([
  [{ score: { gte: 70 } }, 'high highText'],
  [{ score: { gte: '70', lt: 90 } }, 'highText'],
  [{ score: { lte: 12 } }, 'low lowText'],
  [{ score: { ne: 12 } }, 'high highText'],
  [{ score: 12 }, 'low'],
  [{ score: { in: [12, 'high'] } }, 'low word'],
  [{ score: { in: [] } }, ''],
  [{ due: { gt: '2026-04-01' } }, 'high'],
  [{ verified: false }, 'low'],
  [{ verified: { ne: false }, 'place.state': { in: 'CA' } }, 'high'],
  [{ title: null }, 'highText lowText word none'],
  [{ title: { ne: null } }, 'high low'],
  [{ title: { contains: 'über%ITS [R' } }, 'high'],
  [{ title: { contains: '*' } }, ''],
  [{ "x') OR 1=1 --": 1 }, ''],
])('%j selects "%s", to read and to finalize alike', (where, expected) => {
  stageAll(SAMPLES);
  const { rows } = page({ where });
  expect(rows.map(({ key }) => key).join(' ')).toBe(expected);
  // Both queries sort by time of staging and then rowid, so this compares the order as well as the
  // selection.
  expect(runStaging.selectRecordIds(task, 'opportunities', { where })).toEqual(rows.map(({ id }) => id));
});

// One known operator does not excuse an unknown one beside it, and an empty condition is refused
// too. Dropping such a condition would widen the selection, and `finalize_records` would then
// finalize records nobody chose.
test.each([
  { score: { $gte: 80 } },
  { score: { gte: 1, below: 5 } },
  { score: [90] },
  { score: {} },
  'score > 80',
])('the filter %j is refused instead of selecting everything', async (where) => {
  stageAll(SAMPLES);
  for (const tool of ['query_records', 'fold_records', 'finalize_records']) {
    const { error } = await call(tool, { collection: 'opportunities', where, code: 'return 1' });
    expect(error).toMatch(/^Unsupported filter on "score"|^where must be an object/);
  }
  expect(runStaging.listFinalized('run')).toEqual([]);
});

test('pages follow the order of staging, or a field, and keep what names a record', () => {
  const names = Array.from({ length: 501 }, (_, index) => `n${index}`);
  stageAll(Object.fromEntries(names.map((name, rank) => [name, { rank, url: name, text: 'long' }])));
  expect(keys({ limit: 1000 })).toEqual(names.slice(0, 500));
  expect(page({ limit: 1000 })).toMatchObject({ total: 501, hasMore: true });
  // The default page is 100 rows, so this one ends at 501, exactly the total, and nothing is left.
  expect(page({ offset: 401 })).toMatchObject({ rows: { length: 100 }, hasMore: false });
  expect(page({ offset: 900 })).toEqual({ rows: [], total: 501, hasMore: false });
  // An empty list of ids matches nothing, whereas leaving `ids` out sets no condition.
  expect(page({ ids: [] }).total).toBe(0);
  // Ranks run down from 500 and the offset skips that one. `url` comes along unasked because it
  // identifies the record, `text` is dropped, and `absent` adds no field.
  const { rows } = page({
    orderBy: 'rank',
    orderDir: 'desc',
    offset: 1,
    limit: 2,
    select: ['rank', 'absent'],
  });
  expect(rows.map(({ fields }) => fields)).toEqual([
    { rank: 499, url: 'n499' },
    { rank: 498, url: 'n498' },
  ]);
});

test('a fold reads up to its limit and hands back only a small result', async () => {
  stageAll(Object.fromEntries(Array.from({ length: 5002 }, (_, n) => [`k${n}`, { n }])));
  const fold = (code: string, where?: object) =>
    call('fold_records', { collection: 'opportunities', code, where });
  expect(await fold('return new Set(args.records.map((row) => row.fields.n)).size')).toMatchObject({
    output: 5000,
    total: 5002,
    truncatedInput: true,
  });
  // 600 records fit the input limit, so nothing is cut there; it is the returned list that is too
  // large. The error still tells how many were read.
  const some = { n: { lt: 600 } };
  expect(await fold('return args.records', some)).toMatchObject({
    error: expect.stringContaining('over the 16000 limit') as string,
    recordsRead: 600,
    truncatedInput: false,
  });
  expect((await fold('throw new Error("no score")', some)).error).toContain('no score');
});

test('collections are listed by their last write, and records go by its age', async () => {
  // Registered before the clock is changed, so that real time returns even when an expectation
  // fails.
  onTestFinished(() => void vi.useRealTimers());
  vi.setSystemTime('2026-01-01');
  stageAll({ old: { first: 1 }, rewritten: { first: 1 } });
  runStaging.finalizeRecords(task, 'opportunities', ['old']);
  vi.setSystemTime('2026-01-07');
  stageAll({ ada: { name: 'Ada' } }, 'people');
  vi.setSystemTime('2026-01-08');
  stageAll({ rewritten: { second: 1 } });
  // The sample comes from the row written last, and its fields were replaced, hence `second`
  // alone.
  expect((await call('list_collections', {})).collections).toMatchObject([
    { collection: 'opportunities', count: 2, finalizedCount: 1, sampleFields: ['second'] },
    { collection: 'people', count: 1, finalizedCount: 0, lastUpdatedAt: '2026-01-07T00:00:00.000Z' },
  ]);
  vi.setSystemTime('2026-01-09');
  expect(runStaging.gcRunStaging()).toBe(0);
  // On day 9 a limit of 7 days puts the cutoff at day 2. `old` was last written on day 1 and goes
  // although it is finalized; `rewritten` was staged that same day but written again on day 8.
  expect(runStaging.gcRunStaging(7)).toBe(1);
  expect(keys()).toEqual(['rewritten']);
});
