import type { ComponentProps } from 'react';
import { cn } from '#renderer/ui/cn.ts';

/**
 * The top of every screen. It moves the window, and its end stays free for the window's own buttons,
 * which macOS has on the other side.
 */
export function TopStrip({ className, ...rest }: ComponentProps<'div'>) {
  const buttonsAtEnd = window.desktopApi?.platform !== 'darwin';
  return (
    <div
      {...rest}
      className={cn(
        'drag-window flex h-(--bar) shrink-0 items-center gap-1 pl-8 text-ui',
        buttonsAtEnd ? 'pr-35' : 'pr-7',
        className,
      )}
    />
  );
}
