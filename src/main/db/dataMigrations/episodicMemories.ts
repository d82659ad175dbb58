/*
 * Replaces a workspace's separate episodic notes with one markdown entry for each day.
 * `runEpisodicMigration` reads the enabled notes in order of creation, groups them by date and
 * hands each group to `replaceDay`, which groups again by session and lets `sectionOf` word each
 * section. Every day is a transaction of its own, and the workspace's marker is set only after the
 * last one. A run that fails in between can therefore be repeated: finished days carry a `date:`
 * source and are not selected again.
 */
import { and, eq, ne, sql } from 'drizzle-orm';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { blocknoteToText } from '../connection/blocknoteToText.ts';
import { getDb } from '../connection/current.ts';
import { getSetting, upsertSetting } from '../settings/workspaceSettings.ts';
import { memoryItems } from '../tables/index.ts';

const log = createLogger('migration');

/**
 * Kept per workspace; only the stored text `true` counts as done.
 */
const DONE_KEY = 'episodic_migration_v1';

type Memory = typeof memoryItems.$inferSelect;

/** The time of day on the owner's clock, such as 17:40. */
const toTimeLabel = (iso: string): string =>
  new Date(iso).toLocaleTimeString('en-US', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

/**
 * The first memory decides the time and title for the whole section. Chat notes at 12:05 and 12:20
 * become one heading, `12:05 · Chat`, with two bullets under it.
 */
function sectionOf(memories: readonly [Memory, ...Memory[]]): string {
  const [{ source, createdAt }] = memories;
  const isChat = source.startsWith('conversation:');
  const title = isChat ? 'Chat' : source.startsWith('session:') ? 'Session Summary' : 'Note';
  // Stored documents become plain text here, because the day entry is a single markdown string.
  const lines = memories.map(({ content, contentFormat }) => blocknoteToText(content, contentFormat));
  return [
    `### ${toTimeLabel(createdAt)} · ${title}`,
    ...lines.map((line) => (isChat ? `• ${line}` : line)),
  ].join('\n');
}

/** Groups keep the order of their first members. */
function groupBy<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
): Map<string, [Item, ...Item[]]> {
  // A `Map` iterates in insertion order, so input sorted by time gives days and sections in order
  // of time. The tuple type records that no group is ever empty, which lets callers read the first
  // member unchecked.
  const groups = new Map<string, [Item, ...Item[]]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}

/** For a workspace that has just been made: whatever it will remember is in today's shape. */
export const skipEpisodicMigration = (workspaceId: string): void =>
  upsertSetting(workspaceId, DONE_KEY, 'true');

/** Gathers the older notes of a workspace's chats and sessions into one memory for each day. */
export function runEpisodicMigration(workspaceId: string): void {
  if (getSetting(workspaceId, DONE_KEY) === 'true') {
    log.info({ workspaceId }, 'Episodic migration already complete — skipping');
    return;
  }
  const older = getDb()
    .select()
    .from(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        eq(memoryItems.type, 'episodic'),
        // What the owner has switched off must not come back as part of a day.
        eq(memoryItems.enabled, true),
        ne(memoryItems.source, 'manual'),
        sql`${memoryItems.source} NOT GLOB 'date:*'`,
      ),
    )
    .orderBy(memoryItems.createdAt)
    .all();
  // A workspace with nothing to gather is marked too, so later runs stop at the marker.
  if (older.length === 0) {
    log.info({ workspaceId }, 'No old episodic rows to migrate');
    upsertSetting(workspaceId, DONE_KEY, 'true');
    return;
  }

  // The first ten characters of the timestamp are the date, so `2026-01-05T12:05` belongs to
  // `2026-01-05`.
  const days = groupBy(older, ({ createdAt }) => createdAt.slice(0, 10));
  for (const [date, memories] of days) replaceDay(workspaceId, date, memories);
  upsertSetting(workspaceId, DONE_KEY, 'true');
  log.info(
    { workspaceId, createdDayEntries: days.size, deletedOldRows: older.length },
    'Episodic memory migration complete',
  );
}

function replaceDay(workspaceId: string, date: string, memories: [Memory, ...Memory[]]): void {
  // Notes without a session are grouped by source instead. The prefixes keep a session id from
  // meeting a source with the same text.
  const sections = groupBy(memories, ({ sessionId, source }) =>
    sessionId === null ? `source ${source}` : `session ${sessionId}`,
  );
  // Insert and deletes succeed or fail together. Apart, an interruption could leave a day's notes
  // both in the entry and on their own, or in neither place.
  getDb().transaction((tx) => {
    tx.insert(memoryItems)
      .values({
        id: generateId(),
        workspaceId,
        type: 'episodic',
        source: `date:${date}`,
        content: [`## ${date}`, ...[...sections.values()].map(sectionOf)].join('\n\n'),
        confidence: 0.8,
        createdAt: memories[0].createdAt,
      })
      .run();
    // Deletes by id exactly the rows that were gathered, so disabled and manual notes of the same
    // day are not touched.
    for (const { id } of memories) tx.delete(memoryItems).where(eq(memoryItems.id, id)).run();
  });
}
