/*
 * Checks how listed documents are filtered, grouped, dated and gathered into folders. The cases
 * share one fixed clock and a small set of documents whose dates, folders and makers sit close to
 * the limits of the rules. The last test feeds the same rows to the top-level folder counts and to
 * the folder tree, which have to agree on the folders.
 */
import { expect, test } from 'vitest';
import { buildFolderTree, visibleNodes } from '../workbench/folderTree.ts';
import {
  filterDocs,
  groupDocs,
  NO_FILTER,
  shortDate,
  topLevelFolders,
  type DocumentFilter,
  type ListedDocument,
} from './documentList.ts';

/**
 * Months count from zero, so this is 14 October 2026, 9:30 local time.
 */
const now = new Date(2026, 9, 14, 9, 30).getTime();
const WEEK = 7 * 24 * 3600_000;
const ago = (ms: number) => new Date(now - ms).toISOString();
const doc = (name: string, more: Partial<ListedDocument> = {}): ListedDocument => ({
  id: name,
  name,
  type: 'document',
  folder: null,
  fileFormat: null,
  lastModified: null,
  origin: null,
  ...more,
});

/**
 * The budget is exactly a week old and still belongs to this week; Policy is one second older and
 * does not. "Clients old" begins like "Clients" but is another folder, which a bare prefix test
 * would mix up.
 */
const docs = [
  doc('Undated'),
  doc('Q3 Budget Review', {
    folder: 'Clients/North',
    lastModified: ago(WEEK),
    origin: { by: 'Odile', from: 'Books' },
  }),
  doc('Policy', { folder: 'Clients old', fileFormat: 'pdf', lastModified: ago(WEEK + 1000) }),
  doc('Costs', { type: 'spreadsheet', lastModified: ago(0), origin: { by: 'Odile', from: 'Weekly' } }),
];

test.each<[Partial<DocumentFilter>, string[]]>([
  [{ query: '  budget   q3 ' }, ['Q3 Budget Review']],
  [{ query: 'odile weekly' }, ['Costs']],
  [{ folder: 'Clients' }, ['Q3 Budget Review']],
  [{ maker: 'You', kind: 'pdf' }, ['Policy']],
])('the filter %o leaves %o', (filter, names) => {
  expect(filterDocs(docs, { ...NO_FILTER, ...filter }).map(({ name }) => name)).toEqual(names);
});

// Odile's subtitle is "Weekly", not "Books", because it comes from the newest of the group's
// documents.
test.each([
  ['date', ['This week: Costs, Q3 Budget Review', 'Earlier: Policy, Undated']],
  ['type', ['Documents: Q3 Budget Review, Undated', 'Spreadsheets: Costs', 'PDFs: Policy']],
  [
    'maker',
    ['Odile Weekly: Costs, Q3 Budget Review', 'Made by you Written or imported by you: Policy, Undated'],
  ],
] as const)('groups by %s, newest first', (groupBy, expected) => {
  const told = groupDocs(docs, groupBy, now).map(
    ({ title, subtitle, items }) =>
      `${title}${subtitle ? ` ${subtitle}` : ''}: ${items.map(({ name }) => name).join(', ')}`,
  );
  expect(told).toEqual(expected);
});

// 12 October, 23:59 is less than 34 hours before the clock, yet it is not "Yesterday": calendar
// days count, not hours.
test.each([
  [new Date(2026, 9, 14).toISOString(), 'Today'],
  [new Date(2026, 9, 13).toISOString(), 'Yesterday'],
  [new Date(2026, 9, 12, 23, 59).toISOString(), 'Oct 12'],
  [new Date(2025, 0, 2).toISOString(), 'Jan 2, 2025'],
  ['soon', ''],
])('%s is "%s"', (time, shown) => expect(shortDate(time, now)).toBe(shown));

test('a folder is there once, whether a row or only a path names it', () => {
  const rows = [
    doc('a loose one'),
    doc('Plan', { folder: 'Clients/North' }),
    doc('North', { type: 'folder', folder: 'Clients' }),
    doc('Memo', { folder: 'Old' }),
    doc('Note', { folder: '/Old/x' }),
    doc('Drafts', { type: 'folder' }),
  ];
  expect(topLevelFolders(rows).map(({ name, count }) => `${name} ${count}`)).toEqual([
    'Clients 1',
    'Drafts 0',
    'Old 2',
  ]);
  // The callback says which folders are open. "Old/x" is closed, so its row is listed but the Note
  // inside it is not.
  const lines = visibleNodes(buildFolderTree(rows), (path) => path !== 'Old/x');
  expect(lines.map(({ node, depth }) => '-'.repeat(depth) + node.name)).toEqual([
    'Clients',
    '-North',
    '--Plan',
    'Drafts',
    'Old',
    '-x',
    '-Memo',
    'a loose one',
  ]);
});
