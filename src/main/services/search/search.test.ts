/*
 * Checks globalSearch against rows in a test database: the tests insert through getDb, search
 * workspace w through small helpers and compare ids or whole results. No test refreshes an index
 * by hand, so an insert alone has to make a row findable. The chat test also replaces the room
 * directory and switches a program flag, because both decide which chats are listed and under what
 * name.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import * as tables from '#main/db/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { roomChats } from '#main/rooms/directory/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { globalSearch } from './globalSearch.ts';

useTestDatabase();

const now = '2026-01-01T00:00:00.000Z';
/**
 * Columns that the inserted rows share. It is spread first, so a row can override one of them, as
 * 'elsewhere' does with workspace v.
 */
const row = { workspaceId: 'w', createdAt: now, updatedAt: now, lastModified: now };
const { getDb, getSqlite } = tables;

/**
 * Ten is above what a test inserts of one kind (five chats at most), so the limit matters only
 * where a test passes its own.
 */
const search = (query: string, limitPerType = 10) => globalSearch({ query, workspaceId: 'w', limitPerType });
const ids = (query: string) => search(query).map(({ id }) => id);

const document = { ...row, type: 'document' as const };
/**
 * Maps ids to names. The extra fields come after the defaults, so a call can change the type or
 * add content; id and name come last and cannot be overridden.
 */
const addDocuments = (names: Record<string, string>, fields: object = {}) =>
  getDb()
    .insert(tables.artifacts)
    .values(Object.entries(names).map(([id, name]) => ({ ...document, ...fields, id, name })))
    .run();

// OR, NEAR( and quotes have a meaning in SQLite full-text queries, but here they must count as
// plain text. 'OR' finds 'Orders of May' as the beginning of a word, while 'tax OR' finds nothing,
// since no name has both tax and a word that begins with "or". 'tax rep' passes over 'Taxes': a
// word before the last has to match whole.
it.each([
  ['quarterly  tax rep', ['report']],
  ['tax "rep', ['report']],
  ['tax quarterlies', []],
  ['OR', ['order']],
  ['tax OR', []],
  ['NEAR(', []],
  [' "" ', []],
  ['', []],
])('finds by %o what has every word, the last from its beginning', (query, expected) => {
  addDocuments({ report: 'Quarterly tax report', order: 'Orders of May', other: 'Taxes' });
  expect(ids(query)).toEqual(expected);
});

// The rows share the name Heron, so a hidden one that slipped through would show up as an extra
// result and break the exact comparison.
it('names each kind in its order, and leaves out what the owner does not see', () => {
  const db = getDb();
  db.insert(tables.playbooks)
    .values([
      { ...row, id: 'playbook', name: 'Heron' },
      { ...row, id: 'guided', name: 'Heron', listed: false },
      { ...row, id: 'old', name: 'Heron', status: 'archived' },
      { ...row, id: 'elsewhere', name: 'Heron', workspaceId: 'v' },
    ])
    .run();
  // Only 'agent' is expected back. The other three rows differ in nothing but the id, a fixed
  // prefix followed by the workspace id w, so the id alone has to keep them out.
  db.insert(tables.agents)
    .values(
      ['agent', 'playbook-planner-w', 'agent-builder-w', 'room-coordinator-w'].map((id) => ({
        ...row,
        id,
        name: 'Heron',
      })),
    )
    .run();
  addDocuments({ document: 'Heron' });
  // Folders are rows of the same table as documents, so the type is all that tells this one apart.
  addDocuments({ folder: 'Heron' }, { type: 'folder' });
  db.insert(tables.knowledgeDocs)
    .values([
      { ...row, id: 'knowledge', title: 'Heron' },
      { ...row, id: 'unused', title: 'Heron', active: false },
    ])
    .run();
  db.insert(tables.customTools)
    .values([
      { ...row, id: 'tool', name: 'Heron' },
      { ...row, id: 'disabled', name: 'Heron', status: 'disabled' },
    ])
    .run();
  db.insert(tables.todos)
    .values([
      { ...row, id: 'todo', title: 'Heron' },
      { ...row, id: 'dropped', title: 'Heron', status: 'cancelled' },
    ])
    .run();
  db.insert(tables.skills)
    .values([
      { ...row, id: 'skill', name: 'Heron' },
      { ...row, id: 'off', name: 'Heron', active: false },
      { ...row, id: 'shelved', name: 'Heron', status: 'archived' },
    ])
    .run();
  const card = {
    ...row,
    topic: 't',
    headline: 'Heron',
    teaser: 't',
    recordType: 'room_result',
    payload: { programId: 'p' },
  };
  // Only 'result' may be found: 'homeless' has no programId in its payload, 'closed' is dismissed
  // and 'other' has a different record type.
  db.insert(tables.feedItems)
    .values([
      { ...card, id: 'result', itemKey: '1' },
      { ...card, id: 'homeless', itemKey: '2', payload: {} },
      { ...card, id: 'closed', itemKey: '3', state: 'dismissed' },
      { ...card, id: 'other', itemKey: '4', recordType: 'program_work_session' },
    ])
    .run();
  const found = (entityType: string, id: string) => ({ entityType, id, name: 'Heron' });
  expect(search('heron')).toEqual([
    found('playbook', 'playbook'),
    found('agent', 'agent'),
    found('artifact', 'document'),
    found('knowledge_doc', 'knowledge'),
    found('custom_tool', 'tool'),
    found('todo', 'todo'),
    found('skill', 'skill'),
    { ...found('room_result', 'result'), programId: 'p' },
  ]);

  // With one index table gone, just the agent drops out and the other seven ids still come in
  // order: a kind that fails must not take the rest with it.
  getSqlite().exec('DROP TABLE fts_agents');
  expect(ids('heron')).toEqual(['playbook', 'document', 'knowledge', 'tool', 'todo', 'skill', 'result']);
});

it('answers a letter or two by names first, and by texts when these are too few', () => {
  addDocuments({ mention: 'Notes' }, { content: 'Gulls' });
  addDocuments({ first: 'Gull', second: 'A long talk about the many ways of a gull' });
  // Two names match "gu" and fill the limit of two, so 'mention', which has it only in its
  // content, stays out.
  expect(search('gu', 2).map(({ id }) => id)).toEqual(['first', 'second']);
  // With room for ten the content match joins in. The ids are sorted first, so its place is not
  // part of the check.
  expect(ids('gu').toSorted()).toEqual(['first', 'mention', 'second']);
  // A NUL inside the query must not cost the match.
  expect(ids('long\0talk')).toEqual(['second']);
});

it('finds chats by any part of their title, as the chat lists them', () => {
  // Unset so that a value from the machine's environment cannot reach the code, and the flag set
  // below decides.
  vi.stubEnv('TAVRIN_ONE_TEAMMATE', undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  // 'odd' guards the percent sign: taken as a wildcard, "100%" would also match "About 1000
  // herons". 'planned' and 'room' contain the text but must stay hidden, the latter because the
  // directory names its id.
  const titles = {
    plain: 'About 100% heron',
    odd: 'About 1000 herons',
    planned: '[Planning] 100% heron',
    room: '100% heron room',
    direct: '[Direct] Heron 100%',
  };
  // The days rise in the order of the titles, so 'direct' (day 5) is newer than 'plain' (day 1)
  // and is expected before it.
  getDb()
    .insert(tables.chatSessions)
    .values(
      Object.entries(titles).map(([id, title], i) => ({
        ...row,
        id,
        title,
        updatedAt: `2026-01-0${i + 1}`,
        agentId: 'a',
      })),
    )
    .run();
  getDb()
    .insert(tables.authoringSessions)
    .values({
      ...row,
      id: 'writing',
      createdBy: 'user',
      lastActivityAt: now,
      intentJson: {},
      chatSessionId: 'plain',
    })
    .run();
  onTestFinished(
    standIn(roomChats, {
      roomSessionIds: () => new Set(['room']),
      directSessionHomeTitles:
        () =>
        ({ agentId }: { agentId: string | null }) =>
          `Face of ${agentId}`,
    }),
  );
  const plain = { entityType: 'chat', id: 'plain', name: titles.plain, authoringSessionId: 'writing' };
  setProgramFlag('w', 'programs.oneTeammate', true);
  // 'direct' is matched by its stored title, since "Face of a" has no "100%" in it, but it is
  // shown under the name that the directory gives for its agent.
  expect(search('100%')).toEqual([{ entityType: 'chat', id: 'direct', name: 'Face of a' }, plain]);
  setProgramFlag('w', 'programs.oneTeammate', false);
  expect(search('100%')).toEqual([plain]);
});
