/*
 * Turns the desktop app's data engine setup events into a toast; the component only subscribes and
 * draws nothing.
 */
import { useEffect } from 'react';
import { toast } from 'sonner';
import type { DuckdbSetupEvent } from './desktopApi.ts';

/**
 * Sonner replaces a toast with the same id, which is how the endless loading toast goes away.
 */
const TOAST_ID = 'duckdb-setup';

function notify({ phase, sizeMb }: DuckdbSetupEvent) {
  if (phase === 'start') {
    toast.loading(`Preparing the data engine — one-time ${sizeMb} MB download. This may take a minute…`, {
      id: TOAST_ID,
      duration: Infinity,
    });
  } else if (phase === 'ready') {
    toast.success('Data engine ready.', { id: TOAST_ID, duration: 4000 });
  } else {
    // Every phase besides 'start' and 'ready' counts as a failure.
    toast.error("Couldn't set up the data engine — check your connection and try again.", {
      id: TOAST_ID,
      duration: 6000,
    });
  }
}

/** Says that the data engine is being downloaded, in one toast that changes in place. */
export function DuckDbSetupNotice() {
  // Without the desktop API nothing is subscribed.
  useEffect(() => window.desktopApi?.onDuckdbSetup?.(notify), []);
  return null;
}
