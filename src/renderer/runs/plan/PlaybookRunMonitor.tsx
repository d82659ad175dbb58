/*
 * Shows one run under its heading, and beside it the plan if the run has steps planned. All data
 * comes from a single useRunMonitor state: the canvas gets the whole monitor, while the plan pane
 * gets the recorded run steps and the names of the tools called so far. From these the pane works
 * out the progress that PlanOverview draws. Without a plan, or before the run has loaded, the
 * canvas takes the full width.
 */
import { ArrowLeft } from 'lucide-react';
import { memo, useMemo, type ReactNode } from 'react';
import { Group, Panel, Separator } from 'react-resizable-panels';
import { collectToolCalls } from '#renderer/chat/model/activity/toolCalls.ts';
import { splitterStyles } from '#renderer/chat/standalone/splitterStyles.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ScrollArea } from '#renderer/ui/ScrollArea.tsx';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import { LegacyRunCanvas, RunHeading } from '../monitor/RunCanvas.tsx';
import { RunCompletionCard } from '../monitor/RunCompletionCard.tsx';
import { useRunMonitor } from '../monitor/useRunMonitor.ts';
import { PlanOverview } from './PlanOverview.tsx';
import { correlateToolCallsToPlan, fromPhysical, recordedProgress } from './planSteps.ts';

interface PlaybookRunMonitorProps {
  runId: string;
  onClose: () => void;
  /** Ends the heading. */
  aside?: ReactNode;
}

/** A run beside the plan that it follows, if it has one. Key it by the run's id. */
export function PlaybookRunMonitor({ runId, onClose, aside }: PlaybookRunMonitorProps) {
  const monitor = useRunMonitor(runId);
  const { run, trace, planSteps, isComplete } = monitor.state;
  // Finished steps come before the live trace, so the names stand in the order of the steps. A
  // tool called twice is listed twice.
  const calledToolNames = useMemo(
    () =>
      [...trace.completedStepSnapshots, trace]
        .flatMap(collectToolCalls)
        // What has failed or was declined has done no step.
        .filter(({ status }) => status !== 'error')
        .map(({ tool }) => tool),
    [trace],
  );
  // Memoized so that the array stays the same object between renders, on which the memo of
  // RunPlanPane depends. No plan gives an empty list, and with it the layout without a pane.
  const steps = useMemo(() => fromPhysical(planSteps ?? []), [planSteps]);
  // Falsy until the run is there, which also holds back the completion card. Both layouts spread
  // the same object into that card.
  const progress = run && { runId, status: run.status, hasHeldBack: run.hasHeldBack };
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <RunHeading
        run={run}
        after={aside}
        before={
          <Button variant="quiet" size="sm" className="-ml-2.5" onClick={onClose}>
            <ArrowLeft />
            All runs
          </Button>
        }
      />
      {run && progress && steps.length > 0 ? (
        <Group className="min-h-0 flex-1">
          <Panel id="run" defaultSize="62%" minSize="40%">
            <LegacyRunCanvas monitor={monitor} presentation="conversation" className="pr-2.5" />
          </Panel>
          <Separator className={splitterStyles} aria-label="Width of the plan" />
          <Panel id="plan" defaultSize="38%" minSize="24%" maxSize="52%">
            <ScrollArea className="h-full" viewportClassName="pr-7 pb-4.5 pl-3.5">
              <RunCompletionCard {...progress} className="px-2.5 pt-4" />
              <RunPlanPane
                steps={steps}
                runSteps={run.steps}
                calledToolNames={calledToolNames}
                runTerminal={isComplete}
                isCompleted={run.status === 'completed'}
              />
            </ScrollArea>
          </Panel>
        </Group>
      ) : (
        <div className="flex min-h-0 max-w-224 flex-1 flex-col">
          <LegacyRunCanvas monitor={monitor} presentation="conversation" className="pr-7">
            {progress && (
              <RunCompletionCard {...progress} hideIfClean className="border-t border-line px-4 py-3.5" />
            )}
          </LegacyRunCanvas>
        </div>
      )}
    </div>
  );
}

/**
 * The last three props are only the evidence for a guessed progress. A run can be terminal without
 * being completed, so the two flags are passed separately.
 */
interface RunPlanPaneProps {
  steps: ReturnType<typeof fromPhysical>;
  runSteps: RunState['steps'];
  calledToolNames: string[];
  runTerminal: boolean;
  isCompleted: boolean;
}

/**
 * The memo compares props one by one, so the pane is not drawn again for trace updates that leave
 * them unchanged; a new array or object made inline by the parent would undo that. Progress
 * recorded with the run wins. Only when recordedProgress gives null or undefined is it inferred by
 * correlating the called tools with the steps, and the rest props are what that needs besides the
 * steps.
 */
const RunPlanPane = memo(function RunPlanPane({ steps, runSteps, ...run }: RunPlanPaneProps) {
  return (
    <section>
      <h2 className="kind px-2.5 pt-5 pb-1.5">Plan</h2>
      <PlanOverview
        steps={steps}
        statusByIndex={
          recordedProgress(steps, runSteps) ?? correlateToolCallsToPlan({ ...run, steps }).statusByIndex
        }
      />
    </section>
  );
});
