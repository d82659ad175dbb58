/*
 * Checks the gates, the column finder and the planner purely on text: no case needs a database or
 * a dataset file. Tables pair an input with the exact reason, column list or statement expected,
 * and all column checks share one small profile.
 */
import { expect, test } from 'vitest';
import { extractColumnRefs, suggestColumns } from './columnRefs.ts';
import { assertReadOnlySql, assertSelectOnly, type GateVerdict } from './gates.ts';
import { planQuery, type QueryForm } from './planQuery.ts';

/**
 * Mixed case, letters beyond ASCII and embedded quotes are here so that matching and quoting are
 * both put to the test.
 */
const names = ['vendor_id', 'vendor_name', 'Total_Amount', 'status', 'Größe', 'say "hi"'];
const columns = names.map((name) => ({ name, duckType: 'VARCHAR', nullable: true, nullCount: 0 }));
const profile = { rowCount: 0, columns, sampleRows: [], warnings: [] };

const reasonOf = (verdict: GateVerdict) => (verdict.ok ? 'ok' : verdict.reason);

// `updated_at` passes because letters and underscores are taken as one run, while the digit in
// `x1delete` leaves DELETE as a run of its own. In `data) AS x, (SELECT 1` the parentheses are
// equal in number, but the depth falls below zero at the first.
test.each([
  ['  select updated_at from data;', 'ok'],
  ["(SELECT ')' FROM data WHERE status = 'Install') -- )", 'ok'],
  [' ', 'SQL is empty'],
  ["SELECT ';'", 'Multiple statements are not allowed in query_dataset.'],
  ['/* */ SELECT 1', 'query_dataset only accepts SELECT or WITH ... SELECT statements.'],
  ['SELECT x1delete FROM data', 'Forbidden keyword in SELECT: DELETE'],
  ['SELECT * FROM data) AS x --', 'Unbalanced parentheses in SELECT.'],
  ['SELECT * FROM data) AS x, (SELECT 1', 'Unbalanced parentheses in SELECT.'],
  ['SELECT $a$($a$ /* /* */ ( */ FROM data) AS x', 'Unbalanced parentheses in SELECT.'],
])('the gate of datasets answers %s with %s', (sql, reason) => {
  expect(reasonOf(assertSelectOnly(sql))).toBe(reason);
});

// Here keywords are compared token by token, so a quoted "update" passes. Only one final semicolon
// is taken off, which leaves the second of `;;` to be found.
test.each([
  [`Select ';', "a;b", 'it''s; delete', "update", updated_at FROM t;`, 'ok'],
  [' ; ', 'Empty SQL.'],
  ['SELECT 1;;', 'Multiple statements are not allowed.'],
  ['SELECT 1 -- a; b', 'Multiple statements are not allowed.'],
  ['(SELECT 1)', 'Cannot determine leading keyword.'],
  ['selection', 'Only SELECT or WITH ... SELECT statements are allowed.'],
  ['WITH x AS (delete FROM t RETURNING *) SELECT * FROM x', 'Forbidden keyword: DELETE'],
])('the gate of connected databases answers %s with %s', (sql, reason) => {
  expect(reasonOf(assertReadOnlySql(sql))).toBe(reason);
});

// Results follow the order of first use. `n` is not reported because its first place, behind a
// closing parenthesis, is not one where a column must stand; `Paid` is not because PIVOT can make
// names.
test.each([
  [
    "SELECT SUM(total_amount) AS revenue FROM data WHERE status = 'Paid' ORDER BY revenue",
    ['Total_Amount', 'status'],
  ],
  ['SELECT größe, "say ""hi""" FROM data -- by region', ['Größe', 'say "hi"']],
  ['SELECT vendr_id, SUM("Amount") FROM orders', ['vendr_id', 'Amount', 'orders']],
  ['SELECT COUNT(*) n, strftime(d.status::timestamptz, 1e3) FROM data d ORDER BY n NULLS LAST', ['status']],
  ['WITH top(a, b) AS (SELECT 1, 2), rest AS (FROM top) SELECT a, b FROM rest', []],
  ['SELECT a FROM (SELECT 1, 2) AS t(a, b)', []],
  ['SELECT SUM(1) FILTER (WHERE true) OVER (ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW) FROM data', []],
  ["SELECT EXTRACT(quarter FROM TIMESTAMPTZ '2026-01-01'), list_filter([1], x -> x > 0) FROM data", []],
  ['SELECT Paid FROM (PIVOT data ON status)', ['status']],
])('%s uses the columns %j', (sql, expected) => {
  expect(extractColumnRefs(sql, names)).toEqual(expected);
});

// Half the length of the name, rounded up, is the distance allowed: 5 for the ten characters of
// `VENDOR_ID_`, but 2 for `zip`.
test('a misspelt column gets the closest names, and a strange one none', () => {
  expect(suggestColumns('VENDOR_ID_', columns)).toEqual(['vendor_id', 'vendor_name']);
  expect(suggestColumns('zip', columns)).toEqual([]);
});

// Given SQL wins over the parts, so `where: 'false'` leaves no trace; blank SQL hands over to
// them.
test.each<[QueryForm, string]>([
  [
    { sql: "SELECT '--' FROM data -- all", where: 'false' },
    "SELECT * FROM (SELECT '--' FROM data) AS q LIMIT 3",
  ],
  [{ sql: ' ', select: [], where: '1=1 --' }, 'SELECT * FROM "data" WHERE 1=1 LIMIT 3'],
  [
    { select: ['say "hi"'], orderBy: 'status desc nulls last, "say ""hi"""' },
    'SELECT "say ""hi""" FROM "data" ORDER BY "status" DESC NULLS LAST, "say ""hi""" LIMIT 3',
  ],
])('%j becomes a statement that ends in its limit', (form, statement) => {
  expect(planQuery(form, profile, 3).statement).toBe(statement);
});

// Parts need the exact spelling, so `total_amount` does not find `Total_Amount` as it would in
// written SQL. A string given to `toThrow` need only be contained in the message.
test.each<[QueryForm, string]>([
  [{ select: ['total_amount'] }, 'Unknown column in select: total_amount'],
  [{ where: '1=1; SELECT 2' }, 'Invalid where clause: Multiple statements'],
  [{ orderBy: 'status descending' }, 'Invalid orderBy term: status descending'],
  [{ orderBy: 'status, zip' }, 'Unknown column in orderBy: zip'],
])('%j is refused', (form, message) => {
  expect(() => planQuery(form, profile, 3)).toThrow(message);
});
