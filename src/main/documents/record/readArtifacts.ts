import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { and, desc, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import {
  agents,
  artifacts,
  chatSessions,
  entityVersions,
  getDb,
  getSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { eventBus, ServiceError, withValuesWrittenOut } from '#main/lib/index.ts';
import { DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import type { ArtifactPreview } from '#shared/documents/index.ts';
import { type Artifact, contentTimeOf } from '#shared/schemas/artifact.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { DocumentRow } from '../documentRecord.ts';
import { changedSources } from './changedSources.ts';

/** An agent may write many times a second, and the window loads the whole document for every event. */
const UPDATE_PAUSE_MS = 200;
/** Of so many documents it is looked up together who made them. */
const MAKERS_AT_ONCE = 1000;

export const VersionSnapshotSchema = z.object({ content: z.string() });

type JsonFields = 'citations' | 'spec' | 'outline' | 'warnings' | 'tailorProvenance';

/** A whole row, its JSON columns in the shapes that their writers give them. */
export type StoredArtifact = Omit<DocumentRow, JsonFields> & {
  [Field in JsonFields]: NonNullable<Artifact[Field]> | null;
};

export function getArtifact(id: string): StoredArtifact | undefined {
  return getDb().select().from(artifacts).where(eq(artifacts.id, id)).get() as StoredArtifact | undefined;
}

export function requireArtifact(id: string, missing = `Artifact ${id} not found`): StoredArtifact {
  const document = getArtifact(id);
  if (!document) throw new ServiceError('NOT_FOUND', missing);
  return document;
}

/** The draft that a content has grown from. Only a window that is open needs to know, so it is not stored. */
const includedDrafts = new Map<string, { contentTime: string; draft: string }>();

function includedDraftOf(document: StoredArtifact): string | undefined {
  const included = includedDrafts.get(document.id);
  return included?.contentTime === contentTimeOf(document) ? included.draft : undefined;
}

/** After a write that changed `before` as the owner saw it, with their unsaved edits. */
export function noteIncludedDraft(before: StoredArtifact): void {
  const draft = before.draftContent ?? includedDraftOf(before);
  if (draft === undefined) includedDrafts.delete(before.id);
  else includedDrafts.set(before.id, { contentTime: contentTimeOf(requireArtifact(before.id)), draft });
}

/** For an editor, which need not hold on to a draft that the content includes. */
export function getArtifactForEditor(
  id: string,
): (StoredArtifact & { includedDraft?: string; changedSources?: string[] }) | null {
  const document = getArtifact(id);
  if (!document) return null;
  const includedDraft = includedDraftOf(document);
  const changed = changedSources(document);
  return {
    ...document,
    ...(includedDraft !== undefined && { includedDraft }),
    ...(changed.length > 0 && { changedSources: changed }),
  };
}

/** A document as `idx_artifacts_list` has it. */
type ListedRow = Pick<
  DocumentRow,
  'id' | 'name' | 'type' | 'folder' | 'fileFormat' | 'lastModified' | 'contentModifiedAt'
> & { runId: string | null; sessionId: string | null };

/**
 * Documents and folders, the last changed first, and of each only what the window draws: of thousands, the rest is
 * megabytes. `origin` names the agent that made one, and the playbook or chat that it came from; the owner's own have
 * none. An agent among `crew` wears its mark.
 */
export async function listArtifacts(
  workspaceId: string,
  crew: readonly { agentId: string; iconKey: string; colorKey: string }[] = [],
) {
  const { id, name, type, folder, fileFormat, lastModified, contentModifiedAt } = artifacts;
  const documents = getDb().all<ListedRow>(sql`
    SELECT ${id} AS id, ${name} AS name, ${type} AS type, ${folder} AS folder, ${fileFormat} AS fileFormat,
      ${lastModified} AS lastModified, ${contentModifiedAt} AS contentModifiedAt,
      ${artifacts.createdByRunId} AS runId, ${artifacts.createdBySessionId} AS sessionId
    FROM ${artifacts} WHERE ${artifacts.workspaceId} = ${workspaceId} ORDER BY ${lastModified} DESC`);
  const assistant = getSetting(DEFAULT_WORKSPACE_ID, 'assistant_name') || DEFAULT_ASSISTANT_AGENT_NAME;
  const marks = new Map(crew.map(({ agentId, iconKey, colorKey }) => [agentId, { iconKey, colorKey }]));
  const listed = [];
  for (let at = 0; at < documents.length; at += MAKERS_AT_ONCE) {
    // They lie all over the runs of years: everything else has its turn in between.
    if (at > 0) await nextTurn();
    const some = documents.slice(at, at + MAKERS_AT_ONCE);
    const makers = makersOf(some);
    for (const { runId, sessionId, ...row } of some) {
      const { run, chat } = { run: makers.get(runId), chat: makers.get(sessionId) };
      // The run or the chat may have been deleted since.
      const by = run?.agent || chat?.agent || (chat ? assistant : 'An agent');
      const from = run?.from || chat?.from || null;
      const mark = marks.get(run?.agentId ?? chat?.agentId ?? '');
      listed.push({ ...row, origin: (runId ?? sessionId) === null ? null : { by, from, ...mark } });
    }
  }
  return listed;
}

interface Maker {
  id: string;
  agent: string | null;
  agentId: string | null;
  from: string | null;
}

/** The runs and chats that documents came from, by id. */
function makersOf(documents: readonly ListedRow[]): Map<string | null, Maker> {
  const among = (ids: (string | null)[]) =>
    sql`IN (SELECT value FROM json_each(${JSON.stringify([...new Set(ids)])}))`;
  // The rows of runs hold their whole snapshots, and SQLite does not see by itself that the index has it all.
  const runs = getDb().all<Maker>(sql`
    SELECT ${workflowRuns.id} AS id, ${workflowRuns.agentName} AS agent, ${workflowRuns.agentId} AS agentId,
      ${workflowRuns.playbookName} AS "from"
    FROM ${workflowRuns} INDEXED BY idx_workflow_runs_names
    WHERE ${workflowRuns.id} ${among(documents.map(({ runId }) => runId))}`);
  const chats = getDb().all<Maker>(sql`
    SELECT ${chatSessions.id} AS id, ${agents.name} AS agent, ${chatSessions.agentId} AS agentId,
      ${chatSessions.title} AS "from"
    FROM ${chatSessions} LEFT JOIN ${agents} ON ${agents.id} = ${chatSessions.agentId}
    WHERE ${chatSessions.id} ${among(documents.map(({ sessionId }) => sessionId))}`);
  return new Map([...runs, ...chats].map((maker) => [maker.id, maker]));
}

/** What a list draws of a document's first page: as it opens, with what the owner has typed and not saved. */
export async function getArtifactPreview(
  artifactId: string,
): Promise<ArtifactPreview & { isUnsaved?: boolean }> {
  const { buildArtifactPreview } = await import('../previews/buildArtifactPreview.ts');
  const { id, type, content, draftContent, workspaceId } = artifacts;
  const document = getDb()
    .select({ type, content, draft: draftContent, workspaceId })
    .from(artifacts)
    .where(eq(id, artifactId))
    .get();
  if (!document) return { kind: 'empty' };
  const { draft, ...saved } = document;
  const previewOf = (text: string) =>
    buildArtifactPreview({ type: saved.type, content: withValuesWrittenOut(text, saved.workspaceId) });
  if (draft === null || draft === saved.content) return previewOf(saved.content);
  return { ...previewOf(draft), isUnsaved: true };
}

/** What was kept of a document before something replaced it, the newest first. */
export async function listArtifactVersions(artifactId: string) {
  const { buildArtifactPreview } = await import('../previews/buildArtifactPreview.ts');
  const { type } = requireArtifact(artifactId);
  const { id, entityType, entityId, version, changeSummary, createdAt, snapshot } = entityVersions;
  const kept = getDb()
    .select({ id, changeSummary, createdAt })
    .from(entityVersions)
    .where(and(eq(entityType, 'artifact'), eq(entityId, artifactId)))
    .orderBy(desc(version))
    .all();
  const versions = [];
  for (const row of kept) {
    // Each may be a large text: everything else has its turn in between.
    await nextTurn();
    const stored = getDb().select({ snapshot }).from(entityVersions).where(eq(id, row.id)).get();
    if (!stored) continue;
    const { content } = VersionSnapshotSchema.parse(JSON.parse(stored.snapshot));
    versions.push({ ...row, preview: buildArtifactPreview({ type, content }) });
  }
  return versions;
}

/** Names each changed document: at once, and of a burst of changes always the last. */
export async function* followArtifactUpdates(signal?: AbortSignal): AsyncGenerator<{ artifactId: string }> {
  const changed = new Set<string>();
  let woken = Promise.withResolvers<void>();
  const wake = () => woken.resolve();
  const note = ({ artifactId }: { artifactId: string }) => {
    changed.add(artifactId);
    wake();
  };
  eventBus.on('artifact.updated', note);
  signal?.addEventListener('abort', wake, { once: true });
  try {
    while (!signal?.aborted) {
      await woken.promise;
      woken = Promise.withResolvers();
      const ids = [...changed];
      changed.clear();
      for (const artifactId of ids) yield { artifactId };
      if (!signal?.aborted) await sleep(UPDATE_PAUSE_MS);
    }
  } finally {
    signal?.removeEventListener('abort', wake);
    eventBus.off('artifact.updated', note);
  }
}
