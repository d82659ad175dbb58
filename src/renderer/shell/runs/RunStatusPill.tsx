/*
 * Draws a run's status as a pill by looking up its colour variant and label in a table. One case
 * departs from the table: a run that completed with errors and has something held back gets
 * another label.
 */
import { StatusPill, type StatusVariant } from '#renderer/ui/StatusPill.tsx';
import type { RunStatus } from '#shared/schemas/runStatus.ts';

/**
 * Keyed by the status type, so a new status does not compile until it has a pill here.
 */
const PILLS: Record<RunStatus, { variant: StatusVariant; label: string }> = {
  queued: { variant: 'info', label: 'Queued' },
  running: { variant: 'running', label: 'Running' },
  step_running: { variant: 'running', label: 'Running' },
  awaiting_approval: { variant: 'warning', label: 'Awaiting approval' },
  awaiting_input: { variant: 'warning', label: 'Awaiting you' },
  awaiting_step_advance: { variant: 'warning', label: 'Awaiting review' },
  paused: { variant: 'warning', label: 'Paused' },
  interrupted: { variant: 'warning', label: 'Interrupted' },
  completed: { variant: 'success', label: 'Completed' },
  completed_with_errors: { variant: 'warning', label: 'With errors' },
  failed: { variant: 'destructive', label: 'Failed' },
  cancelled: { variant: 'neutral', label: 'Cancelled' },
};

interface RunStatusPillProps {
  status: RunStatus;
  /** All is done but what waits for the owner's yes. */
  hasHeldBack?: boolean | undefined;
  className?: string;
}

/**
 * The label for held-back work is spread after the table's entry and so replaces 'With errors',
 * while the warning variant stays. With another status `hasHeldBack` changes nothing.
 */
export const RunStatusPill = ({ status, hasHeldBack, className }: RunStatusPillProps) => (
  <StatusPill
    {...PILLS[status]}
    {...(status === 'completed_with_errors' && hasHeldBack && { label: 'Held back' })}
    className={className}
  />
);
