import { useEffect } from 'react';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import { api, type ProcedureClient } from '#renderer/shell/procedures/index.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { applyExternalUpdate, beginLoad, hydrateFromServer } from './artifactSessionStore.ts';
import { getArtifactSession, isLoaded, useArtifactSessions } from './sessions.ts';

/** A document as the main process serves it. */
export type ArtifactRow = NonNullable<Awaited<ReturnType<ProcedureClient['artifacts']['getById']['query']>>>;

export const isAgentActive = (id: string): boolean =>
  useWorkbenchTabs.getState().tabs.some((tab) => tab.id === id && tab.agentActive);

/** Hands a row that was just read to the document's session. A draft of the owner stays. */
export function takeInRow(row: ArtifactRow): void {
  const session = getArtifactSession(row.id);
  if (!session) return;
  const stored = {
    content: row.content ?? '',
    contentModifiedAt: contentTimeOf(row),
    includedDraft: row.includedDraft,
  };
  if (isLoaded(session)) applyExternalUpdate(row.id, stored, { agentActive: isAgentActive(row.id) });
  else hydrateFromServer(row.id, { ...stored, type: row.type, draftContent: row.draftContent ?? null });
}

/** Reads a document again, for its page and its session. A failure waits for the next change: a stale save is refused. */
export async function refreshArtifact(utils: ReturnType<typeof api.useUtils>, id: string): Promise<void> {
  // Past the cache, which would answer with a read that began before the change.
  const row = await utils.client.artifacts.getById.query({ id }).catch(() => null);
  if (!row) return;
  utils.artifacts.getById.setData({ id }, row);
  takeInRow(row);
}

/** Opens a document. There is no `session` until it is loaded. */
export function useArtifactSession(id: string) {
  const query = api.artifacts.getById.useQuery({ id }, { refetchOnMount: 'always' });
  const session = useArtifactSessions(({ sessions }) => sessions[id]);
  // A row from the cache may lack the stored draft.
  const freshRow = query.isFetchedAfterMount && query.isSuccess ? query.data : undefined;

  useEffect(() => {
    beginLoad(id);
    if (freshRow) takeInRow(freshRow);
  }, [id, freshRow]);

  return { query, session: session && isLoaded(session) ? session : undefined };
}
