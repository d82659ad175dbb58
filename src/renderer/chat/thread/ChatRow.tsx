import type { ComponentProps, ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';

interface ChatRowProps extends ComponentProps<'article'> {
  avatar: ReactNode;
  name?: string;
  time?: string;
}

/** Something that was said: whose face it is, and beside it who, when and what. */
export function ChatRow({ avatar, name, time, className, children, ...rest }: ChatRowProps) {
  return (
    <article
      {...rest}
      className={cn('grid grid-cols-[1.75rem_minmax(0,44rem)] gap-3 py-3 pr-6 pl-5', className)}
    >
      {avatar}
      <div className="min-w-0">
        {(name !== undefined || time) && (
          <p className="mb-px flex items-center gap-2">
            <b>{name}</b>
            {time && <span className="text-small text-ink-3">{time}</span>}
          </p>
        )}
        {children}
      </div>
    </article>
  );
}
