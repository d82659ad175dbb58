/** Keeps the stored draft of a document like the one in the window, so that it outlives the window. */
import {
  changeSession,
  errorCodeOf,
  getArtifactSession,
  isLoaded,
  noteStoredDraft,
  sessionClient,
  useArtifactSessions,
} from './sessions.ts';

/** Typing does not restart the pause: somebody who never stops would never have a stored draft. */
const PAUSE_MS = 500;
const RETRY_MS = 3000;

const timers = new Map<string, ReturnType<typeof setTimeout>>();

export function cancelDraftPersistence(id: string): void {
  clearTimeout(timers.get(id));
  timers.delete(id);
}

export function scheduleDraftPersistence(id: string, pauseMs = PAUSE_MS): void {
  if (timers.has(id)) return;
  timers.set(
    id,
    setTimeout(() => void flushDraft(id), pauseMs),
  );
}

/** Stores the draft now, or clears the stored one when there is none. False when that failed; it is tried again. */
export async function flushDraft(id: string): Promise<boolean> {
  cancelDraftPersistence(id);
  const session = getArtifactSession(id);
  if (!session || !isLoaded(session)) return true;
  const { draft } = session;
  try {
    const { artifacts } = sessionClient();
    if (draft.kind === 'pending') await artifacts.saveDraft.mutate({ id, draftContent: draft.content });
    else await artifacts.clearDraft.mutate({ id });
    noteStoredDraft(id);
    if (getArtifactSession(id)?.draftAtRisk) changeSession(id, { draftAtRisk: false });
    return true;
  } catch (error) {
    changeSession(id, { draftAtRisk: true });
    if (errorCodeOf(error) !== 'NOT_FOUND') scheduleDraftPersistence(id, RETRY_MS);
    return false;
  }
}

/** Also those that were stored already: a write that the window has not heard of yet clears a stored draft. */
export function flushAllDrafts(): void {
  for (const { id, draft } of Object.values(useArtifactSessions.getState().sessions)) {
    if (draft.kind === 'pending' || timers.has(id)) void flushDraft(id);
  }
}
