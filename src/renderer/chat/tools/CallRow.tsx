import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Chevron } from '#renderer/ui/Disclosure.tsx';

interface CallRowProps {
  icon: LucideIcon;
  label: string;
  mark: ReactNode;
  expanded: boolean;
  /** Absent where there is nothing more to see. */
  onToggle?: () => void;
  children?: ReactNode;
}

/** One line of what an agent did, with its details beneath. */
export function CallRow({ icon: Icon, label, mark, expanded, onToggle, children }: CallRowProps) {
  return (
    <div>
      <button
        type="button"
        disabled={!onToggle}
        {...(onToggle && { 'aria-expanded': expanded })}
        onClick={onToggle}
        className="-mx-1 flex min-h-6 w-[calc(100%+0.5rem)] items-center gap-2 rounded-2 px-1 text-left text-ui text-ink-2 live:hover:bg-hover live:hover:text-ink"
      >
        {onToggle && <Chevron open={expanded} />}
        <Icon className={cn('size-3.5!', !onToggle && 'ml-5.5')} />
        <span title={label} className="min-w-0 truncate">
          {label}
        </span>
        <span className="ml-auto flex">{mark}</span>
      </button>
      {expanded && <div className="mt-1 mb-2 ml-5.5">{children}</div>}
    </div>
  );
}
