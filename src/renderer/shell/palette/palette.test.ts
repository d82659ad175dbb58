/*
 * Checks the two pure functions behind the palette, without drawing anything: how typed text ranks
 * entries, and which address each kind of search result leads to.
 */
import { expect, test } from 'vitest';
import { matchPaletteEntries } from './matchPaletteEntries.ts';
import { searchResultTarget, type SearchResult } from './searchResults.ts';

const entries = [
  { label: 'New room', keywords: ['Add a teammate'] },
  { label: 'Memory' },
  { label: 'Rooms' },
  { label: 'To-dos', keywords: ['tasks'] },
];

// Blank text keeps all entries in their order. " RO" is trimmed and lowercased to "ro": "Rooms"
// begins with it (0) and so comes before "New room", which only contains it (1). For "m", "New
// room" and "Rooms" both score 1 and keep their given order.
test.each([
  ['', ['New room', 'Memory', 'Rooms', 'To-dos']],
  ['  ', ['New room', 'Memory', 'Rooms', 'To-dos']],
  [' RO', ['Rooms', 'New room']],
  ['m', ['Memory', 'New room', 'Rooms']],
  ['teammate', ['New room']],
  ['zz', []],
])('%o finds its entries, the best first', (query, expected) => {
  expect(matchPaletteEntries(query, entries).map(({ label }) => label)).toEqual(expected);
});

test.each<[Partial<SearchResult>, string | null]>([
  [{ entityType: 'playbook' }, '/playbooks/a%2Fb'],
  [{ entityType: 'agent' }, '/agents/a%2Fb'],
  [{ entityType: 'artifact' }, '/artifacts/a%2Fb'],
  [{ entityType: 'knowledge_doc' }, '/knowledge?doc=a%2Fb'],
  [{ entityType: 'skill' }, '/knowledge?view=skills'],
  [{ entityType: 'todo' }, '/operations?scope=todos&selected=a%2Fb'],
  [{ entityType: 'custom_tool' }, '/settings?section=tools'],
  [{ entityType: 'room_result', programId: 'p q' }, '/programs/p%20q?result=a%2Fb'],
  [{ entityType: 'room_result' }, null],
  [{ entityType: 'chat', authoringSessionId: 's&' }, '/playbooks/new?authoringSessionId=s%26'],
])('%o leads to %o', (result, expected) => {
  // The id holds a slash so that a missing encoding would show: it has to arrive as `a%2Fb`. Each
  // row overrides the chat that is the default here.
  const target = searchResultTarget({ entityType: 'chat', id: 'a/b', name: 'N', ...result });
  // A row that expects `null` passes it on as it is, since `&&` stops there.
  expect(target).toEqual(expected && { kind: 'path', path: expected });
});

test('a chat opens as itself', () => {
  expect(searchResultTarget({ entityType: 'chat', id: 'a/b', name: 'N' })).toEqual({
    kind: 'chat',
    sessionId: 'a/b',
  });
});
