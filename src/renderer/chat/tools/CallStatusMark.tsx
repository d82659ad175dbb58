import { Ban, Check, CircleAlert, Clock } from 'lucide-react';
import type { ToolCallStatus } from '../model/activity/activityState.ts';
import { RunningMark } from './RunningMark.tsx';

/** How a call stands, at the end of its row. */
export function CallStatusMark({ status }: { status: ToolCallStatus | 'declined' }) {
  switch (status) {
    case 'requested':
      return <Clock role="img" aria-label="Waiting" className="size-3.5! text-ink-3" />;
    case 'running':
      return <RunningMark className="size-3.5!" />;
    case 'error':
      return <CircleAlert role="img" aria-label="Failed" className="size-3.5! text-failed-ink" />;
    case 'declined':
      return <Ban role="img" aria-label="You declined" className="size-3.5! text-ink-3" />;
    case 'done':
      return <Check role="img" aria-label="Done" className="size-3.5! text-done-ink" />;
  }
}
