/*
 * Closes workbench tabs and puts a dialog before the closing of one with unsaved changes.
 * Discarding closes the tab and drops the draft. Saving takes several steps: the id is remembered,
 * the address moves to that document if need be, and once its page is loaded an effect asks it to
 * save through a window event. The effect then watches the session store and closes the tab when
 * no draft is pending.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { documentPath } from '../library/documentActions.ts';
import { discardDraft } from '../session/artifactSessionStore.ts';
import { getArtifactSession, useArtifactSessions } from '../session/sessions.ts';

/** Closes tabs, and asks first where that would leave changes unsaved. */
export function useTabClosing(routeId: string | undefined) {
  const navigate = useNavigate();
  const [asked, setAsked] = useState<{ id: string; name: string }>();
  const [savingId, setSavingId] = useState<string>();

  // Asks nothing. The address changes when the shown document is among those closed, and the
  // active tab is read after the closing so that it is one that remains.
  const closeNow = (ids: readonly string[]) => {
    ids.forEach(useWorkbenchTabs.getState().close);
    if (routeId === undefined || !ids.includes(routeId)) return;
    void navigate(documentPath(useWorkbenchTabs.getState().activeTabId), { replace: true });
  };

  const requestClose = (id: string) => {
    const tab = useWorkbenchTabs.getState().tabs.find((one) => one.id === id);
    if (tab?.isDirty) setAsked(tab);
    else closeNow([id]);
  };

  // It is the document's page that saves, so that has to be there first.
  const isLoaded = Boolean(api.artifacts.getById.useQuery({ id: savingId ?? '' }, { enabled: false }).data);
  // The disabled query above fetches nothing and just reads the cache. That may hold the document
  // from an earlier visit, so the route has to match as well.
  const isPageShown = isLoaded && savingId === routeId;
  const onSaved = useEffectEvent((id: string) => closeNow([id]));
  useEffect(() => {
    if (!isPageShown || savingId === undefined) return;
    // A draft is pending both before a save and after a failed one; this tells the two apart.
    let hasBegun = false;
    const before = getArtifactSession(savingId)?.editorContent;
    const check = () => {
      const session = getArtifactSession(savingId);
      if (session?.status === 'saving') hasBegun = true;
      else if (session?.draft.kind !== 'pending') {
        // Unsubscribes first, so that store changes caused by the closing do not run the check
        // again.
        stop();
        onSaved(savingId);
      }
      // The save failed, or the owner went on typing: a later one must not take the tab away.
      else if (hasBegun || session.editorContent !== before) stop();
    };
    // Subscribed before the event goes out, since listeners run synchronously and may start the
    // save at once.
    const unsubscribe = useArtifactSessions.subscribe(check);
    const stop = () => {
      unsubscribe();
      setSavingId(undefined);
    };
    window.dispatchEvent(new CustomEvent('workbench-save-request', { detail: { artifactId: savingId } }));
    // If nothing is pending by now, no further store change may come to close the tab.
    check();
    // Leaving the page also ends the wait, and the tab stays.
    return stop;
  }, [isPageShown, savingId]);

  // `asked` is still the value of this render after the state is cleared, so the dialog can go
  // before the action starts.
  const answer = (act: (id: string) => void) => () => {
    setAsked(undefined);
    if (asked) act(asked.id);
  };
  const save = (id: string) => {
    setSavingId(id);
    if (id !== routeId) void navigate(documentPath(id));
  };
  const discard = (id: string) => {
    closeNow([id]);
    void discardDraft(id);
  };

  const status = asked && getArtifactSession(asked.id)?.status;
  const dialog = asked && (
    <Dialog
      open
      onOpenChange={() => setAsked(undefined)}
      title={`Save your changes to “${asked.name}”?`}
      description={
        status === 'external_changed' || status === 'agent_editing'
          ? 'It was also changed elsewhere. Saving replaces that version with yours.'
          : 'If you do not save them, they are lost.'
      }
      actions={
        <>
          <Button variant="accent" onClick={answer(save)}>
            Save and close
          </Button>
          <Button onClick={answer(discard)}>Discard changes</Button>
          <Button variant="quiet" onClick={() => setAsked(undefined)}>
            Cancel
          </Button>
        </>
      }
    />
  );

  return { requestClose, closeNow, dialog };
}
