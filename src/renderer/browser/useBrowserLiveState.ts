import { useEffect, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import type { BrowserLiveState } from '#shared/browser/liveView.ts';
import { forgetBrowserFrames } from './frames.ts';

const claimOf = ({ running, handOff, control, open }: BrowserLiveState) =>
  !running ? 0 : handOff ? 3 : control ? 2 : open ? 1 : 0;

/**
 * Takes a state into those of all browsers, of which the first is shown: one that needs the owner, then one that
 * they control, then the one opened last. A browser that merely goes to another page never takes the view.
 */
export function adopt(states: BrowserLiveState[], incoming: BrowserLiveState): BrowserLiveState[] {
  const known = states.find(({ connectionId }) => connectionId === incoming.connectionId);
  const next =
    known && (known.open || !incoming.open)
      ? states.map((state) => (state === known ? incoming : state))
      : [incoming, ...states.filter((state) => state !== known)];
  return next.toSorted((a, b) => claimOf(b) - claimOf(a));
}

export interface ShownBrowser {
  state: BrowserLiveState;
  /** For the state that a procedure answers with. */
  applyState: (state: BrowserLiveState) => void;
  /** Shows a change before the main process has confirmed it. */
  patchState: (patch: Partial<BrowserLiveState>) => void;
}

/** The browser that the live view shows, or the given connection's; null until a state has arrived. */
export function useBrowserLiveState(connectionId?: string): ShownBrowser | null {
  const { client } = api.useUtils();
  const [states, setStates] = useState<BrowserLiveState[]>([]);
  const applyState = (state: BrowserLiveState) => setStates((known) => adopt(known, state));

  useEffect(() => {
    const subscription = client.browser.onState.subscribe(undefined, {
      onData(state) {
        if (claimOf(state) === 0) forgetBrowserFrames(state.connectionId);
        setStates((known) => adopt(known, state));
      },
    });
    // Any change that has arrived meanwhile is newer than this answer. After a failure the next change does as well.
    client.browser.state.query(connectionId ? { connectionId } : undefined).then(
      (first) =>
        setStates((known) =>
          first && known.every((state) => state.connectionId !== first.connectionId)
            ? adopt(known, first)
            : known,
        ),
      () => {},
    );
    return () => subscription.unsubscribe();
  }, [client, connectionId]);

  const state = states.find((known) => !connectionId || known.connectionId === connectionId);
  return state ? { state, applyState, patchState: (patch) => applyState({ ...state, ...patch }) } : null;
}
