/*
 * Watches one run and keeps its monitor state up to date. Updates are gathered until the next
 * frame and applied together, so a burst of them costs one render. If the subscription fails, the
 * stored run is fetched once and sent along the same path; live updates return only when reconnect
 * makes the effect run again.
 */
import { useCallback, useEffect, useReducer, useState } from 'react';
import { toast } from 'sonner';
import { nextFrame } from '#renderer/chat/session/nextFrame.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { RunUpdate } from '#shared/schemas/runMonitor.ts';
import { useRefreshRuns } from '../useRefreshRuns.ts';
import {
  initialMonitorState,
  monitorReducer,
  type MonitorAction,
  type MonitorState,
} from './monitorState.ts';

/**
 * Applies a whole batch in the order of arrival, within one dispatch.
 */
const applyAll = (state: MonitorState, actions: MonitorAction[]) => actions.reduce(monitorReducer, state);

export type RunMonitor = ReturnType<typeof useRunMonitor>;

/** Follows one run for as long as its caller is shown. Callers are keyed by the run's id. */
export function useRunMonitor(runId: string) {
  const { client, runs } = api.useUtils();
  const refreshRuns = useRefreshRuns();
  const [state, apply] = useReducer(applyAll, initialMonitorState);
  const [connectionError, setConnectionError] = useState<string | null>(null);
  // Its value is not shown; a change of it is what restarts the subscription.
  const [attempt, setAttempt] = useState(0);

  useEffect(() => {
    let isShown = true;
    let waiting: RunUpdate[] = [];
    let stopFrame: (() => void) | undefined;
    const receive = (update: RunUpdate) => {
      // The reply of getStored cannot be unsubscribed, so it may still arrive after the cleanup.
      if (!isShown) return;
      waiting.push(update);
      // Only the first update of a batch asks for a frame; the later ones just join the queue.
      stopFrame ??= nextFrame(() => {
        apply(waiting);
        // A new array is needed, because React may run the reducer later and would find an emptied
        // one.
        waiting = [];
        stopFrame = undefined;
      });
    };
    const subscription = client.runs.watch.subscribe(
      { runId },
      {
        // The channel's types take every `unknown` for a field that may be missing.
        onData: (update) => receive(update as RunUpdate),
        onError(error) {
          setConnectionError(error.message);
          toast.error('Lost connection to run — click Reconnect to resume live updates.');
          client.runs.getStored.query({ runId }).then(
            (stored) => receive(stored ? { type: 'stored', stored } : { type: 'gone' }),
            () => {}, // The owner has been told, and what shows stays.
          );
        },
      },
    );
    return () => {
      isShown = false;
      subscription.unsubscribe();
      stopFrame?.();
    };
  }, [client, runId, attempt]);

  const status = state.run?.status;
  // Depends on the status, not on the whole state, so that streamed words do not refetch the
  // lists.
  useEffect(() => {
    if (!status) return;
    refreshRuns();
    void runs.explainProgress.invalidate({ runId });
  }, [status, refreshRuns, runs, runId]);

  // dispatch does not wait for a frame, so the owner's own answer shows at once.
  return {
    state,
    dispatch: useCallback((action: MonitorAction) => apply([action]), []),
    connectionError,
    reconnect: () => {
      setConnectionError(null);
      setAttempt(attempt + 1);
    },
  };
}
