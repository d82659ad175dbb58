import { and, eq, sql } from 'drizzle-orm';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { prepareArtifactContent } from '#main/files/index.ts';
import { eventBus, hasWorkReadOutside, markOutsideText, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import { extractRunOutputText } from '#shared/sourceLinks.ts';
import { readRun } from '../runs.ts';
import { runOutputBaseName, runOutputDocumentName } from './runOutputNames.ts';

const log = createLogger('run-output');

/** Marks the document that holds a run's output. */
export const RUN_OUTPUT_ARTIFACT_TAG = 'run-output';

/** Shorter texts are notes about the work, not its result, where nothing else is known of them. */
const MIN_CHARS = 201;

/** Saves a run's final text as a document, unless its agent has made one. Never fails. */
export function autoSaveArtifact(
  runId: string,
  workspaceId: string,
  baseName: string,
  content: string,
  isResult = false,
): void {
  if (content.length < (isResult ? 1 : MIN_CHARS)) return;
  try {
    const db = getDb();
    const own = db
      .select({ id: artifacts.id })
      .from(artifacts)
      .where(eq(artifacts.createdByRunId, runId))
      .get();
    if (own) return;
    const tags = ['auto-generated', RUN_OUTPUT_ARTIFACT_TAG];
    const { id } = storeDocument({ runId, workspaceId, baseName }, { type: 'report', content, tags });
    log.info({ runId, artifactId: id }, 'Auto-saved run output as artifact');
  } catch (err) {
    log.warn({ err, runId }, 'Failed to auto-save run artifact (non-fatal)');
  }
}

/** Puts what a run has made into the folder that its playbook names, unless the owner was there first. Never fails. */
export function fileRunDocuments(runId: string, target: unknown): void {
  const folder = (textOf(target) ?? '').split('/').map((name) => name.trim());
  const path = folder.filter(Boolean).join('/');
  if (!path) return;
  const isUnfiled = sql`coalesce(${artifacts.folder}, '') = ''`;
  try {
    getDb()
      .update(artifacts)
      .set({ folder: path })
      .where(and(eq(artifacts.createdByRunId, runId), isUnfiled))
      .run();
  } catch (err) {
    log.warn({ err, runId }, 'The documents of a run could not be put into their folder');
  }
}

/** For the owner who wants a run's final text as a document. A run gets one such, also when it was saved by itself. */
export function saveOutputAsDocument(runId: string, workspaceId: string) {
  const run = readRun(runId);
  if (run?.workspaceId !== workspaceId) throw new ServiceError('NOT_FOUND', 'Run not found');
  const saved = getDb()
    .select({ id: artifacts.id, name: artifacts.name, tags: artifacts.tags })
    .from(artifacts)
    .where(eq(artifacts.createdByRunId, runId))
    .all()
    .find(({ tags }) => tags?.includes(RUN_OUTPUT_ARTIFACT_TAG));
  if (saved) return { artifactId: saved.id, name: saved.name, created: false };
  const content = extractRunOutputText(run.outputs)?.trim();
  if (!content) throw new ServiceError('BAD_REQUEST', 'This run has no output to save yet.');
  const { id, name } = storeDocument(
    { runId, workspaceId, baseName: runOutputBaseName(run) },
    { type: 'document', content, tags: [RUN_OUTPUT_ARTIFACT_TAG] },
  );
  log.info({ runId, artifactId: id }, 'Run output saved as document on request');
  return { artifactId: id, name, created: true };
}

function storeDocument(
  { runId, workspaceId, baseName }: { runId: string; workspaceId: string; baseName: string },
  { type, content, tags }: { type: 'report' | 'document'; content: string; tags: string[] },
): { id: string; name: string } {
  const db = getDb();
  const isTaken = (name: string) =>
    db
      .select({ id: artifacts.id })
      .from(artifacts)
      .where(and(eq(artifacts.workspaceId, workspaceId), eq(artifacts.name, name)))
      .get() !== undefined;
  const now = new Date();
  const document = { id: generateId(), name: runOutputDocumentName(baseName, runId, now, isTaken) };
  db.insert(artifacts)
    .values({
      ...document,
      workspaceId,
      type,
      ...prepareArtifactContent({ type, content }),
      tags,
      createdAt: timestamp(now),
      lastModified: timestamp(now),
      createdByRunId: runId,
    })
    .run();
  if (hasWorkReadOutside(runId)) markOutsideText(workspaceId, { type: 'artifact', id: document.id });
  eventBus.emit({ type: 'artifact.created', artifactId: document.id, artifactType: type });
  return document;
}
