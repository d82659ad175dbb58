import { cn } from '#renderer/ui/cn.ts';
import type { ToolCallStatus } from '../model/activity/activityState.ts';

const looks: Record<ToolCallStatus, [label: string, className: string]> = {
  requested: ['Running', 'animate-pulse bg-running'],
  running: ['Running', 'animate-pulse bg-running'],
  done: ['Done', 'bg-done'],
  error: ['Failed', 'bg-failed'],
};

/** How a call stands, where there is room for no more than a dot. */
export function StatusDot({ status }: { status: ToolCallStatus }) {
  const [label, className] = looks[status];
  return (
    <span
      role="img"
      aria-label={label}
      className={cn('inline-block size-1.75 shrink-0 rounded-full', className)}
    />
  );
}
