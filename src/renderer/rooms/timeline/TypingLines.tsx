import { useState, type ReactNode } from 'react';
import { initialTraceState } from '#renderer/chat/model/activity/activityState.ts';
import { traceEventToAction, type TraceAction } from '#renderer/chat/model/activity/traceActions.ts';
import { agentEventToTrace } from '#renderer/chat/model/activity/traceEvents.ts';
import { traceReducer } from '#renderer/chat/model/activity/traceReducer.ts';
import { latestNarrationLine } from '#renderer/chat/model/narration/getToolNarration.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { ProgramRoomResponsibilityStatus } from '#shared/rooms/index.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { PersonaTile } from '../conversation/PersonaTile.tsx';
import { useRoom } from '../screen/roomContext.ts';

const POLL_MS = { working: 3000, idle: 15_000 };

const isWorking = ({ latestRun }: ProgramRoomResponsibilityStatus) =>
  latestRun?.status === 'running' || latestRun?.status === 'step_running';

const TypingLine = ({ label, tile }: { label: string; tile: ReactNode }) => (
  <p className="flex items-center gap-2 py-1.5 pr-6 pl-15 text-small text-ink-2">
    {tile}
    <span className="min-w-0 truncate">{label}</span>
    <span aria-hidden className="flex shrink-0 gap-0.75">
      {[0, 120, 240].map((delay) => (
        <i
          key={delay}
          style={{ animationDelay: `${delay}ms` }}
          className="size-1 rounded-full bg-running motion-safe:animate-bounce"
        />
      ))}
    </span>
  </p>
);

function ResponsibilityTypingLine({ responsibility }: { responsibility: ProgramRoomResponsibilityStatus }) {
  const { accountableAgentName: name, latestRun } = responsibility;
  const { personas } = useRoom().program;
  const narration = useRunNarration(latestRun?.id);
  return (
    <TypingLine
      label={`${name}: ${narration ?? 'Working…'}`}
      tile={<PersonaTile personas={personas} name={name} size="sm" />}
    />
  );
}

/** One line for each standing job that is at work. */
export function TypingLines() {
  const { data: jobs = [] } = api.programs.roomResponsibilities.useQuery(useRoom().key, {
    refetchInterval: ({ state }) => POLL_MS[state.data?.some(isWorking) ? 'working' : 'idle'],
  });
  return jobs.filter(isWorking).map((job) => <ResponsibilityTypingLine key={job.key} responsibility={job} />);
}

function actionOf(progress: RunProgressEvent): TraceAction | undefined {
  if (['run_completed', 'run_failed', 'run_cancelled'].includes(progress.type))
    return { type: 'TRACE_RUN_ENDED' };
  if (progress.type === 'step_started') return traceEventToAction(progress);
  const event = progress.type === 'agent_event' ? agentEventToTrace(progress.event) : undefined;
  return event && traceEventToAction(event);
}

/** The one line that says what a run is doing now. */
function useRunNarration(runId: string | undefined): string | undefined {
  const [known, setKnown] = useState({ runId, state: initialTraceState });
  api.runs.onProgress.useSubscription(
    { runId: runId ?? '' },
    {
      enabled: runId !== undefined,
      onData(progress) {
        const action = actionOf(progress as RunProgressEvent);
        if (!action) return;
        setKnown((before) => ({
          runId,
          state: traceReducer(before.runId === runId ? before.state : initialTraceState, action),
        }));
      },
    },
  );
  return known.runId === runId ? latestNarrationLine(known.state) : undefined;
}
