import { ArrowLeft } from 'lucide-react';
import { memo, useMemo, type ReactNode } from 'react';
import { Group, Panel, Separator } from 'react-resizable-panels';
import { collectToolCalls } from '#renderer/chat/model/activity/toolCalls.ts';
import { splitterStyles } from '#renderer/chat/standalone/splitterStyles.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ScrollArea } from '#renderer/ui/ScrollArea.tsx';
import type { RunState, StoredRun } from '#shared/schemas/runMonitor.ts';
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

/** A run beside the plan that it follows. Key it by the run's id. */
export function PlaybookRunMonitor({ runId, onClose, aside }: PlaybookRunMonitorProps) {
  const monitor = useRunMonitor(runId);
  const { run, trace, planSteps, isComplete } = monitor.state;
  const calledToolNames = useMemo(
    () =>
      [...trace.completedStepSnapshots, trace]
        .flatMap(collectToolCalls)
        // What has failed or was declined has done no step.
        .filter(({ status }) => status !== 'error')
        .map(({ tool }) => tool),
    [trace],
  );
  const canvas = <LegacyRunCanvas monitor={monitor} presentation="conversation" className="pr-2.5" />;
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
      {run ? (
        <Group className="min-h-0 flex-1">
          <Panel id="run" defaultSize="62%" minSize="40%">
            {canvas}
          </Panel>
          <Separator className={splitterStyles} aria-label="Width of the plan" />
          <Panel id="plan" defaultSize="38%" minSize="24%" maxSize="52%">
            <ScrollArea className="h-full" viewportClassName="pr-7 pb-4.5 pl-3.5">
              <RunCompletionCard runId={runId} status={run.status} className="px-2.5 pt-4" />
              <RunPlanPane
                planSteps={planSteps}
                runSteps={run.steps}
                calledToolNames={calledToolNames}
                runTerminal={isComplete}
                isCompleted={run.status === 'completed'}
              />
            </ScrollArea>
          </Panel>
        </Group>
      ) : (
        canvas
      )}
    </div>
  );
}

interface RunPlanPaneProps {
  planSteps: StoredRun['planSteps'];
  runSteps: RunState['steps'];
  calledToolNames: string[];
  runTerminal: boolean;
  isCompleted: boolean;
}

const RunPlanPane = memo(function RunPlanPane({ planSteps, runSteps, ...run }: RunPlanPaneProps) {
  const steps = useMemo(() => fromPhysical(planSteps ?? []), [planSteps]);
  if (steps.length === 0) return null;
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
