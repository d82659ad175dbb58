import { createHash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { PRODUCT_MAP_DOC_ID, PRODUCT_MAP_TITLE } from '#shared/seededDocuments.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { knowledgeDocs } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';
import { PRODUCT_MAP_CONTENT } from './productMapContent.ts';

/** SHA-256 of every text that was shipped before the current one. */
const PREVIOUS_CONTENT_HASHES: readonly string[] = [
  '54f1e5943872d8b52f81e9b0f7ea4dcdcfdc08e17c88e9c97471f75085b56df4',
  '6d3a500742e5d002116ce0bd7f7e6b2eb44d8645c9183828f8201483085edf9b',
  '0e437cd2fbcb8d9013935a3b740c4317ecb3133d56a3ec44c685b6550f617f4c',
];

/** What only outdated texts say. */
const STALE_TEXT_MARKERS = [
  'The Feed itself lives inside Vuzud',
  'Vuzud → Briefs',
  'unified surface for output, approvals, and schedules',
];

export const hashProductMapContent = (text: string): string =>
  createHash('sha256').update(text).digest('hex');

const isOutdated = (content: string, previousHashes: readonly string[]): boolean =>
  content !== PRODUCT_MAP_CONTENT &&
  (STALE_TEXT_MARKERS.some((marker) => content.includes(marker)) ||
    previousHashes.includes(hashProductMapContent(content)));

/** Adds the product map and renews one that the owner has not made their own. */
export function seedProductMap(
  db: QueryBuilder,
  workspaceId: string,
  previousHashes = PREVIOUS_CONTENT_HASHES,
): void {
  const now = timestamp();
  db.insert(knowledgeDocs)
    .values({
      id: PRODUCT_MAP_DOC_ID,
      workspaceId,
      title: PRODUCT_MAP_TITLE,
      content: PRODUCT_MAP_CONTENT,
      folder: 'Context',
      activationMode: 'always',
      createdAt: now,
      updatedAt: now,
    })
    .onConflictDoNothing()
    .run();

  const isProductMap = eq(knowledgeDocs.id, PRODUCT_MAP_DOC_ID);
  const stored = db.select({ content: knowledgeDocs.content }).from(knowledgeDocs).where(isProductMap).get();
  if (!stored || !isOutdated(stored.content, previousHashes)) return;
  db.update(knowledgeDocs)
    // With its tag: a text that was edited in the window is tagged as a block document.
    .set({ content: PRODUCT_MAP_CONTENT, contentFormat: 'markdown', updatedAt: now })
    .where(isProductMap)
    .run();
}
