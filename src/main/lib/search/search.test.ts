/*
 * Checks how a query becomes a full-text expression, how shared words turn into scores, and which
 * ids a search returns from a database. The searches insert rows into `playbooks` alone, while
 * `ftsSearch` reads `fts_playbooks`, so they also depend on the index following its table. Results
 * are compared by id, as ranks shift with the other rows present.
 */
import { describe, expect, it, test } from 'vitest';
import { getDb, getSqlite, playbooks, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { buildFtsQuery, buildFtsQueryOr, FTS_TABLE_MAP, ftsSearch } from './ftsSearch.ts';
import { jaccardSimilarity, keywordScore } from './words.ts';

// Stopwords go unless nothing else is left, so "what is it" keeps all three. Six words exceed the
// limit of five and are joined by OR even where all are asked for. A null skips the second
// comparison.
test.each([
  ['  Find the  "late" invoices ', '"find" "late" "invoices"', '"find" OR "late" OR "invoices"'],
  ['what is it', '"what" "is" "it"', '"what" OR "is" OR "it"'],
  ['a b "', '', ''],
  ['late\0invoices', '"late" "invoices"', '"late" OR "invoices"'],
  ['NOT near(x OR', '"near(x"', '"near(x"'],
  ['one two three four five', '"one" "two" "three" "four" "five"', null],
  ['one two three four five six', '"one" OR "two" OR "three" OR "four" OR "five" OR "six"', null],
])('turns %j into full-text expressions', (query, all, any) => {
  expect(buildFtsQuery(query)).toBe(all);
  if (any !== null) expect(buildFtsQueryOr(query)).toBe(any);
});

test('scores texts by the words that they share', () => {
  // "mail" stands inside "gmail_search" and "invoices" nowhere: 1 of 2 words.
  expect(keywordScore('mail invoices', ['gmail_search', 'Finds messages'])).toBe(0.5);
  expect(keywordScore('?!', ['anything'])).toBe(0);
  expect(jaccardSimilarity('', ' …')).toBe(1);
  expect(jaccardSimilarity('', 'word')).toBe(0);
  // Two common words out of 3 + 3 - 2 = 4 different ones give 0.5.
  expect(jaccardSimilarity('Prefers short mails', 'prefers long mails!')).toBe(0.5);
});

describe('a full-text search', () => {
  useTestDatabase();

  const add = (id: string, name: string, workspaceId = 'w') => {
    const now = timestamp();
    getDb().insert(playbooks).values({ id, name, workspaceId, createdAt: now, lastModified: now }).run();
  };
  const find = (...parameters: Parameters<typeof ftsSearch>) => ftsSearch(...parameters).map(({ id }) => id);

  it('prefers rows with all words, and takes any word where there are none', () => {
    add('both', 'Chase late invoices');
    add('one', 'Late deliveries');
    add('other', 'Draft invoices');
    expect(find('late invoices', 'playbook')).toEqual(['both']);
    // No row holds both words, so the search runs again with OR and finds the two rows with
    // "late".
    expect(find('late unicorns', 'playbook')).toHaveLength(2);
    expect(find('late invoices', 'playbook', { mode: 'or' })).toHaveLength(3);
    const broadened = find('late invoices', 'playbook', { broaden: true });
    expect(broadened[0]).toBe('both');
    expect(broadened.toSorted()).toEqual(['both', 'one', 'other']);
    expect(find('late invoices', 'playbook', { broaden: true, limit: 2 })).toHaveLength(2);
  });

  it('finds what is its own behind better matches of other workspaces and other candidates', () => {
    // With more rows than the first batch of 500, `own` turns up only in the second batch when
    // candidates are given.
    for (let i = 0; i < 600; i++) add(`foreign-${i}`, 'Invoices', 'other');
    add('own', 'A long name that also speaks of invoices among much else');
    expect(find('invoices', 'playbook', { workspaceId: 'w', limit: 1 })).toEqual(['own']);
    expect(find('invoices', 'playbook', { candidateIds: ['own', 'gone'], limit: 1 })).toEqual(['own']);
  });

  it('takes more candidates than a statement can have parameters', () => {
    add('own', 'Invoices');
    const candidateIds = Array.from({ length: 300_000 }, (_, i) => `id-${i}`);
    expect(find('invoices', 'playbook', { candidateIds })).toEqual([]);
    expect(find('invoices', 'playbook', { candidateIds: [...candidateIds, 'own'] })).toEqual(['own']);
  });

  it('has an index for each kind of thing, and finds nothing where one is broken or missing', () => {
    // Preparing a statement already fails on a missing table or `id` column, so no rows are
    // needed.
    for (const { index, table } of Object.values(FTS_TABLE_MAP)) {
      expect(() =>
        getSqlite().prepare(`SELECT id FROM ${index} UNION SELECT id FROM ${table}`),
      ).not.toThrow();
    }
    add('own', 'Invoices');
    expect(find('invoices', 'nothing')).toEqual([]);
    // The search now throws inside `ftsSearch`, which logs a warning and returns an empty list.
    getSqlite().exec('DROP TRIGGER fts_playbooks_delete; DROP TABLE fts_playbooks');
    expect(find('invoices', 'playbook')).toEqual([]);
  });
});
