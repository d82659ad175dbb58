/*
 * Supplies the frame, rows and headings that the composer's dropdowns are built from. The parent
 * owns the highlight and passes it in; rows only report the mouse.
 */
import type { ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { raisedStyles } from '#renderer/ui/layers.ts';

interface PickListProps {
  id?: string;
  label: string;
  /** Above the composer, or below it. */
  placement?: 'top' | 'bottom';
  children: ReactNode;
}

/** The list that opens while something is typed. The focus stays in the composer. */
export const PickList = ({ id, label, placement = 'top', children }: PickListProps) => (
  <div
    id={id}
    role="listbox"
    aria-label={label}
    className={cn(
      raisedStyles,
      'rise absolute left-0 z-20 max-h-60 w-80 max-w-full overflow-auto p-1.5 text-ui shadow-2',
      placement === 'top' ? 'bottom-full mb-2' : 'top-full mt-2',
    )}
  >
    {children}
  </div>
);

/**
 * Builds the id that a row carries and that aria-activedescendant points to: list "m" and index 2
 * give "m-2". Without a list id there is none.
 */
export const optionId = (listId: string | undefined, index: number) => listId && `${listId}-${index}`;

interface PickListItemProps {
  id?: string;
  selected: boolean;
  onPick: () => void;
  onHighlight: () => void;
  children: ReactNode;
}

/**
 * The marked row gets no move handler, so moving within it causes no further updates.
 */
export const PickListItem = ({ id, selected, onPick, onHighlight, children }: PickListItemProps) => (
  <div
    id={id}
    role="option"
    tabIndex={-1}
    aria-selected={selected}
    ref={(element) => {
      // This function is new on each render, so React calls it again each time, which keeps the
      // marked row in view while the arrow keys move. It also gets null on detaching.
      if (selected) element?.scrollIntoView({ block: 'nearest' });
    }}
    // On release the composer would have lost the focus.
    onMouseDown={(event) => {
      event.preventDefault();
      onPick();
    }}
    onMouseMove={selected ? undefined : onHighlight}
    className={cn('min-h-7.5 rounded-2 px-2.5 py-1.5', selected && 'bg-hover')}
  >
    {children}
  </div>
);

export const PickListHeader = ({ children }: { children: ReactNode }) => (
  <p role="presentation" className="px-2.5 py-1 text-small text-ink-3">
    {children}
  </p>
);
