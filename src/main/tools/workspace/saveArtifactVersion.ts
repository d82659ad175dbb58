import { and, eq, max } from 'drizzle-orm';
import { entityVersions, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

/** Keeps a document's content as its next version, before something changes it. */
export function saveArtifactVersion(artifactId: string, content: string, summary?: string | null): void {
  const { entityType, entityId, version } = entityVersions;
  const latest = getDb()
    .select({ version: max(version) })
    .from(entityVersions)
    .where(and(eq(entityType, 'artifact'), eq(entityId, artifactId)))
    .get();
  getDb()
    .insert(entityVersions)
    .values({
      id: generateId(),
      entityType: 'artifact',
      entityId: artifactId,
      version: (latest?.version ?? 0) + 1,
      snapshot: JSON.stringify({ content }),
      createdAt: timestamp(),
      changeSummary: summary ?? null,
    })
    .run();
}
