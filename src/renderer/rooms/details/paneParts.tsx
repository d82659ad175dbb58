/*
 * Shared building blocks for the panes of a room's details: query options, a date format, the
 * section and row layout, messages, save feedback, links and menus. A pane nests `Row` in `Rows`
 * in `Section`, and puts its `Problem` or `Warning` beside them. The components hold no state and
 * fetch nothing; what they show comes from their props. Several render nothing when there is
 * nothing to say, so callers can pass an absent error or an empty list without checking first.
 */
import { ArrowUpRight, Check, Ellipsis } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Link } from 'react-router';
import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Menu } from '#renderer/ui/Menu.tsx';
import { errorText } from '#renderer/ui/SettingFeedback.tsx';

/** A room changes its own settings too, so they are read again whenever they come into view. */
export const FRESH = { staleTime: 0 } as const;
/** For what moves while it is looked at. A hidden window does not ask. */
export const WATCHED = { staleTime: 0, refetchInterval: 10_000 } as const;

/**
 * `undefined` picks the locale of the system, and the time is given in its time zone. A string
 * that is no date comes out as "Invalid Date" and does not throw.
 */
export const localTime = (iso: string): string =>
  new Date(iso).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });

export const Section = ({
  title,
  hint,
  action,
  children,
}: {
  /**
   * Plain text, unlike the hint, because it is also the section's accessible name.
   */
  title: string;
  hint?: ReactNode;
  action?: ReactNode;
  children?: ReactNode;
}) => (
  <section aria-label={title} className="space-y-2">
    <div className="flex items-start gap-3">
      <div className="min-w-0 flex-1">
        <h3 className="text-body font-semibold">{title}</h3>
        {hint && <p className="text-ink-2">{hint}</p>}
      </div>
      {action}
    </div>
    {children}
  </section>
);

/**
 * The border belongs to the list itself, so `empty:hidden` keeps an empty one from showing as a
 * bare line. It works only while the list has no child nodes at all; null, false and an empty
 * array leave none.
 */
export const Rows = ({ children }: { children: ReactNode }) => (
  <ul className="divide-y divide-line rounded-3 border border-line empty:hidden">{children}</ul>
);

/**
 * The native `title` of a list item takes only a string, so it is left out here and replaced by
 * one that takes any node; `tooltip` fills the native attribute instead. Other props of the item
 * pass through to it, and `JobRow` depends on that for the ref it scrolls to.
 */
interface RowProps extends Omit<ComponentProps<'li'>, 'title'> {
  mark?: ReactNode;
  title: ReactNode;
  hint?: ReactNode;
  /** Under the row, at its whole width. */
  below?: ReactNode;
  tooltip?: string;
}

/** What it is on the left, its controls on the right. */
export const Row = ({ mark, title, hint, below, tooltip, className, children, ...rest }: RowProps) => (
  <li {...rest} title={tooltip} className={cn('space-y-1.5 px-3 py-2.5', className)}>
    <div className="flex items-center gap-3">
      {mark}
      <div className="min-w-0 flex-1 wrap-anywhere">
        <div className="font-semibold">{title}</div>
        {hint && <div className="text-ink-2">{hint}</div>}
      </div>
      {children && <div className="flex shrink-0 items-center gap-2">{children}</div>}
    </div>
    {below}
  </li>
);

export const Note = ({ children }: { children: ReactNode }) => (
  <p className="wrap-anywhere text-ink-2">{children}</p>
);

/** Something holds the room back; `action` mends it. */
export const Warning = ({ children, action }: { children: ReactNode; action?: ReactNode }) => (
  <div className="flex min-h-9 items-center gap-3 rounded-2 bg-needs-tint py-1.5 pr-1.5 pl-3">
    <p className="min-w-0 flex-1 wrap-anywhere text-needs-ink">{children}</p>
    {action}
  </div>
);

/**
 * Takes a query's or mutation's `error` as it is, or a bare string. Null, undefined and an empty
 * string render nothing, so it can stand in the markup permanently. The alert role has a screen
 * reader announce the text when it appears.
 */
export const Problem = ({ of }: { of: { message: string } | string | null | undefined }) =>
  of ? (
    <p role="alert" className="wrap-anywhere text-failed-ink">
      {errorText(typeof of === 'string' ? of : of.message)}
    </p>
  ) : null;

/**
 * Pulses only for users who have not asked their system for reduced motion.
 */
export const PaneLoading = () => <LoadingRows rows={2} className="motion-safe:animate-pulse" />;

export type SaveState = 'idle' | 'saving' | 'saved' | 'error';

/**
 * The wrapper is rendered even when idle, since a live region is announced reliably only if it was
 * there before its text changed. In the error state one final full stop is cut and one is added: a
 * text of `No access.` gives "Couldn't save: No access." and no text gives "Couldn't save."
 */
export const SaveStatus = ({
  state,
  error,
  onRetry,
}: {
  state: SaveState;
  error?: string | undefined;
  /**
   * Without it a failure is shown with no Retry button.
   */
  onRetry?: () => void;
}) => (
  <div
    aria-live="polite"
    className={cn(
      'flex min-w-0 items-center gap-1.5 text-small',
      state === 'error' ? 'text-failed-ink' : 'text-ink-2',
    )}
  >
    {state === 'saving' && 'Saving…'}
    {state === 'saved' && (
      <>
        <Check className="size-3.5!" /> Saved
      </>
    )}
    {state === 'error' && `Couldn't save${error ? `: ${errorText(error).replace(/\.$/, '')}` : ''}.`}
    {state === 'error' && onRetry && (
      <Button size="sm" onClick={onRetry}>
        Retry
      </Button>
    )}
  </div>
);

export const DASHED = 'border-dashed bg-transparent text-ink-2';

export const AddDoor = ({
  to,
  label,
  external = false,
}: {
  to: string;
  label: string;
  /**
   * Adds the arrow and nothing else: the link still goes through the router.
   */
  external?: boolean;
}) => (
  <Link to={to} className={cn(buttonStyles({ size: 'sm' }), DASHED)}>
    + {label}
    {external && <ArrowUpRight />}
  </Link>
);

/** Leads out of the room. */
export const OpenLink = ({ to, label, of }: { to: string; label: string; of: string }) => (
  <Link to={to} aria-label={`${label} ${of}`} className={buttonStyles({ size: 'sm', variant: 'quiet' })}>
    {label}
    <ArrowUpRight />
  </Link>
);

export const DangerRow = ({
  title,
  hint,
  children,
}: {
  title: string;
  hint: string;
  children: ReactNode;
}) => (
  <Row title={title} hint={hint}>
    {children}
  </Row>
);

/**
 * `size` stands before the spread, so a caller can change it. `className` is taken out of the rest
 * and merged, or the caller's classes would replace the red ones.
 */
export const DangerButton = ({ className, ...rest }: ButtonProps) => (
  <Button size="sm" {...rest} className={cn('border-failed-ink text-failed-ink', className)} />
);

/** The row's controls stand beside what opens it, so no click on them opens it. */
export const RowMenu = ({
  label,
  lead = 'Actions',
  children,
}: {
  label: string;
  /**
   * Begins the button's accessible name, as in "Actions for Weekly scan", so that the menus of
   * several rows can be told apart.
   */
  lead?: 'Actions' | 'More';
  children: ReactNode;
}) => (
  <Menu align="end" trigger={<IconButton icon={Ellipsis} label={`${lead} for ${label}`} />}>
    {children}
  </Menu>
);
