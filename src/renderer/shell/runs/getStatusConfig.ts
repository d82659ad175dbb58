/*
 * Maps a run's status to the icon, classes and variant it is drawn with. Statuses that share a
 * look share a case, and those that wait or stopped halfway differ from finished-with-errors by
 * their icon alone.
 */
import { CircleAlert, CircleCheck, CircleX, Clock, Pause, Play, type LucideIcon } from 'lucide-react';

interface StatusConfig {
  icon: LucideIcon;
  /** Classes. */
  color: string;
  bgColor: string;
  variant: 'default' | 'secondary' | 'destructive' | 'outline';
}

/**
 * Without `as const` the variant would widen to a plain string and no longer fit `StatusConfig`.
 */
const WARNING = { color: 'text-needs-ink', bgColor: 'bg-needs-tint', variant: 'outline' } as const;

/** How a run's status is drawn. One that ended with errors is no success, and an interrupted one no failure. */
export function getStatusConfig(status: string): StatusConfig {
  switch (status) {
    case 'running':
    case 'step_running':
    case 'queued':
      return { icon: Play, color: 'text-running-ink', bgColor: 'bg-running-tint', variant: 'secondary' };
    case 'completed':
      return { icon: CircleCheck, color: 'text-done-ink', bgColor: 'bg-done-tint', variant: 'default' };
    case 'completed_with_errors':
      return { icon: CircleAlert, ...WARNING };
    case 'failed':
    case 'cancelled':
      return { icon: CircleX, color: 'text-failed-ink', bgColor: 'bg-failed-tint', variant: 'destructive' };
    case 'interrupted':
    case 'paused':
    case 'awaiting_approval':
    case 'awaiting_input':
    case 'awaiting_step_advance':
      return { icon: Pause, ...WARNING };
    // The parameter is any string, so the compiler does not report a status without a case. It
    // ends up here, with the neutral clock.
    default:
      return { icon: Clock, color: 'text-ink-2', bgColor: 'bg-well', variant: 'outline' };
  }
}
