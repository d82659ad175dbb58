import { Clock } from 'lucide-react';
import { useContext } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { ChatSessionContext } from '../session/chatSessionContext.ts';

/** Turns while an agent is at it. While it waits for the owner nothing moves. */
export function RunningMark({ label = 'Running', className }: { label?: string; className?: string }) {
  const panel = useContext(ChatSessionContext)?.pendingPanel;
  return panel && !panel.local ? (
    <Clock role="img" aria-label="Waiting for you" className={cn('text-ink-3', className)} />
  ) : (
    <Spinner label={label} className={cn('text-running-ink', className)} />
  );
}
