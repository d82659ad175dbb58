import { setTimeout as sleep } from 'node:timers/promises';
import { desc, eq } from 'drizzle-orm';
import { agents, artifacts, chatSessions, getDb, getSetting, workflowRuns } from '#main/db/index.ts';
import { eventBus, ServiceError } from '#main/lib/index.ts';
import { DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { type Artifact, contentTimeOf } from '#shared/schemas/artifact.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { buildArtifactListProjection, type DocumentRow } from '../documentRecord.ts';

/** An agent may write many times a second, and the window loads the whole document for every event. */
const UPDATE_PAUSE_MS = 200;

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
export function getArtifactForEditor(id: string): (StoredArtifact & { includedDraft?: string }) | null {
  const document = getArtifact(id);
  if (!document) return null;
  const includedDraft = includedDraftOf(document);
  return includedDraft === undefined ? document : { ...document, includedDraft };
}

/**
 * Documents and folders, the last changed first. `origin` names the agent that made one, and the playbook or chat
 * that it came from; the owner's own have none. An agent among `crew` wears its mark.
 */
export function listArtifacts(
  workspaceId: string,
  crew: readonly { agentId: string; iconKey: string; colorKey: string }[] = [],
) {
  const rows = getDb()
    .select({
      row: buildArtifactListProjection(),
      runAgent: workflowRuns.agentName,
      playbook: workflowRuns.playbookName,
      chatAgent: agents.name,
      chat: chatSessions.title,
      runAgentId: workflowRuns.agentId,
      chatAgentId: chatSessions.agentId,
    })
    .from(artifacts)
    .leftJoin(workflowRuns, eq(workflowRuns.id, artifacts.createdByRunId))
    .leftJoin(chatSessions, eq(chatSessions.id, artifacts.createdBySessionId))
    .leftJoin(agents, eq(agents.id, chatSessions.agentId))
    .where(eq(artifacts.workspaceId, workspaceId))
    .orderBy(desc(artifacts.lastModified))
    .all();
  const assistant = getSetting(DEFAULT_WORKSPACE_ID, 'assistant_name') || DEFAULT_ASSISTANT_AGENT_NAME;
  return rows.map(({ row, runAgent, playbook, chatAgent, chat, runAgentId, chatAgentId }) => {
    // The run or the chat may have been deleted since.
    const by = runAgent || chatAgent || (chat === null ? 'An agent' : assistant);
    const isAgents = Boolean(row.createdByRunId ?? row.createdBySessionId);
    const member = crew.find(({ agentId }) => agentId === (runAgentId ?? chatAgentId));
    const mark = member && { iconKey: member.iconKey, colorKey: member.colorKey };
    return Object.assign(row, { origin: isAgents ? { by, from: playbook || chat, ...mark } : null });
  });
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
