import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useShortcut } from '#renderer/shell/shortcuts.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { save as saveSession } from '../session/artifactSessionStore.ts';
import { errorCodeOf, getArtifactSession } from '../session/sessions.ts';
import { isAgentActive, refreshArtifact, type ArtifactRow } from '../session/useArtifactSession.ts';

export const NAME_REQUIRED = 'Document name is required';

export function toastSaveFailure(error: unknown): void {
  if (errorCodeOf(error) === 'CONFLICT') {
    toast.error('Document was changed by another source. Reload to see the latest version.');
  } else {
    toast.error((error instanceof Error && error.message) || 'Save failed');
  }
}

/** After a write from the page, which lists of documents show as well. It never fails. */
export function useRefreshArtifact(id: string): () => Promise<void> {
  const utils = api.useUtils();
  return async () => {
    await refreshArtifact(utils, id);
    void utils.artifacts.list.invalidate();
  };
}

export type DocumentSaving = ReturnType<typeof useDocumentSaving>;

/** Every write that the owner starts on the page: by its button, by key, or by closing its tab. */
export function useDocumentSaving({ id, name }: ArtifactRow) {
  const utils = api.useUtils();
  const refresh = useRefreshArtifact(id);
  const [isRefused, setIsRefused] = useState(false);
  // On a document that was never saved, a new name or tag moves the time that a save is checked against.
  const fieldWrites = useRef<Promise<unknown>>(undefined);

  const writeFields = (fields: { name: string } | { tags: string[] }) => {
    utils.artifacts.getById.setData({ id }, (row) => row && { ...row, ...fields });
    fieldWrites.current = utils.client.artifacts.update
      .mutate({ id, ...fields })
      .catch(toastError)
      .then(refresh);
  };

  const write = async (): Promise<boolean> => {
    if (isRefused) {
      toast.error('Your last edit cannot be stored. Undo it, then save again.');
      return false;
    }
    await fieldWrites.current;
    try {
      await saveSession(id, { agentActive: isAgentActive(id) });
      return true;
    } catch (error) {
      toastSaveFailure(error);
      return false;
    } finally {
      await refresh();
    }
  };

  const save = async () => {
    if (await write()) toast.success('Document saved', { id: 'document-saved' });
  };

  /** For work on the stored text. It does not decide for the owner whose version stays. */
  const saveIfDirty = async (): Promise<boolean> => {
    const session = getArtifactSession(id);
    if (session?.draft.kind !== 'pending' && !isRefused) return true;
    if (session?.status !== 'external_changed' && session?.status !== 'agent_editing') return write();
    toast.error('This document was changed elsewhere. Choose which version to keep first.');
    return false;
  };

  const rename = (text: string) => {
    if (text.trim() === '') toast.error(NAME_REQUIRED);
    else if (text.trim() !== name) writeFields({ name: text.trim() });
  };

  useEffect(() => useWorkbenchTabs.getState().updateName(id, name), [id, name]);

  useShortcut('s', () => void save());

  const onSaveRequest = useEffectEvent((event: Event) => {
    if ((event as CustomEvent<{ artifactId?: string } | null>).detail?.artifactId === id) void save();
  });
  useEffect(() => {
    const listener = (event: Event) => onSaveRequest(event);
    window.addEventListener('workbench-save-request', listener);
    return () => window.removeEventListener('workbench-save-request', listener);
  }, []);

  return {
    save,
    saveIfDirty,
    rename,
    setTags: (tags: string[]) => writeFields({ tags }),
    isRefused,
    setIsRefused,
  };
}
