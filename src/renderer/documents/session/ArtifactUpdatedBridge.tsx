import { useEffect, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { BEFORE_QUIT } from '#renderer/shell/workspaces/useQuit.ts';
import { flushAllDrafts } from './draftPersistence.ts';
import { configureArtifactSessionStore, getArtifactSession, useArtifactSessions } from './sessions.ts';

/** An agent writes in bursts: a document is read again at most five times a second. */
const REFRESH_GAP_MS = 200;

/** Joins the editing sessions to the main process and to the tabs, whichever screen is shown. */
export function ArtifactUpdatedBridge() {
  const utils = api.useUtils();
  const [refresh] = useState(() =>
    coalesced(async (id) => {
      // Not needed before a document is open, so not part of the first screen.
      const { refreshArtifact } = await import('./useArtifactSession.ts');
      await refreshArtifact(utils, id);
    }),
  );

  api.artifacts.onUpdated.useSubscription(undefined, {
    onData: ({ artifactId }) => {
      if (artifactId && getArtifactSession(artifactId)) refresh(artifactId);
    },
  });

  useEffect(
    () =>
      configureArtifactSessionStore(
        utils.client,
        // A draft moves none of the document's times, which the lists' drawings go by.
        (id) => void utils.artifacts.preview.invalidate({ id }),
      ),
    [utils],
  );

  useEffect(() => {
    const stops = [
      useArtifactSessions.subscribe(markUnsavedTabs),
      useWorkbenchTabs.subscribe(markUnsavedTabs),
    ];
    window.addEventListener('pagehide', flushAllDrafts);
    window.addEventListener('beforeunload', beforeClosing);
    window.addEventListener(BEFORE_QUIT, beforeClosing);
    // An edit that is accepted builds on the stored draft, which must hold the last keys.
    window.addEventListener('copilot-edit-action', flushAllDrafts);
    return () => {
      for (const stop of stops) stop();
      window.removeEventListener('pagehide', flushAllDrafts);
      window.removeEventListener('beforeunload', beforeClosing);
      window.removeEventListener(BEFORE_QUIT, beforeClosing);
      window.removeEventListener('copilot-edit-action', flushAllDrafts);
    };
  }, []);

  return null;
}

/** The owner is asked first when a draft could not be stored and would go with the window. */
function beforeClosing(event: Event): void {
  const sessions = Object.values(useArtifactSessions.getState().sessions);
  if (sessions.some(({ draft, draftAtRisk }) => draftAtRisk && draft.kind === 'pending'))
    event.preventDefault();
  flushAllDrafts();
}

function markUnsavedTabs(): void {
  const { tabs, setDirty } = useWorkbenchTabs.getState();
  for (const tab of tabs) {
    const session = getArtifactSession(tab.id);
    const isDirty = session?.draft.kind === 'pending';
    if (session && tab.isDirty !== isDirty) setDirty(tab.id, isDirty);
  }
}

/** Reads at once, and once more after the gap when it was asked again meanwhile. */
function coalesced(read: (id: string) => Promise<void>): (id: string) => void {
  const askedAgain = new Map<string, boolean>();
  const run = async (id: string) => {
    do {
      askedAgain.set(id, false);
      // The next change tries again.
      await read(id).catch(() => {});
      await new Promise((resolve) => setTimeout(resolve, REFRESH_GAP_MS));
    } while (askedAgain.get(id));
    askedAgain.delete(id);
  };
  return (id) => {
    if (askedAgain.has(id)) askedAgain.set(id, true);
    else void run(id);
  };
}
