import { eq } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { plainTextOf } from '#shared/documents/index.ts';
import type { StoredContent } from './storedContent.ts';

const MAX_CACHED_CHARS = 50_000_000;
/** What an entry weighs besides its text, so that the entries of deleted documents leave in the end. */
const ENTRY_CHARS = 500;

interface DocVersion {
  id: string;
  updatedAt: string;
}

interface Cache<Value> {
  entries: Map<string, { updatedAt: string; value: Value; chars: number }>;
  chars: number;
}

/** A document's content as plain text. */
export const projectKnowledgeContent = ({ content, contentFormat }: StoredContent): string =>
  plainTextOf(content, contentFormat);

/**
 * Remembers what `derive` makes of a document's plain text until its `updatedAt` moves. The content is read
 * only when it is needed, so callers leave it out of their query. The smaller the value, the more stay.
 */
export function cachedFromDocText<Value>(derive: (text: string) => Value): (doc: DocVersion) => Value {
  const caches = new WeakMap<object, Cache<Value>>();
  return ({ id, updatedAt }) => {
    const db = getDb();
    const cache: Cache<Value> = caches.get(db) ?? { entries: new Map(), chars: 0 };
    caches.set(db, cache);
    const known = cache.entries.get(id);
    if (known?.updatedAt === updatedAt) return known.value;

    const { content, contentFormat } = knowledgeDocs;
    const row = db
      .select({ content, contentFormat })
      .from(knowledgeDocs)
      .where(eq(knowledgeDocs.id, id))
      .get();
    // Copied, since a slice would keep the whole text alive.
    const value = structuredClone(derive(row ? projectKnowledgeContent(row) : ''));
    const chars = ENTRY_CHARS + (typeof value === 'string' ? value.length : 0);
    cache.entries.delete(id);
    cache.entries.set(id, { updatedAt, value, chars });
    cache.chars += chars - (known?.chars ?? 0);
    for (const [oldest, entry] of cache.entries) {
      if (cache.chars <= MAX_CACHED_CHARS) break;
      cache.entries.delete(oldest);
      cache.chars -= entry.chars;
    }
    return value;
  };
}

export const knowledgeDocText = cachedFromDocText((text) => text);
