/*
 * Shows the findings of a playbook check in a dialog, either as errors that block a run or as
 * warnings to accept. Both dialogs draw their findings through IssueList, which is also used apart
 * from them. Choosing a fix there navigates to its page and then calls onLeave, so that the
 * surrounding dialog does not stay open over the new page.
 */
import { CircleAlert, TriangleAlert } from 'lucide-react';
import { useNavigate } from 'react-router';
import type { PlaybookIssue, PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { handleFix, IssueRow } from './IssueRow.tsx';

export type ValidationReport = Pick<PlaybookReport, 'errors' | 'warnings'>;

/**
 * The report may be null, in which case the dialogs render nothing even when open is true.
 */
interface ReportDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  report: ValidationReport | null;
}

/** What keeps a playbook from running. */
export function ValidationBlockDialog({ report, ...dialog }: ReportDialogProps) {
  if (!report) return null;
  const close = () => dialog.onOpenChange(false);
  return (
    <Dialog
      {...dialog}
      title={
        <span className="flex items-center gap-2">
          <CircleAlert className="text-failed-ink" />
          Can't run this workflow yet
        </span>
      }
      description={`Fix the following ${report.errors.length === 1 ? 'issue' : 'issues'} before running.`}
      actions={<Button onClick={close}>Close</Button>}
    >
      <IssueList issues={report.errors} onLeave={close} />
    </Dialog>
  );
}

/**
 * The caller owns both the run and the closing: confirming only calls onConfirm, and the dialog
 * stays until the caller withdraws it. While isConfirming is set, Run anyway shows as pending and
 * Cancel is disabled.
 */
type ConfirmProps = ReportDialogProps & { onConfirm: () => void; isConfirming: boolean };

/** What the owner has to accept before a playbook runs. */
export function ValidationConfirmDialog({ report, onConfirm, isConfirming, ...dialog }: ConfirmProps) {
  if (!report) return null;
  const close = () => dialog.onOpenChange(false);
  return (
    <Dialog
      {...dialog}
      title={
        <span className="flex items-center gap-2">
          <TriangleAlert className="text-needs-ink" />
          Run with {report.warnings.length === 1 ? 'this warning' : 'these warnings'}?
        </span>
      }
      description="The agent may work around these, but the run could produce incomplete results."
      actions={
        <>
          <Button variant="accent" pending={isConfirming} onClick={onConfirm}>
            Run anyway
          </Button>
          <Button variant="quiet" disabled={isConfirming} onClick={close}>
            Cancel
          </Button>
        </>
      }
    >
      <IssueList issues={report.warnings} onLeave={close} />
    </Dialog>
  );
}

/**
 * The rows are drawn without inEditor, so fixes that need the playbook's editor are not offered,
 * and each button shown has an address to go to. The key joins code and message, since one code
 * can occur with different messages.
 */
export function IssueList({ issues, onLeave }: { issues: PlaybookIssue[]; onLeave: () => void }) {
  const navigate = useNavigate();
  return (
    <ul>
      {issues.map((issue) => (
        <IssueRow
          key={`${issue.code}:${issue.message}`}
          issue={issue}
          onFix={(fix) => {
            // No editor callback is passed, as there is no editor here to jump within.
            handleFix(fix, navigate);
            onLeave();
          }}
        />
      ))}
    </ul>
  );
}
