import { setImmediate as nextTurn } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import type { ArtifactPreview } from '#shared/documents/index.ts';

/** How long previews are built before everything else has its turn. */
const SLICE_MS = 4;

/** By workspace, then by document. */
const built = new Map<string, Map<string, { times: string; preview: ArtifactPreview }>>();

/** The previews of a workspace's documents by their ids. Only a document that has changed is read again. */
export async function listArtifactPreviews(workspaceId: string): Promise<Record<string, ArtifactPreview>> {
  const { buildArtifactPreview } = await import('./buildArtifactPreview.ts');
  const { id, type, content, lastModified, contentModifiedAt } = artifacts;
  const listed = getDb()
    .select({ id, lastModified, contentModifiedAt })
    .from(artifacts)
    .where(eq(artifacts.workspaceId, workspaceId))
    .orderBy(lastModified)
    .all();
  const known = built.get(workspaceId) ?? new Map<string, { times: string; preview: ArtifactPreview }>();
  built.set(workspaceId, known);

  const previews: Record<string, ArtifactPreview> = {};
  let sliceStart = -Infinity;
  for (const row of listed) {
    // Both: two writes may fall into one millisecond, and only the content time is sure to differ then.
    const times = `${row.lastModified} ${row.contentModifiedAt}`;
    let entry = known.get(row.id);
    if (entry?.times !== times) {
      if (performance.now() - sliceStart > SLICE_MS) {
        await nextTurn();
        sliceStart = performance.now();
      }
      const document = getDb().select({ type, content }).from(artifacts).where(eq(id, row.id)).get();
      if (!document) continue;
      // A copy, since a piece cut from a text keeps the whole text in memory.
      entry = { times, preview: structuredClone(buildArtifactPreview(document)) };
      known.set(row.id, entry);
    }
    previews[row.id] = entry.preview;
  }
  for (const knownId of known.keys()) if (!(knownId in previews)) known.delete(knownId);
  return previews;
}
