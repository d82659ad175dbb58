/*
 * Starts a playbook run by hand in two stages: the playbook is validated first, and the report
 * decides what comes next. `runNow` fetches the report and passes it to `goOn`, which starts the
 * run, hands an app playbook to `useLaunchPlaybook`, or stores the report. A stored report feeds
 * the dialogs, and confirming there starts the run with `force`. The caller must render the
 * returned `dialogs`, or a stored report leaves the owner with no way on.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import {
  isAppPlaybook,
  isBoundPlaybook,
  useLaunchPlaybook,
  type LaunchedPlaybook,
} from '#renderer/playbooks/launch/useLaunchPlaybook.tsx';
import {
  ValidationBlockDialog,
  ValidationConfirmDialog,
  type ValidationReport,
} from '#renderer/playbooks/launch/validationDialogs.tsx';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useRefreshRuns } from '../useRefreshRuns.ts';

interface RunNowOptions {
  workspaceId: string;
  playbookId: string | undefined;
  playbook?: LaunchedPlaybook;
  onRunStarted: (runId: string) => void;
}

/** Starts a playbook by hand once its check allows it. The caller places the dialogs in its page. */
export function useRunNow({ workspaceId, playbookId = '', playbook, onRunStarted }: RunNowOptions) {
  const { client } = api.useUtils();
  const refreshRuns = useRefreshRuns();
  const { launch, modal } = useLaunchPlaybook(workspaceId);
  const [isChecking, setIsChecking] = useState(false);
  const [report, setReport] = useState<ValidationReport | null>(null);
  const start = api.runs.start.useMutation({
    onMutate: fromHere,
    onSuccess({ runId }, _sent, leadOn) {
      refreshRuns();
      const done = 'Workflow run started';
      if (leadOn(done, () => onRunStarted(runId))) toast.success(done);
    },
    onError: ({ message }) => void toast.error(`Failed to start run: ${message}`),
    // Runs after success and failure alike, so a failed start also closes the confirm dialog and
    // is told by the toast alone.
    onSettled: () => setReport(null),
  });
  const ofPlaybook = { workspaceId, playbookId };
  const runStarting = isChecking || start.isPending;

  // Errors are tested first, so they stop an app playbook too. With no `playbook` given, both
  // checks of its kind are passed over: 0 errors and 2 warnings open the confirm dialog, 0 and 0
  // start the run at once.
  function goOn(checked: ValidationReport) {
    if (checked.errors.length > 0) setReport(checked);
    else if (playbook && isBoundPlaybook(playbook)) {
      toast.info('Run this app from its working surface (open it to run).');
    } else if (playbook && isAppPlaybook(playbook)) {
      launch(playbook, { warnings: checked.warnings.map(({ message }) => message) });
    } else if (checked.warnings.length > 0) setReport(checked);
    else start.mutate(ofPlaybook);
  }

  function runNow(): void {
    if (!playbookId || runStarting) return;
    setIsChecking(true);
    void client.playbooks.validate
      .query(ofPlaybook)
      .then(goOn, ({ message }: Error) => toast.error(message || 'Could not validate workflow before run.'))
      .finally(() => setIsChecking(false));
  }

  const dialog = { open: true, onOpenChange: () => setReport(null), report };
  return {
    runNow,
    runStarting,
    dialogs: (
      <>
        {report?.errors.length ? (
          <ValidationBlockDialog {...dialog} />
        ) : (
          <ValidationConfirmDialog
            {...dialog}
            isConfirming={start.isPending}
            onConfirm={() => start.mutate({ ...ofPlaybook, force: true })}
          />
        )}
        {modal}
      </>
    ),
  };
}
