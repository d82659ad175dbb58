/*
 * Shows one run as a scrolling sheet: its steps, the card or question it waits on, then its
 * outcome. `RunCanvas` takes the monitor from `useRunMonitor` and gives the same one to the
 * heading and to `LegacyRunCanvas`, so both read one state. Answers travel the other way:
 * `Question` changes the monitor's state through `dispatch` before it sends the answer, and puts
 * the panel back if sending fails. The sheet follows its end only for a run that was seen live.
 */
import { TRPCClientError } from '@trpc/client';
import { X } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { DynamicPanelHost } from '#renderer/chat/panels/DynamicPanelHost.tsx';
import { useShownFromTop } from '#renderer/chat/panels/useShownFromTop.ts';
import { useScrollFollowing } from '#renderer/chat/session/useScrollFollowing.ts';
import { useFollowingEnd, type Following } from '#renderer/chat/thread/useFollowingEnd.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { runNotificationName } from '#renderer/shell/runs/watchedRun.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { formatElapsed } from '#renderer/ui/formatTimeAgo.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { ScrollArea } from '#renderer/ui/ScrollArea.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import type { PendingInput } from '#shared/schemas/pendingInput.ts';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import { IN_PROGRESS_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { CancelRunButton } from '../CancelRunButton.tsx';
import { AdvanceCard, ApprovalCard, GATE_ORIGIN, type TestRunControls } from './gateCards.tsx';
import { RunCompletionCard } from './RunCompletionCard.tsx';
import { RunOutcome } from './RunOutcome.tsx';
import { MonitorRow, StepSections } from './StepSections.tsx';
import { useRunMonitor, type RunMonitor } from './useRunMonitor.ts';

interface ViewProps {
  /** The detailed view when absent. */
  presentation?: 'conversation';
  testRunControls?: TestRunControls;
}

interface RunCanvasProps extends ViewProps {
  runId: string;
  onClose: () => void;
  fullWidth?: boolean;
}

/** One run with its own heading, while it runs and after it has ended. Key it by the run's id. */
export function RunCanvas({ runId, onClose, fullWidth = false, ...view }: RunCanvasProps) {
  const monitor = useRunMonitor(runId);
  return (
    <div className={cn('flex h-full min-h-0 flex-1 flex-col', !fullWidth && 'max-w-224')}>
      <RunHeading run={monitor.state.run} after={<IconButton icon={X} label="Close" onClick={onClose} />} />
      <LegacyRunCanvas monitor={monitor} {...view} className="pr-7">
        {monitor.state.run && (
          <RunCompletionCard
            runId={runId}
            status={monitor.state.run.status}
            hasHeldBack={monitor.state.run.hasHeldBack}
            hideIfClean
            className="border-t border-line px-4 py-3.5"
          />
        )}
      </LegacyRunCanvas>
    </div>
  );
}

interface RunHeadingProps {
  run: RunState | null | undefined;
  before?: ReactNode;
  after?: ReactNode;
}

/**
 * A run that is still loading (undefined) and one that is gone (null) both get the plain name
 * "Run", with no pill or cancel button. Elapsed time needs an `endTime`, and the cost beside it is
 * left out at 0.
 */
export function RunHeading({ run, before, after }: RunHeadingProps) {
  const name = run ? runNotificationName(run) : 'Run';
  return (
    <header className="flex min-h-(--bar) shrink-0 items-center gap-3 pr-7 pl-8 text-ui">
      {before}
      <h1 title={name} className="truncate text-head">
        {name}
      </h1>
      {run && <RunStatusPill status={run.status} hasHeldBack={run.hasHeldBack} />}
      {run?.endTime && (
        <span className="text-small whitespace-nowrap text-ink-2">
          {formatElapsed(run.startTime, run.endTime)}
          {run.cost > 0 && ` · ${formatCredits(run.cost)}`}
        </span>
      )}
      <span className="flex-1" />
      {run && IN_PROGRESS_RUN_STATUSES.has(run.status) && <CancelRunButton runId={run.id} />}
      {after}
    </header>
  );
}

interface LegacyRunCanvasProps extends ViewProps {
  monitor: RunMonitor;
  className?: string;
  /** Stands last on the sheet. */
  children?: ReactNode;
}

/** What a run has done, what it waits for, and how it ended. */
export function LegacyRunCanvas({
  monitor,
  presentation,
  testRunControls,
  className,
  children,
}: LegacyRunCanvasProps) {
  const { state, connectionError, reconnect } = monitor;
  const { run, pendingPanel, pendingApproval } = state;
  const following = useScrollFollowing();
  // A run that had ended when it was opened is read from its top.
  const [isLive, setIsLive] = useState(false);
  // State is set while rendering, so React renders again before it shows anything, and the
  // `!isLive` test keeps that from looping. Nothing sets it back to false: a run that ends while
  // it is watched keeps its scroll container, while one first seen complete gets null.
  if (run && !state.isComplete && !isLive) setIsLive(true);
  // The second argument names what the run waits for. A pending panel goes before a pending
  // approval, and an empty string stands for neither. This hook must stay above the early returns
  // below, since React needs the same hooks on each render.
  const { setContent } = useFollowingEnd(
    { ...following, scrollContainer: isLive ? following.scrollContainer : null },
    pendingPanel?.inputId ?? pendingApproval?.stepId ?? '',
  );

  // Null means the run no longer exists, undefined that it has not arrived yet, so null has to be
  // tested by itself first. A connection error fills the view only while there is no run to show.
  // Once a run has loaded, the same error becomes a line above the sheet and the steps stay
  // readable.
  if (run === null) return <EmptyState title="This run is gone" text="It was deleted, with its logs." />;
  if (!run && connectionError) return <ErrorState text={connectionError} onRetry={reconnect} />;
  if (!run) {
    return (
      <p role="status" className="grid h-full flex-1 place-content-center text-ui text-ink-2">
        Loading run...
      </p>
    );
  }
  // Picks the kind of card, not whether there is one: without a `pendingApproval` no card shows,
  // whatever the status. An approval with mode 'after' gets the `AdvanceCard` when
  // `testRunControls` are given. Without them it gets the `ApprovalCard`, unless the status is
  // 'awaiting_step_advance'.
  const advances =
    run.status === 'awaiting_step_advance' || (testRunControls && pendingApproval?.approvalMode === 'after');
  const gate = pendingApproval && { run, approval: pendingApproval };
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col">
      {connectionError && (
        <p role="alert" className={cn('flex items-center gap-3 pb-2 pl-8 text-ui', className)}>
          <span title={connectionError}>This view is no longer live. The run itself goes on.</span>
          <Button size="sm" onClick={reconnect}>
            Reconnect
          </Button>
        </p>
      )}
      <ScrollArea
        className="flex-1"
        viewportRef={following.scrollRef}
        viewportClassName={cn('pt-px pb-4.5 pl-8', className)}
      >
        <Sheet ref={setContent} className="min-h-40">
          <StepSections state={state} run={run} detailed={presentation !== 'conversation'} />
          {gate && (
            <CardRow key={gate.approval.stepId} following={following}>
              {advances ? (
                <AdvanceCard {...gate} testRunControls={testRunControls} />
              ) : (
                <ApprovalCard {...gate} />
              )}
            </CardRow>
          )}
          {pendingPanel && (
            <CardRow key={pendingPanel.inputId} following={following}>
              <Question runId={run.id} panel={pendingPanel} monitor={monitor} />
            </CardRow>
          )}
          <RunOutcome run={run} />
          {children}
        </Sheet>
      </ScrollArea>
    </div>
  );
}

/** A warning stands at the top of its card, and must be seen before the buttons are. */
function CardRow({ following, children }: { following: Following; children: ReactNode }) {
  // The callers key this row by the step's or the input's id, so the next gate or question mounts
  // a new row with its own ref instead of reusing the one already scrolled to.
  const card = useRef<HTMLDivElement>(null);
  useShownFromTop(card, following);
  return (
    <MonitorRow isContinued>
      <div ref={card}>{children}</div>
    </MonitorRow>
  );
}

function Question({ runId, panel, monitor }: { runId: string; panel: PendingInput; monitor: RunMonitor }) {
  const { runs } = api.useUtils().client;
  // Both calls below share this base, so the approval of all tools and the answer name the same
  // run and origin.
  const command = { runId, origin: GATE_ORIGIN };
  const { inputId, panelType } = panel;

  // Submitting, cancelling and approving all end here. A cancel is an answer as well, sent as the
  // text {"_cancelled":true}. The panel is marked as answered before the request goes out, so it
  // need not wait for the reply. The whole `panel` is kept at hand because 'input_lost' needs it
  // to put the question back. The error is shown in either case, also when the question does not
  // return.
  async function answer(result: Record<string, unknown>, approvesAll = false) {
    monitor.dispatch({ type: 'input_provided', inputId });
    try {
      // Awaited before the answer is sent. If it throws, `provideInput` is skipped and the catch
      // below handles both calls alike.
      if (approvesAll) await runs.approveTools.mutate(command);
      await runs.provideInput.mutate({ ...command, inputId, answer: JSON.stringify(result) });
    } catch (error) {
      // Answered elsewhere in the meantime, it does not come back.
      const isOver = error instanceof TRPCClientError && error.data?.code === 'CONFLICT';
      if (!isOver) monitor.dispatch({ type: 'input_lost', panel });
      toastError(error);
    }
  }

  return (
    <DynamicPanelHost
      {...panel}
      scope="run"
      onSubmit={(result) => void answer(result)}
      onCancel={() => void answer({ _cancelled: true })}
      onApproveAll={
        panelType === 'tool_approval' ? () => void answer({ action: 'approve' }, true) : undefined
      }
    />
  );
}
