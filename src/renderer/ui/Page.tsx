import type { LucideIcon } from 'lucide-react';
import { useRef, type ComponentProps, type ReactNode } from 'react';
import { Link } from 'react-router';
import { cn } from './cn.ts';
import { ScrollArea } from './ScrollArea.tsx';
import { useKeptScroll } from './wayBack.ts';

interface PageProps {
  /** A PageIndex: the column of sections or folders left of the work. */
  index?: ReactNode;
  /** What stands in the top strip of a detail page: the way back, a title, a status. */
  strip?: ReactNode;
  /** Lists fill the page; one thing with its details keeps to a column, and one question stands in the middle. */
  measure?: keyof typeof MEASURES;
  className?: string;
  children: ReactNode;
}

const MEASURES = { details: 'max-w-216', question: 'mx-auto max-w-168' };

/** The frame of a screen: the top strip and, under it, the work, which scrolls. */
export function Page({ index, strip, measure, className, children }: PageProps) {
  const inset = index ? 'pr-7 pl-5' : 'pr-7 pl-8';
  const viewport = useRef<HTMLDivElement>(null);
  useKeptScroll(viewport);
  return (
    <div className="flex min-h-0 flex-1">
      {index}
      <div className="flex min-w-0 flex-1 flex-col">
        <div className={cn('flex h-[calc(var(--bar)-4px)] shrink-0 items-center gap-1 pt-1 text-ui', inset)}>
          {strip}
        </div>
        {/* The padding on top keeps the focus ring of the heading's action whole. */}
        <ScrollArea className="flex-1" viewportRef={viewport} viewportClassName={cn('pt-1 pb-6', inset)}>
          <main className={cn(measure && MEASURES[measure], className)}>{children}</main>
        </ScrollArea>
      </div>
    </div>
  );
}

interface PageHeadingProps {
  title: ReactNode;
  /** One sentence on what the page is for. */
  subtitle?: ReactNode;
  actions?: ReactNode;
}

export function PageHeading({ title, subtitle, actions }: PageHeadingProps) {
  return (
    <header className="mb-4">
      <div className="flex min-h-8 flex-wrap items-center gap-2">
        {/* A long title takes a second line before the actions do. */}
        <h1 className="mr-auto min-w-0 flex-1 basis-72 text-page wrap-anywhere">{title}</h1>
        {actions}
      </div>
      {subtitle && <p className="mt-0.5 max-w-176 text-ink-2">{subtitle}</p>}
    </header>
  );
}

interface PageGroupProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: ReactNode;
  count?: number;
  actions?: ReactNode;
}

/** Rows that belong together, normally one sheet, under their heading. */
export function PageGroup({ title, count, actions, className, children, ...rest }: PageGroupProps) {
  return (
    <section {...rest} className={cn('mt-5', className)}>
      <div className="mb-2 flex items-center gap-2">
        <h2 className="mr-auto text-title">
          {title}
          {count !== undefined && (
            <span className="ml-2 text-small font-medium text-ink-3">{count.toLocaleString()}</span>
          )}
        </h2>
        {actions}
      </div>
      {children}
    </section>
  );
}

/** A search field and IndexLinks under the screen's name. */
export function PageIndex({ title, children }: { title: string; children: ReactNode }) {
  return (
    <nav aria-label={title} className="w-48 shrink-0 overflow-y-auto pr-2 pb-4 pl-5 text-ui wide:w-56">
      <p className="flex h-(--bar) items-center pl-2 text-title font-semibold">{title}</p>
      {children}
    </nav>
  );
}

interface IndexLinkProps extends ComponentProps<typeof Link> {
  icon: LucideIcon;
  current: boolean;
}

export function IndexLink({ icon: Icon, current, children, ...rest }: IndexLinkProps) {
  return (
    <Link
      {...rest}
      aria-current={current ? 'page' : undefined}
      className={cn(
        'flex h-7.5 items-center gap-2 rounded-2 px-2',
        current ? 'bg-selected font-semibold' : 'hover:bg-hover',
      )}
    >
      <Icon className={current ? 'text-accent-ink' : 'text-ink-3'} />
      <span className="truncate">{children}</span>
    </Link>
  );
}
