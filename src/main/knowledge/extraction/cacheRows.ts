/** What a model has made of a text already. Both operations can fail: the caller goes on without the cache. */
import { createHash } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeExtractionCache as cache, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

export interface CacheKey {
  workspaceId: string;
  contentHash: string;
  extractorVersion: string;
}

export const hashExtractionInput = (kind: string, content: string): string =>
  createHash('sha256')
    .update(JSON.stringify([kind, content]))
    .digest('hex');

/** The stored result's JSON. */
export const readCachedResult = ({
  workspaceId,
  contentHash,
  extractorVersion,
}: CacheKey): string | undefined =>
  getDb()
    .select({ json: cache.resultJson })
    .from(cache)
    .where(
      and(
        eq(cache.workspaceId, workspaceId),
        eq(cache.contentHash, contentHash),
        eq(cache.extractorVersion, extractorVersion),
      ),
    )
    .get()?.json;

/** A row that is there stays. */
export function storeCachedResult(key: CacheKey, sourceKind: string, result: object): void {
  getDb()
    .insert(cache)
    .values({
      ...key,
      id: generateId(),
      sourceKind,
      resultJson: JSON.stringify(result),
      createdAt: timestamp(),
    })
    .onConflictDoNothing()
    .run();
}
