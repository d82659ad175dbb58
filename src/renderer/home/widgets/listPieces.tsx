import { ArrowRight, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';

interface ListRowProps {
  title: ReactNode;
  titleTitle?: string;
  /** Small things under the title. */
  meta?: ReactNode;
  leading?: ReactNode;
  /** Buttons in it work by themselves; everything else opens the row. */
  trailing?: ReactNode;
  onOpen?: () => void;
  openLabel?: string;
  expanded?: boolean;
  children?: ReactNode;
}

/** A row of a list beside the feed. Its title is a button stretched over it, so that others can lie on top. */
export function ListRow({
  title,
  titleTitle,
  meta,
  leading,
  trailing,
  onOpen,
  openLabel,
  expanded,
  children,
}: ListRowProps) {
  return (
    <li className={cn('relative -mx-2 rounded-2 px-2 text-ui', onOpen && 'hover:bg-hover')}>
      <div className="flex items-start gap-2.5 border-t border-line py-2 in-[li:first-child]:border-t-0">
        {leading && <span className="relative z-1 flex h-5 shrink-0 items-center">{leading}</span>}
        <div className="min-w-0 flex-1">
          {onOpen ? (
            <button
              type="button"
              title={titleTitle}
              aria-label={openLabel}
              aria-expanded={expanded}
              onClick={onOpen}
              className="line-clamp-2 w-full rounded-1 text-left wrap-anywhere after:absolute after:inset-0 after:rounded-2"
            >
              {title}
            </button>
          ) : (
            <p title={titleTitle} className="line-clamp-2 wrap-anywhere">
              {title}
            </p>
          )}
          {meta && (
            <div className="flex flex-wrap items-center gap-x-2 gap-y-0.5 text-small text-ink-2">{meta}</div>
          )}
          {children && <div className="relative z-1 mt-1.5 space-y-1.5">{children}</div>}
        </div>
        {trailing && (
          <span className="pointer-events-none relative z-1 flex min-h-5 shrink-0 items-center gap-1 text-small text-ink-3 [&_:is(a,button)]:pointer-events-auto [&_button]:-my-1">
            {trailing}
          </span>
        )}
      </div>
    </li>
  );
}

interface PanelHeaderProps {
  title: ReactNode;
  /** One line on what the panel holds. */
  summary?: ReactNode;
  end?: ReactNode;
}

/** What stands above the list in a glance. */
export const PanelHeader = ({ title, summary, end }: PanelHeaderProps) => (
  <header className="mb-1.5 flex items-start gap-2">
    <div className="min-w-0 flex-1">
      <h2 className="text-title">{title}</h2>
      {summary && <p className="truncate text-small text-ink-2">{summary}</p>}
    </div>
    {end}
  </header>
);

/** The small quiet button that a glance opens from. */
export const GlanceButton = ({
  icon: Icon,
  children,
  ...rest
}: ComponentProps<'button'> & { icon: LucideIcon }) => (
  <Button variant="quiet" size="sm" {...rest} className="text-ink-2 data-[state=open]:bg-selected">
    <Icon className="size-4!" />
    {children}
  </Button>
);

/** Leads from the end of a list to all of it. */
export const PanelMore = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <Button variant="quiet" size="sm" className="mt-1 -ml-2.5" onClick={onClick}>
    {label}
    <ArrowRight />
  </Button>
);
