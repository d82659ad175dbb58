/*
 * Tables of cases for the pure rules in the model: which documents a place or a filter holds, how
 * an origin reads, and how rows are sorted. A few small documents are shared by the first two
 * tables, and results are compared as joined titles, which checks order as well.
 */
import { expect, test } from 'vitest';
import {
  inScope,
  inSelection,
  parseSelectionKey,
  readsMode,
  selectionKey,
  sortKnowledge,
  subtitle,
  type ListedDoc,
} from './model.ts';

/**
 * Fills in only what the rules read without a check; the cast stands for the remaining fields.
 */
const doc = (fields: object) => ({ folder: 'General', applicability: null, ...fields }) as ListedDoc;

/**
 * The folder `a:b` has a colon in its name to prove that keys are split only where they should be.
 */
const docs = [
  doc({ title: 'written', folder: 'a:b', applicability: { scopeKey: '*' } }),
  doc({ title: 'synced', folder: 'a:b', sourceVaultId: 'v' }),
  doc({ title: 'saved', applicability: { scopeKey: 'program:q', originProgramId: 'p' } }),
  doc({ title: 'standing', active: true, activationMode: 'always' }),
];
const titles = (found: ListedDoc[]) => found.map(({ title }) => title).join(' ');

// `saved` is found under `p`, where it came from, and under `q`, where it is read.
test.each([
  ['', 'written synced saved standing'],
  ['manual:a:b', 'written'],
  ['a:b', 'written'],
  ['vault:v', 'synced'],
  ['vault:v:a:b', 'synced'],
  ['vault:v:a', ''],
  ['program:*', 'written standing'],
  ['program:p', 'saved'],
  ['program:q', 'saved'],
])('the place "%s" holds: %s', (key, held) => {
  const selection = parseSelectionKey(key);
  expect(titles(docs.filter((one) => inSelection(one, selection)))).toBe(held);
  // Parsing what was written gives the same selection, also for the bare `a:b`, which is written
  // back as `manual:a:b`.
  expect(parseSelectionKey(selectionKey(selection))).toEqual(selection);
});

// A filter looks at the scope and not the origin, so `program:p` keeps nothing here.
test.each([
  ['all', 'written standing'],
  ['none', 'synced'],
  ['program:q', 'saved'],
  ['program:p', ''],
])('the scope filter %s keeps: %s', (filter, kept) => {
  expect(titles(docs.filter((one) => inScope(one, filter)))).toBe(kept);
});

test.each([
  [{ sourceUrl: 'https://www.a.test:81/x', sourceVaultId: 'v' }, 'a.test:81 · syncs when you ask'],
  [{ sourceUrl: 'no address', syncSchedule: 'daily' }, 'no address · syncs daily'],
  [{ sourceVaultId: 'v', sourcePath: 'a/b.md' }, 'a/b.md'],
  [{ applicability: { originProgramId: 'gone' } }, 'Saved from a removed room'],
  [{}, null],
])('says where %j came from', (fields, text) => {
  expect(subtitle(doc(fields), new Map())).toBe(text);
});

test('an inactive document is paused whatever its mode, and equal titles keep their order', () => {
  expect(readsMode({ active: false, activationMode: 'always' })).toBe('paused');
  // `Z` gets the oldest date and `E` the newest. By title, `é` and `E` count as equal and stay in
  // the given order.
  const rows = ['Z', 'é', 'E'].map((title, day) => doc({ title, updatedAt: `2026-01-0${day}` }));
  expect([titles(sortKnowledge(rows, 'az')), titles(sortKnowledge(rows, ''))]).toEqual(['é E Z', 'E é Z']);
});
