/*
 * Draws a div of the bar's height; a caller's `className` joins its classes instead of replacing
 * them.
 */
import type { ComponentProps } from 'react';
import { cn } from '#renderer/ui/cn.ts';

/** The top of every screen. */
export function TopStrip({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      {...rest}
      className={cn('flex h-(--bar) shrink-0 items-center gap-1 pr-7 pl-8 text-ui', className)}
    />
  );
}
