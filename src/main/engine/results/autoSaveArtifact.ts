import { and, eq } from 'drizzle-orm';
import { documentContent } from '#main/contracts/documentContent.ts';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { runOutputDocumentName } from './runOutputNames.ts';

const log = createLogger('run-output');

/** Marks the document that holds a run's output. */
export const RUN_OUTPUT_ARTIFACT_TAG = 'run-output';

/** Shorter texts are notes about the work, not its result. */
const MIN_CHARS = 201;

/** Saves a run's final text as a document, unless its agent has made one. Never fails. */
export function autoSaveArtifact(
  runId: string,
  workspaceId: string,
  baseName: string,
  content: string,
): void {
  if (content.length < MIN_CHARS) return;
  try {
    const db = getDb();
    const own = db
      .select({ id: artifacts.id })
      .from(artifacts)
      .where(eq(artifacts.createdByRunId, runId))
      .get();
    if (own) return;
    const isTaken = (name: string) =>
      db
        .select({ id: artifacts.id })
        .from(artifacts)
        .where(and(eq(artifacts.workspaceId, workspaceId), eq(artifacts.name, name)))
        .get() !== undefined;
    const now = new Date();
    const id = generateId();
    db.insert(artifacts)
      .values({
        id,
        workspaceId,
        name: runOutputDocumentName(baseName, runId, now, isTaken),
        type: 'report',
        ...documentContent.prepareArtifactContent({ type: 'report', content }),
        tags: ['auto-generated', RUN_OUTPUT_ARTIFACT_TAG],
        createdAt: timestamp(now),
        lastModified: timestamp(now),
        createdByRunId: runId,
      })
      .run();
    eventBus.emit({ type: 'artifact.created', artifactId: id, artifactType: 'report' });
    log.info({ runId, artifactId: id }, 'Auto-saved run output as artifact');
  } catch (err) {
    log.warn({ err, runId }, 'Failed to auto-save run artifact (non-fatal)');
  }
}
