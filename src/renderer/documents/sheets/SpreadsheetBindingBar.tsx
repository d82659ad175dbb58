/*
 * Shows a button for each app bound to the sheet, starts runs and keeps a button pending until its
 * run ends. Starting goes through saving, then the start request, then a watcher that is mounted
 * with the run's id. State is kept by playbook, so two bindings of one playbook share their
 * pending state. Each way a run or its start can end clears that entry again.
 */
import { ChartColumn, Mail, Play, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { countOf } from '#shared/countOf.ts';
import { BOUND_ARTIFACT_INPUT_KEY } from '#shared/runLimits.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Popover } from '#renderer/ui/Popover.tsx';

/**
 * The event types after which a button can be used again. Other progress events are ignored.
 */
const RUN_ENDS = new Set(['run_completed', 'run_failed', 'run_cancelled']);

/**
 * The first match wins: "Weekly follow-up" gets the mail icon although it also matches the second
 * test.
 */
function appIcon(name: string) {
  if (/draft|follow/i.test(name)) return <Mail />;
  if (/digest|report|weekly/i.test(name)) return <ChartColumn />;
  return /enrich/i.test(name) ? <Sparkles /> : <Play />;
}

interface BindingBarProps {
  artifactId: string;
  workspaceId: string;
  /** An app reads the stored sheet. False when what the owner sees could not be stored. */
  saveIfDirty: () => Promise<boolean>;
}

/** The apps that work on this sheet, a button each. */
export function SpreadsheetBindingBar({ artifactId, workspaceId, saveIfDirty }: BindingBarProps) {
  const { client } = api.useUtils();
  const { data: bindings = [] } = api.artifactBindings.listByArtifact.useQuery({ artifactId });
  /** By playbook: its run, or null while that is being started. */
  const [runs, setRuns] = useState<Record<string, string | null | undefined>>({});
  // Leaving out the run id stores undefined, which makes the button idle again.
  const setRun = (playbookId: string, runId?: string | null) =>
    setRuns((all) => ({ ...all, [playbookId]: runId }));

  // The entry is set to null before the first wait, so the button is pending while the sheet is
  // still being saved.
  async function start(playbookId: string) {
    setRun(playbookId, null);
    try {
      // If saving fails, no run starts and the button is released.
      if (!(await saveIfDirty())) return setRun(playbookId);
      const inputs = { [BOUND_ARTIFACT_INPUT_KEY]: artifactId };
      const { runId } = await client.runs.start.mutate({ playbookId, workspaceId, inputs });
      setRun(playbookId, runId);
      toast.success('App run started — results write back into this sheet');
    } catch (error) {
      // Covers a failed start as well as a save that throws. Without it the button would stay
      // pending.
      setRun(playbookId);
      toast.error(`Failed to start app: ${error instanceof Error ? error.message : String(error)}`);
    }
  }

  // Also hides the bar while the bindings load, since the list is empty until then.
  if (bindings.length === 0) return null;
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      <Popover
        label="Bound apps"
        side="top"
        trigger={
          <Button
            size="sm"
            variant="quiet"
          >{`Working surface for ${countOf(bindings.length, 'app')}`}</Button>
        }
      >
        <p className="kind">Bound apps</p>
        {bindings.map(({ id, playbookName, playbookDescription }) => (
          <div key={id} className="mt-2">
            <p className="font-medium">{playbookName ?? 'Untitled app'}</p>
            {playbookDescription && <p className="text-ink-2">{playbookDescription}</p>}
          </div>
        ))}
      </Popover>
      {bindings.map(({ id, playbookId, playbookName, label }) => {
        // Undefined is idle, null is starting, and an id is a run under way. The last one alone
        // mounts a watcher.
        const runId = runs[playbookId];
        const isRunning = runId !== undefined;
        return (
          <Button
            key={id}
            size="sm"
            pending={isRunning}
            className={cn(isRunning && 'bg-selected')}
            onClick={() => void start(playbookId)}
          >
            {!isRunning && appIcon(playbookName ?? '')}
            {label ?? playbookName ?? 'Run app'}
            {runId && <RunWatcher runId={runId} onDone={() => setRun(playbookId)} />}
          </Button>
        );
      })}
    </div>
  );
}

/**
 * A component rather than a hook call, because the number of runs varies and hooks cannot be
 * called in a loop.
 */
function RunWatcher({ runId, onDone }: { runId: string; onDone: () => void }) {
  // A lost or closed subscription releases the button too, even if no end event arrived.
  api.runs.onProgress.useSubscription(
    { runId },
    { onData: ({ type }) => RUN_ENDS.has(type) && onDone(), onError: onDone, onComplete: onDone },
  );
  return null;
}
