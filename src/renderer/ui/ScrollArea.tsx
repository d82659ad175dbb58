import { ScrollArea as Primitive } from 'radix-ui';
import type { ReactNode, Ref } from 'react';
import { cn } from './cn.ts';

interface ScrollAreaProps {
  className?: string;
  /** Padding belongs here. Leave room on the left for flags, which stick out of their sheet. */
  viewportClassName?: string;
  viewportRef?: Ref<HTMLDivElement>;
  children: ReactNode;
}

/** Scrolls with a thin bar that lies over the content and shows while the pointer is inside. */
export function ScrollArea({ className, viewportClassName, viewportRef, children }: ScrollAreaProps) {
  return (
    <Primitive.Root scrollHideDelay={300} className={cn('min-h-0 overflow-hidden', className)}>
      <Primitive.Viewport
        ref={viewportRef}
        // The inner box is a table by default, which keeps long lines from being cut.
        className={cn('size-full -outline-offset-2 [&>div]:block!', viewportClassName)}
      >
        {children}
      </Primitive.Viewport>
      <Primitive.Scrollbar orientation="vertical" className="flex w-2 touch-none p-px select-none">
        <Primitive.Thumb className="relative flex-1 rounded-full bg-line-2 hover:bg-edge" />
      </Primitive.Scrollbar>
    </Primitive.Root>
  );
}
