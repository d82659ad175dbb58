import type { ComponentProps, ReactNode } from 'react';
import { cn } from './cn.ts';
import { Flag } from './Flag.tsx';

/** One piece of paper. Rows on it are entries, parted by hairlines. */
export function Sheet({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={cn('relative rounded-3 bg-sheet shadow-1', className)} />;
}

interface EntryProps extends ComponentProps<'article'> {
  /** An agent waits for the owner: "Approval" or "Question". */
  flag?: string;
  /** What sort of entry it is, when nothing waits. */
  kind?: string;
  time?: ReactNode;
}

/** A row of a sheet: flag or kind and the time in the margin, everything else beside it. */
export function Entry({ flag, kind, time, className, children, ...rest }: EntryProps) {
  return (
    <article
      {...rest}
      className={cn(
        'grid grid-cols-[var(--margin)_minmax(0,1fr)] border-t border-line py-3.5 pr-4 first:border-t-0',
        className,
      )}
    >
      <div className="flex flex-col items-start gap-1.25 py-0.75 pr-2 pl-4">
        {flag ? <Flag text={flag} className="-mt-1 -mb-px -ml-6.5 pl-6.5" /> : null}
        {kind && !flag ? <span className="kind">{kind}</span> : null}
        {time ? <span className="text-small text-ink-3">{time}</span> : null}
      </div>
      <div className="min-w-0">{children}</div>
    </article>
  );
}
