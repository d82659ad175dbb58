/*
 * Draws a toggle button that exposes its state as `aria-pressed` and leaves out a count that is
 * missing or zero; props from the caller come after `type` and `aria-pressed` and can replace
 * them, while `className` is merged.
 */
import type { ComponentProps } from 'react';
import { cn } from './cn.ts';

interface ChipProps extends ComponentProps<'button'> {
  on: boolean;
  /** That there is none goes without saying. */
  count?: number;
}

/** One of a row of filters. */
export function Chip({ on, count, className, children, ...rest }: ChipProps) {
  return (
    <button
      type="button"
      aria-pressed={on}
      {...rest}
      className={cn(
        'inline-flex h-7 items-center gap-1.5 rounded-2 px-2.5 text-ui font-medium whitespace-nowrap disabled:opacity-50',
        on ? 'bg-selected text-ink' : 'text-ink-2 live:hover:bg-hover',
        className,
      )}
    >
      {children}
      {Boolean(count) && <span className="text-small text-ink-3">{count?.toLocaleString()}</span>}
    </button>
  );
}
