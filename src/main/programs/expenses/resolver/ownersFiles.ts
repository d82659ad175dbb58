/** The files that the owner has given for an expense, as the model reads them. */
import { and, desc, eq, inArray, sql } from 'drizzle-orm';
import { artifacts, getDb, workflowRuns as runs } from '#main/db/index.ts';
import { listMaterials } from '#main/rooms/workspace/index.ts';
import { artifactText } from '#main/tools/index.ts';
import { parseContextRefs } from '#main/lib/index.ts';
import type { CardAddress } from '../posting/expenseCard.ts';

const MAX_FILE_CHARS = 6000;

/** What came with any message about the card, the newest first, then what the room keeps for all its work. */
export function ownersFiles({ workspaceId, programId, id }: CardAddress): string[] {
  const asked = getDb()
    .select({ inputs: runs.inputs })
    .from(runs)
    // The plus keeps SQLite from taking the workspace's index, which would read every run.
    .where(and(eq(runs.roomItemId, id), eq(sql`+${runs.workspaceId}`, workspaceId)))
    .orderBy(desc(runs.startTime))
    .all();
  const refs = asked.flatMap(({ inputs }) => parseContextRefs(inputs));
  const sent = new Set(refs.filter(({ type }) => type === 'artifact').map((ref) => ref.id));
  const kept = listMaterials(workspaceId, programId).map(({ artifactId }) => artifactId);
  const ids = [...sent.union(new Set(kept))];
  const documents = getDb()
    .select()
    .from(artifacts)
    .where(and(eq(artifacts.workspaceId, workspaceId), inArray(artifacts.id, ids)))
    .all();
  return ids
    .flatMap((wanted) => documents.find((document) => document.id === wanted) ?? [])
    .map((document) => {
      const whose = sent.has(document.id) ? '' : ', which the room keeps for all its expenses';
      return `File "${document.name}"${whose}:\n${artifactText(document).slice(0, MAX_FILE_CHARS)}`;
    });
}
