/*
 * Follows one run's progress events and reduces them to a single line of text. Each event becomes
 * a trace action, the reducer folds it into the state, and the line is read from that state on
 * render. The state carries the id of its run, so one run's line is not shown for another.
 */
import { useState } from 'react';
import { initialTraceState } from '#renderer/chat/model/activity/activityState.ts';
import { traceEventToAction, type TraceAction } from '#renderer/chat/model/activity/traceActions.ts';
import { agentEventToTrace } from '#renderer/chat/model/activity/traceEvents.ts';
import { traceReducer } from '#renderer/chat/model/activity/traceReducer.ts';
import { latestNarrationLine } from '#renderer/chat/model/narration/latestNarrationLine.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';

/**
 * Gives undefined for progress that has no trace action; the subscription then leaves the state
 * alone.
 */
function actionOf(progress: RunProgressEvent): TraceAction | undefined {
  if (['run_completed', 'run_failed', 'run_cancelled'].includes(progress.type))
    return { type: 'TRACE_RUN_ENDED' };
  if (progress.type === 'step_started') return traceEventToAction(progress);
  const event = progress.type === 'agent_event' ? agentEventToTrace(progress.event) : undefined;
  return event && traceEventToAction(event);
}

/** The one line that says what a run is doing now. */
export function useRunNarration(runId: string | undefined): string | undefined {
  const [known, setKnown] = useState({ runId, state: initialTraceState });
  api.runs.onProgress.useSubscription(
    { runId: runId ?? '' },
    {
      enabled: runId !== undefined,
      onData(progress) {
        const action = actionOf(progress as RunProgressEvent);
        if (!action) return;
        // The first event of another run starts from the initial state instead of adding to the
        // previous run's.
        setKnown((before) => ({
          runId,
          state: traceReducer(before.runId === runId ? before.state : initialTraceState, action),
        }));
      },
    },
  );
  // After a change of runId this gives undefined until that run's first usable event arrives.
  return known.runId === runId ? latestNarrationLine(known.state) : undefined;
}
