/*
 * Decides whether the live browser is shown large, docked or not at all, and loads either form
 * only when it is first needed. The docked state is also published to the UI store for the rest of
 * the shell.
 */
import { lazy, Suspense, useEffect } from 'react';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { useBrowserLiveState } from './useBrowserLiveState.ts';

const BrowserLiveSheet = lazy(async () => ({ default: (await import('./places.tsx')).BrowserLiveSheet }));
const BrowserLiveDock = lazy(async () => ({ default: (await import('./places.tsx')).BrowserLiveDock }));

/** Shows the agent's browser beside the screen, or large over it. It stands in a row with the screen. */
export function BrowserLiveHost({ dock = true }: { dock?: boolean }) {
  const browser = useBrowserLiveState();
  const { running, open, expanded, handOff } = browser?.state ?? {};
  // A hand-off enlarges the view even if it was closed; without one, the view must be both open
  // and expanded.
  const isLarge = Boolean(running && (handOff ?? (open && expanded)));
  const isDocked = Boolean(running && open && dock && !isLarge);

  const setDocked = useUIStore((ui) => ui.setBrowserLiveDocked);
  useEffect(() => {
    setDocked(isDocked);
    // Resets the store on unmount, so no dock is reported after this host is gone.
    return () => setDocked(false);
  }, [isDocked, setDocked]);

  if (!browser) return null;
  return (
    <Suspense>
      {isLarge && <BrowserLiveSheet {...browser} />}
      {isDocked && <BrowserLiveDock {...browser} />}
    </Suspense>
  );
}
