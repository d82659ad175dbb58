import { asc, eq, sql } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import { RUN_OUTPUT_ARTIFACT_TAG } from './autoSaveArtifact.ts';

/** What the agent of a run has made itself, the oldest first. Its answer, saved as a document, is not among them. */
export const documentsOf = (runId: string): { id: string; name: string }[] =>
  getDb()
    .select({ id: artifacts.id, name: artifacts.name, tags: artifacts.tags })
    .from(artifacts)
    .where(eq(artifacts.createdByRunId, runId))
    .orderBy(asc(sql`rowid`))
    .all()
    .filter(({ tags }) => !tags?.includes(RUN_OUTPUT_ARTIFACT_TAG));
