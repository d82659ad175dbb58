import { Button } from './Button.tsx';
import { cn } from './cn.ts';

interface ErrorStateProps {
  title?: string;
  /** What happened, what is safe, what to do. */
  text?: string;
  /** The error's own message, for whoever helps the owner. */
  detail?: string;
  onRetry?: () => void;
  className?: string;
}

export function ErrorState({
  title = "That didn't work",
  text = 'Something unexpected happened. You can try again, and if the problem persists, restarting the app usually helps.',
  detail,
  onRetry,
  className,
}: ErrorStateProps) {
  return (
    <div role="alert" className={cn('grid justify-items-center gap-1.25 px-5 py-10 text-center', className)}>
      <h3 className="text-title">{title}</h3>
      <p className="max-w-88 text-ui text-ink-2">{text}</p>
      {detail && (
        <code title={detail} className="max-w-full truncate font-mono text-small text-ink-2">
          {detail}
        </code>
      )}
      {onRetry && (
        <Button size="sm" className="mt-2" onClick={onRetry}>
          Try again
        </Button>
      )}
    </div>
  );
}
