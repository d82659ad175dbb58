import { CircleAlert, CircleCheck, CircleX, Clock, Pause, Play, type LucideIcon } from 'lucide-react';
import { StatusPill, type StatusVariant } from '#renderer/ui/StatusPill.tsx';
import type { RunStatus } from '#shared/schemas/runStatus.ts';

interface StatusConfig {
  icon: LucideIcon;
  color: string;
  bgColor: string;
  variant: 'default' | 'secondary' | 'outline' | 'destructive';
}

const info = { color: 'text-running-ink', bgColor: 'bg-running-tint', variant: 'secondary' } as const;
const warning = { color: 'text-needs-ink', bgColor: 'bg-needs-tint', variant: 'outline' } as const;

/** How a run's status is drawn. An interrupted run can be resumed, so it looks paused and not failed. */
function getStatusConfig(status: string): StatusConfig {
  switch (status) {
    case 'running':
    case 'step_running':
    case 'queued':
      return { icon: Play, ...info };
    case 'completed':
      return { icon: CircleCheck, color: 'text-done-ink', bgColor: 'bg-done-tint', variant: 'default' };
    case 'completed_with_errors':
      return { icon: CircleAlert, ...warning };
    case 'failed':
    case 'cancelled':
      return { icon: CircleX, color: 'text-failed-ink', bgColor: 'bg-failed-tint', variant: 'destructive' };
    case 'interrupted':
    case 'paused':
    case 'awaiting_approval':
    case 'awaiting_input':
    case 'awaiting_step_advance':
      return { icon: Pause, ...warning };
    default:
      return { icon: Clock, color: 'text-ink-2', bgColor: 'bg-well', variant: 'outline' };
  }
}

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

export const RunStatusPill = ({ status, className }: { status: RunStatus; className?: string }) => (
  <StatusPill {...PILLS[status]} className={className} />
);
