/** What editors, saves and other writers do to a session. Its states are described in `sessions.ts`. */
import type { ArtifactType } from '#shared/schemas/artifact.ts';
import { cancelDraftPersistence, flushDraft, scheduleDraftPersistence } from './draftPersistence.ts';
import { makeDraft } from './makeDraft.ts';
import {
  canTransition,
  changeSession,
  errorCodeOf,
  getArtifactSession,
  isLoaded,
  sessionClient,
  setStatus,
  type ArtifactSession,
  type Draft,
  type StoredContent,
  useArtifactSessions,
} from './sessions.ts';

/** The save that is on its way, for each document; it never rejects. */
const savesInFlight = new Map<string, Promise<unknown>>();

const NO_DRAFT: Draft = { kind: 'none' };

const contentOf = (draft: Draft, cleanContent: string) =>
  draft.kind === 'pending' ? draft.content : cleanContent;

const isBehind = ({ status }: ArtifactSession) => status === 'external_changed' || status === 'agent_editing';

function requireSession(id: string): ArtifactSession {
  const session = getArtifactSession(id);
  if (!session) throw new Error(`No session for artifact ${id}`);
  return session;
}

export function beginLoad(id: string): void {
  if ((getArtifactSession(id)?.status ?? 'idle') === 'idle') changeSession(id, { status: 'loading' });
}

/** Starts the session anew from what is stored: a draft that only the window had is gone. */
export function hydrateFromServer(
  id: string,
  stored: StoredContent & { type: ArtifactType; draftContent: string | null },
): void {
  const bufferedInput = getArtifactSession(id)?.bufferedInput ?? null;
  const input = bufferedInput ?? stored.draftContent;
  const draft = input === null ? NO_DRAFT : makeDraft(input, stored.content, stored.type);
  cancelDraftPersistence(id);
  changeSession(id, {
    status: draft.kind === 'pending' ? 'dirty' : 'clean',
    type: stored.type,
    cleanContent: stored.content,
    cleanContentModifiedAt: stored.contentModifiedAt,
    draft,
    editorContent: contentOf(draft, stored.content),
    bufferedInput: null,
    error: null,
    draftAtRisk: false,
  });
  if (bufferedInput !== null && draft.kind === 'pending') void flushDraft(id);
  applyHeldUpdate(id);
}

/** An editor reports what it holds now. */
export function setDraftContent(id: string, content: string): void {
  const session = getArtifactSession(id);
  if (!session || !isLoaded(session)) return changeSession(id, { bufferedInput: content });
  if (content === session.editorContent) return;

  const { status } = session;
  const draft = makeDraft(content, session.cleanContent, session.type);
  if (draft.kind === 'none' && session.draft.kind === 'none') {
    return changeSession(id, { editorContent: content });
  }
  const pendingStatus = isBehind(session) ? status : 'dirty';
  const target = draft.kind === 'pending' ? pendingStatus : 'clean';
  changeSession(id, {
    status: canTransition(status, target) ? target : status,
    draft,
    editorContent: content,
    ...(draft.kind === 'none' && { error: null }),
  });
  scheduleDraftPersistence(id);
}

interface SaveOptions {
  name?: string;
  /** An agent is working on the document at this moment. */
  agentActive?: boolean;
}

/** Stores what the editor holds. What is typed meanwhile is the next draft. */
export async function save(id: string, { name, agentActive = false }: SaveOptions = {}): Promise<void> {
  sessionClient();
  // Before it is loaded, a session would write its empty text over the document.
  if (!isLoaded(requireSession(id))) throw new Error(`No session for artifact ${id}`);
  if (agentActive) throw new Error('Cannot save while the agent is editing this artifact');

  // With the content time from before the first save, a second one would be refused as stale.
  while (savesInFlight.has(id)) await savesInFlight.get(id);
  const saving = write(id, name).finally(() => {
    savesInFlight.delete(id);
    applyHeldUpdate(id);
  });
  savesInFlight.set(
    id,
    saving.catch(() => {}),
  );
  await saving;
}

async function write(id: string, name: string | undefined): Promise<void> {
  const before = requireSession(id);
  const content = contentOf(before.draft, before.cleanContent);
  cancelDraftPersistence(id);
  setStatus(id, 'saving', { error: null, editorContent: content });
  try {
    const answer = await sessionClient().artifacts.update.mutate({
      id,
      content,
      ...(name !== undefined && { name }),
      ...(before.hidesWrite && { keepReplaced: true }),
      ...(before.cleanContentModifiedAt !== null && {
        contentModifiedAtExpected: before.cleanContentModifiedAt,
      }),
    });
    const { editorContent, type } = requireSession(id);
    const draft = makeDraft(editorContent, content, type);
    changeSession(id, {
      status: draft.kind === 'pending' ? 'dirty' : 'clean',
      cleanContent: content,
      cleanContentModifiedAt: answer?.contentModifiedAt ?? null,
      draft,
      hidesWrite: false,
      error: null,
      draftAtRisk: false,
    });
    if (editorContent !== content) void flushDraft(id);
  } catch (error) {
    const code = errorCodeOf(error) ?? 'UNKNOWN';
    const message = error instanceof Error ? error.message : '';
    if (code === 'CONFLICT') {
      const refusal = { code, message: message || 'Server has newer changes' };
      changeSession(id, { status: 'external_changed', error: refusal });
    } else {
      setStatus(id, 'error', { error: { code, message: message || 'Save failed' } });
    }
    void flushDraft(id);
    throw error;
  }
}

/** Takes in what is stored now. Nothing is merged: under a draft, only the base of the next save moves. */
export function applyExternalUpdate(
  id: string,
  stored: StoredContent,
  { agentActive }: { agentActive: boolean },
): void {
  const session = getArtifactSession(id);
  if (!session) return;
  if (!isLoaded(session) || savesInFlight.has(id)) {
    if (isNewer(stored, session.heldUpdate?.contentModifiedAt ?? null)) {
      changeSession(id, { heldUpdate: { ...stored, agentActive } });
    }
    return;
  }
  if (!isNewer(stored, session.cleanContentModifiedAt)) return;

  const base = { cleanContent: stored.content, cleanContentModifiedAt: stored.contentModifiedAt };
  const changed = { ...base, externalChangedAt: new Date().toISOString() };
  const isSameText = stored.content === session.cleanContent;
  if (session.draft.kind === 'none') {
    const editorContent = isSameText ? session.editorContent : stored.content;
    return changeSession(id, { ...changed, status: 'clean', editorContent, error: null });
  }
  // An earlier write that the draft hides is not in it, and remains for the owner to decide on.
  const includedDraft = isBehind(session) ? undefined : stored.includedDraft;
  if (
    includedDraft !== undefined &&
    makeDraft(session.draft.content, includedDraft, session.type).kind === 'none'
  ) {
    changeSession(id, {
      ...changed,
      status: 'clean',
      draft: NO_DRAFT,
      editorContent: stored.content,
      error: null,
    });
    // It may have been stored once more since.
    return void flushDraft(id);
  }
  // The time alone moves when a document that was never saved is renamed or tagged.
  if (isSameText) changeSession(id, base);
  else setStatus(id, agentActive ? 'agent_editing' : 'external_changed', { ...changed, hidesWrite: true });
  // Every write of the content clears the stored draft.
  void flushDraft(id);
}

/** A read that was overtaken, or comes from a cache, must not turn the document back. */
const isNewer = ({ contentModifiedAt }: StoredContent, known: string | null) =>
  known === null || contentModifiedAt === null || contentModifiedAt > known;

function applyHeldUpdate(id: string): void {
  const held = getArtifactSession(id)?.heldUpdate;
  if (!held) return;
  changeSession(id, { heldUpdate: null });
  applyExternalUpdate(id, held, held);
}

/** The owner gives up their draft, here and in the store. */
export async function discardDraft(id: string): Promise<void> {
  while (savesInFlight.has(id)) await savesInFlight.get(id);
  const session = getArtifactSession(id);
  if (!session || !isLoaded(session)) return;
  changeSession(id, { status: 'clean', draft: NO_DRAFT, editorContent: session.cleanContent, error: null });
  await flushDraft(id);
}

/** For a document that is gone: there is nothing left to store a draft in. */
export function forgetSession(id: string): void {
  cancelDraftPersistence(id);
  if (!getArtifactSession(id)) return;
  useArtifactSessions.setState(({ sessions }) => ({
    sessions: Object.fromEntries(Object.entries(sessions).filter(([key]) => key !== id)),
  }));
}
