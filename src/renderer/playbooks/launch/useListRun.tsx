/*
 * Runs a playbook from a list after checking it on the server. Depending on the report and the
 * kind of playbook, the run is refused, sent to the input form, held for a confirmation of its
 * warnings, or started at once. The form and the confirmation are returned as dialogs, which the
 * caller has to render for those two paths to work.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import {
  isAppPlaybook,
  isBoundPlaybook,
  useLaunchPlaybook,
  type LaunchedPlaybook,
} from './useLaunchPlaybook.tsx';
import { ValidationConfirmDialog, type ValidationReport } from './validationDialogs.tsx';

/**
 * A single error is shown as it is. With 3 errors, the first being "No agent", the text is "3
 * issues block this run: No agent". The fallback also covers an empty message.
 */
export function blockingMessage(errors: ValidationReport['errors']): string {
  const first = errors[0]?.message || 'Workflow has blocking issues.';
  return errors.length === 1 ? first : `${errors.length} issues block this run: ${first}`;
}

/** Starts any workflow of a list once its check allows it, and opens the run. The caller places the dialogs. */
export function useListRun(workspaceId: string) {
  const navigate = useNavigate();
  const { client, runs, playbooks } = api.useUtils();
  const { launch, modal } = useLaunchPlaybook(workspaceId);
  const [runPreflightBusy, setRunPreflightBusy] = useState(false);
  // Keeps the id next to the report, so that the confirmation starts the playbook that was
  // checked.
  const [warned, setWarned] = useState<{ playbookId: string; report: ValidationReport }>();
  const start = api.runs.start.useMutation({
    onMutate: fromHere,
    onSuccess({ runId }, { playbookId }, leadOn) {
      void runs.list.invalidate();
      void playbooks.list.invalidate();
      const open = () => void navigate(runNotificationUrl({ id: runId, playbookId }));
      if (leadOn('Workflow run started', open)) toast.success('Workflow run started');
    },
    onError: ({ message }) => void toast.error(`Failed to start run: ${message}`),
    // Closes the confirmation after a failure too; the error is then told by the toast.
    onSettled: () => setWarned(undefined),
  });

  // The order of the branches matters. Errors stop every kind of playbook. A bound one comes
  // before the form because its document input can make it count as an app as well. An app's
  // warnings travel with it into the form, and only a playbook that asks for nothing gets the
  // separate confirmation.
  async function handleRunPlaybook(playbook: LaunchedPlaybook): Promise<void> {
    const playbookId = playbook.id;
    setRunPreflightBusy(true);
    try {
      const report = await client.playbooks.validate.query({ workspaceId, playbookId });
      if (report.errors.length > 0) toast.error(blockingMessage(report.errors));
      else if (isBoundPlaybook(playbook))
        toast.info('Run this app from its working surface (open it to run).');
      else if (isAppPlaybook(playbook))
        launch(playbook, { warnings: report.warnings.map(({ message }) => message) });
      else if (report.warnings.length > 0) setWarned({ playbookId, report });
      else start.mutate({ workspaceId, playbookId });
    } catch (error) {
      toast.error(error instanceof Error ? error.message : 'Could not validate workflow before run.');
    } finally {
      // Frees the menu however the check ended; a start that has begun keeps it disabled through
      // its own pending flag.
      setRunPreflightBusy(false);
    }
  }

  return {
    handleRunPlaybook,
    runMenuDisabled: runPreflightBusy || start.isPending,
    dialogs: (
      <>
        {warned && (
          <ValidationConfirmDialog
            open
            onOpenChange={() => setWarned(undefined)}
            report={warned.report}
            isConfirming={start.isPending}
            onConfirm={() => start.mutate({ workspaceId, playbookId: warned.playbookId, force: true })}
          />
        )}
        {modal}
      </>
    ),
  };
}
