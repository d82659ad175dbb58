import { and, eq, getTableColumns, ne, sql } from 'drizzle-orm';
import { chatSessions, getDb, memoryItems, timestamp } from '#main/db/index.ts';
import { normalizeMemoryContent } from '#main/lib/index.ts';
import { MEMORY_FORMAT_BLOCKNOTE, projectStoredContent } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import type { MemoryCreate, MemoryType } from '#shared/schemas/memory.ts';

export type MemoryItem = typeof memoryItems.$inferSelect;

export const memoryText = ({
  content,
  contentFormat,
}: Pick<MemoryItem, 'content' | 'contentFormat'>): string =>
  projectStoredContent({ content, format: contentFormat });

/** The columns that hold a text, from markdown or from the JSON of a document. */
export const storedMemoryContent = (content: string) => ({
  content: normalizeMemoryContent(content).json,
  contentFormat: MEMORY_FORMAT_BLOCKNOTE,
});

export interface NotePrivacy {
  /** The note comes from work on the private route. */
  private?: boolean | undefined;
}

interface NewMemory extends MemoryCreate, NotePrivacy {
  /** The last day on which it is true, if it has one. */
  holdsUntil?: string | undefined;
  forbids?: boolean | undefined;
  /** Left out: now. */
  toldAt?: string | undefined;
}

/** Stores the item and nothing else: the graph and the distiller do not hear of it. */
export function insertMemoryItem({ content, tags = [], toldAt, ...fields }: NewMemory): MemoryItem {
  return getDb()
    .insert(memoryItems)
    .values({
      ...fields,
      ...storedMemoryContent(content),
      id: generateId(),
      tags: tags.length > 0 ? JSON.stringify(tags) : null,
      createdAt: toldAt ?? timestamp(),
    })
    .returning()
    .get();
}

export const findMemoryItem = (workspaceId: string, id: string): MemoryItem | undefined =>
  getDb()
    .select()
    .from(memoryItems)
    .where(and(eq(memoryItems.workspaceId, workspaceId), eq(memoryItems.id, id)))
    .get();

export function changeMemoryItem(id: string, changes: Partial<MemoryItem>): void {
  getDb().update(memoryItems).set(changes).where(eq(memoryItems.id, id)).run();
}

/**
 * In the order in which they were stored, each with the title of the chat that it came from. Patterns are notes of the
 * program to itself, and only come when they are asked for.
 */
export function listMemoryItems(workspaceId: string, type?: MemoryType) {
  // What a conversion left behind is as long as the item, and of no use to a reader.
  const { contentOriginal: _original, distilledInto: _entries, ...columns } = getTableColumns(memoryItems);
  return getDb()
    .select({ ...columns, sessionTitle: chatSessions.title })
    .from(memoryItems)
    .leftJoin(chatSessions, eq(chatSessions.id, memoryItems.sessionId))
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        type ? eq(memoryItems.type, type) : ne(memoryItems.type, 'pattern'),
      ),
    )
    .orderBy(sql`${memoryItems}.rowid`)
    .all();
}
