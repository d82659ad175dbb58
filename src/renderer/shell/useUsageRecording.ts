import { useEffect } from 'react';
import { useLocation } from 'react-router';
import { BOUNDARY_ERROR_EVENT } from './ErrorBoundary.tsx';
import { api, type ProcedureClient } from './procedures/index.ts';
import { screenPathOf } from './screens.ts';

/** The screen's address without what it is about: ids say nothing about how the window is used. */
function viewOf(pathname: string, search: string): string | undefined {
  const path = screenPathOf(pathname);
  const view = new URLSearchParams(search).get('view');
  return path && view ? `${path}?view=${view}` : path;
}

// What can't be recorded is lost: recording must not disturb the work that it records.
const ignore = () => {};

function recordErrors({ analytics }: Pick<ProcedureClient, 'analytics'>): () => void {
  let last = '';
  const record = ({ message, stack }: { message: string; stack?: string | undefined }) => {
    // A screen that fails again with every frame is one fault.
    if (message === last) return;
    last = message;
    analytics.trackError.mutate({ message, ...(stack && { stack }) }).catch(ignore);
  };
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener(
    BOUNDARY_ERROR_EVENT,
    (event) => record((event as CustomEvent<{ message: string; stack: string }>).detail),
    { signal },
  );
  // Without an error in it the event is a browser's note, not a fault.
  window.addEventListener('error', ({ error }) => error instanceof Error && record(error), { signal });
  window.addEventListener(
    'unhandledrejection',
    ({ reason }) => record(reason instanceof Error ? reason : { message: String(reason) }),
    { signal },
  );
  return () => listening.abort();
}

/** Keeps on this computer which screens are opened and what goes wrong in them. */
export function useUsageRecording(): void {
  const { client } = api.useUtils();
  const { pathname, search } = useLocation();
  const view = viewOf(pathname, search);
  useEffect(() => {
    if (view) client.analytics.trackNavigation.mutate({ view }).catch(ignore);
  }, [client, view]);
  useEffect(() => recordErrors(client), [client]);
}
