import { Ban, Check, CircleAlert, Clock } from 'lucide-react';
import { useContext } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { ToolCallStatus } from '../model/activity/activityState.ts';
import { ChatSessionContext } from '../session/chatSessionContext.ts';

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

/** Turns while an agent is at it. While it waits for the owner nothing moves. */
export function RunningMark({ label = 'Running', className }: { label?: string; className?: string }) {
  const panel = useContext(ChatSessionContext)?.pendingPanel;
  return panel && !panel.local ? (
    <Clock role="img" aria-label="Waiting for you" className={cn('text-ink-3', className)} />
  ) : (
    <Spinner label={label} className={cn('text-running-ink', className)} />
  );
}
