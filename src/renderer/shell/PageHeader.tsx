/*
 * Draws the heading of a page, with an optional information button and optional actions beside it.
 */
import { Info } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';

/**
 * The native `title` attribute takes only a string, so it is left out to make room for a
 * ReactNode.
 */
interface PageHeaderProps extends Omit<ComponentProps<'header'>, 'title'> {
  title: ReactNode;
  /** What the page is for, behind an information button. */
  description?: ReactNode;
  actions?: ReactNode;
}

/**
 * Other header attributes pass through, and `className` comes after them so that the merged
 * classes win. The title "Agents" labels the button "About Agents"; a title that is not a string
 * gives "About this page".
 */
export function PageHeader({ title, description, actions, className, ...rest }: PageHeaderProps) {
  return (
    <header
      {...rest}
      className={cn('flex flex-wrap items-center justify-between gap-x-4 gap-y-2', className)}
    >
      <div className="flex min-w-0 items-center gap-1">
        <h1 className="text-page">{title}</h1>
        {description && (
          <Tooltip text={description} side="bottom" align="start">
            <Button
              variant="quiet"
              size="sm"
              className="w-7 px-0"
              aria-label={typeof title === 'string' ? `About ${title}` : 'About this page'}
            >
              <Info />
            </Button>
          </Tooltip>
        )}
      </div>
      {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
    </header>
  );
}
