/*
 * Runs escaped text through SQLite's own LIKE, to show that it matches itself and no longer acts
 * as a pattern.
 */
import Database from 'better-sqlite3';
import { expect, it } from 'vitest';
import { escapeLike } from './escapeLike.ts';

it.each([
  ['50%', '500'],
  ['a_b', 'axb'],
  [String.raw`C:\new`, 'C:new'],
])('%s matches itself and not %s', (text, other) => {
  const matches = new Database(':memory:').prepare(String.raw`SELECT ? LIKE ? ESCAPE '\'`).pluck();
  expect([text, other].map((value) => matches.get(value, escapeLike(text)))).toEqual([1, 0]);
});
