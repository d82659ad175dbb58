/*
 * Runs the episodic memory migration against a real test database and checks the rows it leaves.
 * The tests write raw notes through `addMemories`, call `runEpisodicMigration` for workspace `w`,
 * and read everything back through `stored`, sorted by creation time. One covers how notes are
 * grouped and worded, the other a failure halfway and the runs after it.
 */
import { expect, it } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getDb, getSqlite } from '../connection/current.ts';
import { deleteSetting } from '../settings/workspaceSettings.ts';
import { memoryItems } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';
import { runEpisodicMigration } from './episodicMemories.ts';

useTestDatabase();

// Around noon the day is the same on the owner's clock and in UTC, in all but a few zones.
const at = (day: number, minutes: number) => timestamp(new Date(2026, 0, day, 12, minutes));

type Memory = Partial<typeof memoryItems.$inferInsert> & { id: string; source: string; createdAt: string };

/**
 * The spread comes last, so a memory can override the defaults, as the one with a `blocknote`
 * document does for its content.
 */
const addMemories = (...memories: Memory[]) =>
  getDb()
    .insert(memoryItems)
    .values(
      memories.map((memory) => ({
        workspaceId: 'w',
        type: 'episodic' as const,
        content: `Said ${memory.id}`,
        ...memory,
      })),
    )
    .run();

const stored = () => getDb().select().from(memoryItems).orderBy(memoryItems.createdAt).all();

it('gathers the notes of a day in one memory, in words', () => {
  const block = { id: 'b', type: 'paragraph', content: [{ type: 'text', text: 'In bold' }] };
  const document = JSON.stringify({ schemaVersion: 1, blocks: [block] });
  // The rows go in out of order, so the expected result also shows that the migration sorts by
  // time. The last three must survive: one is switched off, one was written by hand, one is
  // already a day entry.
  addMemories(
    { id: 'next', source: 'agent', createdAt: at(6, 0) },
    { id: 'b', source: 'conversation:1', sessionId: 's', createdAt: at(5, 20) },
    {
      id: 'a',
      source: 'conversation:1',
      sessionId: 's',
      createdAt: at(5, 5),
      content: document,
      contentFormat: 'blocknote',
    },
    { id: 'c', source: 'session:2', sessionId: 't', createdAt: at(5, 40) },
    { id: 'off', source: 'agent', createdAt: at(5, 50), enabled: false },
    { id: 'manual', source: 'manual', createdAt: at(5, 51) },
    { id: 'day', source: 'date:2026-01-04', createdAt: at(5, 52) },
  );
  runEpisodicMigration('w');
  expect(stored()).toMatchObject([
    {
      source: 'date:2026-01-05',
      createdAt: at(5, 5),
      contentFormat: 'markdown',
      sessionId: null,
      content:
        '## 2026-01-05\n\n### 12:05 · Chat\n• In bold\n• Said b\n\n### 12:40 · Session Summary\nSaid c',
    },
    { id: 'off' },
    { id: 'manual' },
    { id: 'day' },
    { content: '## 2026-01-06\n\n### 12:00 · Note\nSaid next' },
  ]);

  // The first run has set the marker, so the second returns early and leaves this note as it is.
  addMemories({ id: 'later', source: 'agent', createdAt: at(7, 0) });
  runEpisodicMigration('w');
  expect(stored().at(-1)?.id).toBe('later');
});

it('neither loses nor doubles a note when it is interrupted', () => {
  addMemories(
    { id: 'a', source: 'agent', createdAt: at(5, 0) },
    { id: 'b', source: 'agent', createdAt: at(6, 0) },
  );
  // Makes the second day fail at its delete, after its day entry has been inserted.
  getSqlite().exec(
    `CREATE TRIGGER full BEFORE DELETE ON memory_items WHEN old.id = 'b' BEGIN SELECT RAISE(ABORT, 'full'); END`,
  );
  expect(() => runEpisodicMigration('w')).toThrow('full');
  // The first day was committed; the second was rolled back whole, so `b` is still there and has
  // no day entry beside it.
  expect(stored()).toMatchObject([{ source: 'date:2026-01-05' }, { id: 'b' }]);
  getSqlite().exec('DROP TRIGGER full');
  runEpisodicMigration('w');
  expect(stored().map(({ source }) => source)).toEqual(['date:2026-01-05', 'date:2026-01-06']);
  // Without the marker the migration searches again, but day entries are excluded by their source,
  // so the two rows stay two.
  deleteSetting('w', 'episodic_migration_v1');
  runEpisodicMigration('w');
  expect(stored()).toHaveLength(2);
});
