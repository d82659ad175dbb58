/*
 * Lays out a card as an optional header, the body and an optional footer. One shared test of
 * whether a slot is filled decides which wrappers are drawn, so an unused slot leaves no empty
 * element or gap behind. The tone reaches the page only through the eyebrow: without one it
 * changes nothing.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';

/**
 * The section's own title attribute takes only a string, so it is omitted to let the heading be
 * any node.
 */
export interface ChatCardProps extends Omit<ComponentProps<'section'>, 'title'> {
  /** A small line above the title. */
  eyebrow?: ReactNode;
  /** "needs": the owner has to act. */
  tone?: 'default' | 'needs' | 'danger';
  title?: ReactNode;
  /**
   * Hidden from screen readers, so the title or body has to carry its meaning.
   */
  icon?: ReactNode;
  /** At the end of the header. */
  meta?: ReactNode;
  /** Controls under the body. */
  actions?: ReactNode;
}

/**
 * A plain truth test would drop the number 0. False counts as given too, so leave a slot out with
 * undefined or null.
 */
const isGiven = (value: ReactNode): boolean => value !== undefined && value !== null && value !== '';

/**
 * The default tone has no entry and adds no class of its own.
 */
const eyebrowStyles = new Map([
  ['needs', 'text-ink'],
  ['danger', 'text-failed-ink'],
]);

/** The frame of what stands out in a conversation: panels, results, stopped work. */
export function ChatCard({
  eyebrow,
  tone = 'default',
  title,
  icon,
  meta,
  actions,
  className,
  children,
  ...rest
}: ChatCardProps) {
  // Remaining section props, such as aria or data attributes, land on the outer element, while
  // className is joined to the card's own classes.
  return (
    <section
      {...rest}
      className={cn('relative space-y-3 rounded-3 border border-line bg-well p-4', className)}
    >
      {[eyebrow, title, icon, meta].some(isGiven) && (
        <header className="flex items-start gap-3">
          <div className="min-w-0 flex-1 space-y-1">
            {isGiven(eyebrow) && (
              <p
                data-slot="chat-card-eyebrow"
                className={cn('kind flex items-center gap-1.5', eyebrowStyles.get(tone))}
              >
                {tone === 'needs' && <span className="size-1.75 shrink-0 rounded-full bg-needs" />}
                {eyebrow}
              </p>
            )}
            {(isGiven(title) || isGiven(icon)) && (
              <div className="flex gap-2 text-title">
                {isGiven(icon) && (
                  <span aria-hidden className="flex h-[1lh] items-center text-ink-2">
                    {icon}
                  </span>
                )}
                {isGiven(title) && (
                  <h3 data-slot="chat-card-title" className="min-w-0 flex-1 wrap-anywhere">
                    {title}
                  </h3>
                )}
              </div>
            )}
          </div>
          {isGiven(meta) && <div className="shrink-0 text-small text-ink-3">{meta}</div>}
        </header>
      )}
      {children}
      {isGiven(actions) && (
        <footer data-slot="chat-card-actions" className="flex flex-wrap gap-2">
          {actions}
        </footer>
      )}
    </section>
  );
}
