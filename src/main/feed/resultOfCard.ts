import { and, asc, eq } from 'drizzle-orm';
import { artifacts, feedItems, getDb, workflowRuns } from '#main/db/index.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';

interface CardResult {
  /** The whole of it, of which the card's own words are a summary. */
  answer: string | null;
  documents: { id: string; name: string }[];
}

/** What the run of a briefing has answered and written. */
export function resultOfCard(id: string): CardResult {
  const db = getDb();
  const run = db
    .select({ id: workflowRuns.id, workspaceId: workflowRuns.workspaceId, outputs: workflowRuns.outputs })
    .from(feedItems)
    .innerJoin(workflowRuns, eq(workflowRuns.id, feedItems.runId))
    .where(eq(feedItems.id, id))
    .get();
  if (!run) return { answer: null, documents: [] };
  const documents = db
    .select({ id: artifacts.id, name: artifacts.name })
    .from(artifacts)
    .where(and(eq(artifacts.createdByRunId, run.id), eq(artifacts.workspaceId, run.workspaceId)))
    .orderBy(asc(artifacts.createdAt))
    .all();
  return { answer: extractRunOutputText(run.outputs)?.trim() || null, documents };
}
