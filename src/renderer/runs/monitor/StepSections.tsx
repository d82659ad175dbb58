/*
 * Draws the steps of a run: a section for each finished snapshot, then a row for the step at work.
 * What happened in a step comes from the monitor's `trace`, while its result and status come from
 * the step with the same id in `run.steps`. `CompletedStep` turns a snapshot back into a trace, so
 * finished and live work go through the same `Phases` and `NarratedStream`. `MonitorRow` sets the
 * two-column layout that the other rows of the sheet use as well.
 */
import { Check, Clock } from 'lucide-react';
import { memo, useMemo, useState, type ReactNode } from 'react';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import {
  snapshotToTraceState,
  type ActivityPhase,
  type ActivityState,
  type StepSnapshot,
} from '#renderer/chat/model/activity/activityState.ts';
import { collectToolCalls } from '#renderer/chat/model/activity/toolCalls.ts';
import { NarratedStream } from '#renderer/chat/thread/NarratedStream.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { countOf } from '#shared/countOf.ts';
import { besideSummary } from '#shared/feed/index.ts';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import { WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { waitKindOf } from '#shared/schemas/chatStream.ts';
import type { MonitorState } from './monitorState.ts';

interface MonitorRowProps {
  kind?: string;
  /** Belongs to the row above it. */
  isContinued?: boolean;
  children: ReactNode;
}

/** A row of the run's sheet. The flag of a card in it reaches across the margin. */
export const MonitorRow = ({ kind, isContinued, children }: MonitorRowProps) => (
  <article
    className={cn(
      'grid grid-cols-[5.25rem_minmax(0,44rem)] pr-5 pb-4 [&_.flag-out]:-left-[95px] [&_.flag-out]:w-[103px] [&_.flag-out]:pl-6.5',
      isContinued ? 'first:pt-4' : 'border-t border-line pt-4 first:border-t-0',
    )}
  >
    <span className="kind pt-1 pl-4">{kind}</span>
    <div className="min-w-0 space-y-2">{children}</div>
  </article>
);

/** The steps that are over, then the one at work. */
export function StepSections({
  state,
  run,
  detailed,
}: {
  state: MonitorState;
  run: RunState;
  detailed: boolean;
}) {
  const { trace, streamingText, isComplete, pendingPanel } = state;
  // The live row also shows without a current step as long as there is narration, and then has
  // neither label nor title. `stepIndex` counts from 0, so index 0 reads "Step 1".
  const { currentStep } = trace;
  // The narration counts as streaming only while the run is not complete, not waiting and not
  // queued.
  const isWaiting = WAITING_RUN_STATUSES.has(run.status);
  return (
    <>
      {trace.completedStepSnapshots.map((snapshot) => {
        // A snapshot may have no matching step. Its section still shows, with no result and
        // `isDone` false.
        const step = run.steps.find(({ id }) => id === snapshot.stepId);
        return (
          <CompletedStep
            key={snapshot.stepId}
            snapshot={snapshot}
            result={step?.result}
            isDone={step?.status === 'completed' || step?.status === 'repaired'}
            {...{ detailed, isComplete }}
          />
        );
      })}
      {(currentStep || trace.narration.length > 0) && (
        <MonitorRow kind={currentStep ? `Step ${currentStep.stepIndex + 1}` : undefined}>
          {currentStep && <h2 className="text-title">{currentStep.stepName}</h2>}
          <Phases phases={trace.phases} isOver={isComplete} />
          <NarratedStream
            traceState={trace}
            streamingText={besideSummary(streamingText)}
            isStreaming={!isComplete && !isWaiting && run.status !== 'queued'}
            waitsFor={pendingPanel ? waitKindOf(pendingPanel.panelType) : undefined}
            mode="live"
          />
        </MonitorRow>
      )}
    </>
  );
}

interface CompletedStepProps {
  snapshot: StepSnapshot;
  result: string | undefined;
  isDone: boolean;
  detailed: boolean;
  /**
   * Tells that the whole run is over, not this step, which is finished in any case.
   */
  isComplete: boolean;
}

/**
 * `memo` compares the props one by one. The result and `isDone` are passed as plain values instead
 * of the step object, so a new `run` with the same content does not by itself draw each finished
 * step again.
 */
const CompletedStep = memo(function CompletedStep(props: CompletedStepProps) {
  const { snapshot, result, isDone, detailed, isComplete } = props;
  const { stepIndex, stepName, statusMessages, phases, plan } = snapshot;
  const trace = useMemo(() => withoutResult(snapshotToTraceState(snapshot), result), [snapshot, result]);
  // Undefined until the reader opens or closes the section. Until then it follows `isComplete`:
  // closed while the run goes on, open once it is over. After that the reader's choice holds.
  const [isOpen, setIsOpen] = useState<boolean>();
  const work = (
    <>
      <Phases phases={phases} isOver />
      {trace.narration.length > 0 && (
        <NarratedStream traceState={trace} mode="finished" expandReasoning={!detailed} />
      )}
    </>
  );
  // The plain view has no disclosure and puts the result after the work; the detailed one puts it
  // first. The hooks must stay above this return.
  if (!detailed) {
    return (
      <MonitorRow kind={`Step ${stepIndex + 1}`}>
        <h2 className="text-title">{stepName}</h2>
        {work}
        {result && <MarkdownContent content={result} />}
      </MonitorRow>
    );
  }
  const calls = collectToolCalls(snapshot).length;
  // Counts messages such as "Iteration 2 of 5". "Iteration done" is left out, as a digit must
  // follow the space.
  const iterations = statusMessages.filter((message) => /^Iteration \d/.test(message)).length;
  // The narration is counted after `withoutResult` has cut it, so a step whose only words were its
  // result has 0 here. A plan alone is enough to make the step not empty, and "Completed" is then
  // not printed.
  const isEmpty = calls + phases.length + trace.narration.length === 0 && !plan;
  return (
    <Disclosure
      open={isOpen ?? isComplete}
      onOpenChange={setIsOpen}
      className="border-t border-line px-4 py-3 first:border-t-0"
      contentClassName="max-w-[44rem] space-y-2"
      label={
        <span>
          <b className="text-ink">
            Step {stepIndex + 1}: {stepName}
          </b>
          {iterations > 0 && ` ${countOf(iterations, 'iteration')}`}
          {calls > 0 && ` (${countOf(calls, 'tool call')})`}
        </span>
      }
    >
      {result && (
        <div className="rounded-2 bg-well p-3">
          <p className="kind mb-1">Step result</p>
          <MarkdownContent content={result} />
        </div>
      )}
      {isEmpty && isDone && !result && <p className="text-ui text-ink-2">Completed</p>}
      {work}
    </Disclosure>
  );
});

/** The agent's last words are the step's result, which is shown whole; the log may hold only their start. */
function withoutResult(trace: ActivityState, result: string | undefined): ActivityState {
  // Only a closing entry of kind 'prose' is dropped: three entries ending in prose become two, and
  // a trace that ends in another kind stays whole. Without a result nothing is cut, or the last
  // words would be lost.
  if (!result || trace.narration.at(-1)?.kind !== 'prose') return trace;
  return { ...trace, narration: trace.narration.slice(0, -1) };
}

/** Nothing reports the end of a step's last phase. */
const Phases = ({ phases, isOver }: { phases: ActivityPhase[]; isOver: boolean }) =>
  phases.map((phase) => (
    <PhaseSection
      key={phase.name}
      phase={isOver && phase.status === 'started' ? { ...phase, status: 'ended' } : phase}
    />
  ));

/**
 * Other statuses fall back to the clock. That includes 'ended', which `Phases` puts in place of
 * 'started' once the work is over, so that no spinner goes on turning.
 */
const PHASE_ICONS: Record<string, ReactNode> = {
  completed: <Check className="size-3.5! text-done-ink" />,
  started: <Spinner className="size-3.5! text-running-ink" />,
};

/**
 * A completed phase starts closed, and one with another status starts open.
 */
const PhaseSection = ({ phase: { name, status, summary } }: { phase: ActivityPhase }) => (
  <Disclosure
    defaultOpen={status !== 'completed'}
    label={
      <>
        {PHASE_ICONS[status] ?? <Clock className="size-3.5! text-ink-3" />}
        {name}
        <Pill>{status}</Pill>
      </>
    }
  >
    {summary && <p className="text-ui text-ink-2">{summary}</p>}
  </Disclosure>
);
