import { and, desc, eq, inArray, lte, max } from 'drizzle-orm';
import { entityVersions, getDb, timestamp } from '#main/db/index.ts';
import { keepFileVersion } from '#main/files/index.ts';
import { generateId } from '#shared/ids.ts';

/**
 * Each is a whole text: all versions of a document that an agent changes every hour would fill the disk. So many of the
 * newest are kept, and as many of the older ones, the first among them.
 */
const HALF_KEPT = 25;
/** Of large files fewer are kept: what their copies may take together, and how many stay whatever they take. */
const MAX_COPIES_BYTES = 500 * 1024 * 1024;
const HALF_KEPT_ALWAYS = 3;

const isOf = (artifactId: string) =>
  and(eq(entityVersions.entityType, 'artifact'), eq(entityVersions.entityId, artifactId));

/** Keeps a document's content as its next version, before something changes it. Answers the version's id. */
export function saveArtifactVersion(
  artifactId: string,
  content: string,
  summary?: string | null,
  halfKept = HALF_KEPT,
): string {
  const { id, version, createdAt } = entityVersions;
  const ofDocument = isOf(artifactId);
  const versionId = generateId();
  getDb().transaction((tx) => {
    const latest = tx
      .select({ number: max(version) })
      .from(entityVersions)
      .where(ofDocument)
      .get();
    const number = (latest?.number ?? 0) + 1;
    tx.insert(entityVersions)
      .values({
        id: versionId,
        entityType: 'artifact',
        entityId: artifactId,
        version: number,
        snapshot: JSON.stringify({ content }),
        createdAt: timestamp(),
        changeSummary: summary ?? null,
      })
      .run();
    const older = tx
      .select({ id, createdAt })
      .from(entityVersions)
      .where(and(ofDocument, lte(version, number - halfKept)))
      .orderBy(desc(version))
      .all();
    if (older.length <= halfKept) return;
    const passing = shortestLivedFirst(older).slice(0, older.length - halfKept);
    tx.delete(entityVersions).where(inArray(id, passing)).run();
  });
  return versionId;
}

/** The same for a document that is its Word file. */
export function saveFileVersion(
  artifactId: string,
  { content, filePath, fileSize }: { content: string; filePath: string; fileSize: number | null },
  summary: string,
): void {
  const affordable = Math.floor(MAX_COPIES_BYTES / (fileSize || 1) / 2);
  const halfKept = Math.min(HALF_KEPT, Math.max(HALF_KEPT_ALWAYS, affordable));
  getDb().transaction((tx) => {
    const versions = tx.select({ id: entityVersions.id }).from(entityVersions).where(isOf(artifactId)).all();
    const versionId = saveArtifactVersion(artifactId, content, summary, halfKept);
    keepFileVersion(
      filePath,
      versionId,
      versions.map(({ id }) => id),
    );
  });
}

/**
 * An agent's many steps go before the text that had stood for days when the first of them came. The owner's
 * unsaved edits are kept at the same moment as the text below them, so the time is taken over two versions.
 */
function shortestLivedFirst(newestFirst: { id: string; createdAt: string }[]): string[] {
  const time = (at: number) => Date.parse(newestFirst[at]?.createdAt ?? '') || 0;
  return newestFirst
    .map(({ id }, at) => ({ id, stood: time(at) - time(at + 2) }))
    .toSorted((a, b) => a.stood - b.stood)
    .map(({ id }) => id);
}
