/** A sourced claim belongs to one document: it is copied and deleted with it. */
import { eq } from 'drizzle-orm';
import { sourcedClaims } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { Store } from './attachments.ts';

const belongsTo = (artifactId: string) => eq(sourcedClaims.containerId, artifactId);

/** Answers what makes a text of the source name the copies. */
export function copyClaims(db: Store, sourceId: string, targetId: string): (text: string) => string {
  const copyIds = new Map<string, string>();
  for (const claim of db.select().from(sourcedClaims).where(belongsTo(sourceId)).all()) {
    const id = generateId();
    copyIds.set(claim.id, id);
    db.insert(sourcedClaims)
      .values({ ...claim, id, containerId: targetId })
      .run();
  }
  return (text) => [...copyIds].reduce((renamed, [from, to]) => renamed.replaceAll(from, to), text);
}

export function deleteClaims(db: Store, artifactId: string): void {
  db.delete(sourcedClaims).where(belongsTo(artifactId)).run();
}
