/**
 * What the window knows of each open document, and which status may follow which.
 *
 *   idle, loading      nothing is shown yet; input and outside changes wait for the stored document
 *   clean              the editor shows what is stored
 *   dirty              the owner has a draft
 *   saving             a save is on its way; typing makes it dirty, outside changes wait for its answer
 *   external_changed   somebody else wrote under the owner's draft, or a save was refused as stale
 *   agent_editing      the same, while an agent was working on the document
 *   error              the last save failed for another reason
 *
 * In every one of them, a draft goes only by being saved (also inside an agent's edit of it), by being undone,
 * or because the owner gives it up.
 */
import { create } from 'zustand';
import type { ArtifactType } from '#shared/schemas/artifact.ts';
import type { ProcedureClient } from '#renderer/shell/procedures/index.ts';

type SessionStatus =
  | 'idle'
  | 'loading'
  | 'clean'
  | 'dirty'
  | 'saving'
  | 'agent_editing'
  | 'external_changed'
  | 'error';

export type Draft = { kind: 'none' } | { kind: 'pending'; content: string };

export interface StoredContent {
  content: string;
  contentModifiedAt: string | null;
  /** The draft that its writer built on. */
  includedDraft?: string | undefined;
}

export interface ArtifactSession {
  id: string;
  status: SessionStatus;
  type: ArtifactType;
  /** What is last known to be stored. */
  cleanContent: string;
  cleanContentModifiedAt: string | null;
  draft: Draft;
  /** What the editor is to show: its own last report, until stored content takes its place. */
  editorContent: string;
  /** Input that came before the document. */
  bufferedInput: string | null;
  /** An outside change that came during a load or a save, and cannot be judged before that has ended. */
  heldUpdate: (StoredContent & { agentActive: boolean }) | null;
  /** Of the last save. */
  error: { code: string; message: string } | null;
  externalChangedAt: string | null;
  /** The draft does not hold what somebody else has stored since. It outlasts a save that fails. */
  hidesWrite: boolean;
  /** The draft could not be put aside, so only this window has it. */
  draftAtRisk: boolean;
}

const FROM_UNSAVED: SessionStatus[] = ['clean', 'saving', 'external_changed', 'agent_editing'];

const TRANSITIONS: Record<SessionStatus, readonly SessionStatus[]> = {
  idle: [],
  loading: [],
  clean: ['dirty', 'saving'],
  dirty: FROM_UNSAVED,
  external_changed: FROM_UNSAVED,
  agent_editing: FROM_UNSAVED,
  error: [...FROM_UNSAVED, 'dirty'],
  saving: ['dirty', 'error', 'external_changed', 'agent_editing'],
};

export const canTransition = (from: SessionStatus, to: SessionStatus): boolean =>
  from === to || TRANSITIONS[from].includes(to);

const defaultSession = (id: string): ArtifactSession => ({
  id,
  status: 'idle',
  type: 'document',
  cleanContent: '',
  cleanContentModifiedAt: null,
  draft: { kind: 'none' },
  editorContent: '',
  bufferedInput: null,
  heldUpdate: null,
  error: null,
  externalChangedAt: null,
  hidesWrite: false,
  draftAtRisk: false,
});

/** Sessions last as long as the window. */
export const useArtifactSessions = create<{ sessions: Record<string, ArtifactSession> }>(() => ({
  sessions: {},
}));

export const getArtifactSession = (id: string): ArtifactSession | undefined =>
  useArtifactSessions.getState().sessions[id];

export const isLoaded = ({ status }: ArtifactSession): boolean => status !== 'idle' && status !== 'loading';

export function changeSession(id: string, changes: Partial<ArtifactSession>): void {
  useArtifactSessions.setState(({ sessions }) => ({
    sessions: { ...sessions, [id]: { ...(sessions[id] ?? defaultSession(id)), ...changes } },
  }));
}

/** The other changes are made also where the status may not follow. */
export function setStatus(id: string, to: SessionStatus, changes: Partial<ArtifactSession>): void {
  const from = getArtifactSession(id)?.status ?? 'idle';
  const isAllowed = canTransition(from, to);
  if (!isAllowed) {
    // oxlint-disable-next-line no-console -- the window has no log of its own
    console.warn(
      `[artifact-session-store] invalid transition ${from} → ${to} for ${id}; clamping to current`,
    );
  }
  changeSession(id, { ...changes, status: isAllowed ? to : from });
}

type Artifacts = ProcedureClient['artifacts'];

export interface SessionClient {
  artifacts: Pick<Artifacts, 'update' | 'saveDraft' | 'clearDraft'>;
}

let configured: SessionClient | undefined;
let tellOfDraft: (id: string) => void = () => {};

/** `onDraftStored` also hears of a draft that was cleared. */
export function configureArtifactSessionStore(
  client: SessionClient,
  onDraftStored: (id: string) => void = () => {},
): void {
  configured = client;
  tellOfDraft = onDraftStored;
}

export const noteStoredDraft = (id: string): void => tellOfDraft(id);

export function sessionClient(): SessionClient {
  if (!configured) throw new Error('artifact-session-store not configured');
  return configured;
}

/** The code of a procedure's refusal. */
export const errorCodeOf = (error: unknown): string | undefined =>
  (error as { data?: { code?: string } } | null)?.data?.code;
