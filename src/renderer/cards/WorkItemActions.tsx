import { ChevronDown } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import type { ButtonSize } from '#renderer/ui/buttonStyles.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import {
  planCardActionBar,
  type CardActionBarOptions,
  type CardActionCandidate,
} from './planCardActionBar.ts';

export interface WorkItemAction extends CardActionCandidate {
  label: string;
  onClick: () => void;
  /** Something leaves Tavrin: as the primary button it is green. */
  outward?: boolean;
  /** Shown on hover. */
  hint?: string;
}

export interface WorkItemMenuItem {
  label: string;
  onSelect: () => void;
  disabled?: boolean;
}

interface WorkItemActionsProps extends CardActionBarOptions {
  actions: readonly WorkItemAction[];
  leading?: ReactNode;
  menuItems?: readonly WorkItemMenuItem[];
  /** Feedback and ways out, set apart at the menu's end. */
  teachItems?: readonly WorkItemMenuItem[];
  size?: ButtonSize;
  /** What the buttons are about, for a screen reader: many cards of a list have the same ones. */
  about?: string | undefined;
}

const NO_ITEMS: readonly WorkItemMenuItem[] = [];

const menuEntries = (items: readonly WorkItemMenuItem[]) =>
  items.map(({ label, onSelect, disabled }) => (
    <MenuItem key={label} onSelect={onSelect} disabled={disabled}>
      {label}
    </MenuItem>
  ));

/** What the room proposes for a card that already shows its way out comes after it. */
function useSteadyRoles<Action extends CardActionCandidate>(actions: readonly Action[]): Action[] {
  const ids = actions.map(({ id }) => id);
  const [shown, setShown] = useState({ ids, late: [] as string[] });
  let { late } = shown;
  if (ids.join('\n') !== shown.ids.join('\n')) {
    const hadExit = actions.some(({ id, role }) => role === 'exit' && shown.ids.includes(id));
    late = hadExit ? ids.filter((id) => shown.late.includes(id) || !shown.ids.includes(id)) : [];
    setShown({ ids, late });
  }
  return actions.map((action) =>
    action.role === 'generated' && late.includes(action.id) ? { ...action, role: 'late' } : action,
  );
}

/** A card's row of buttons: never more than a few, the rest under "More". */
export function WorkItemActions({
  actions,
  leading,
  menuItems = NO_ITEMS,
  teachItems = NO_ITEMS,
  size = 'sm',
  about,
  ...options
}: WorkItemActionsProps) {
  const steady = useSteadyRoles(actions);
  const { primary, secondary, overflow } = planCardActionBar(steady, options);
  const named = (ids: (string | null)[]) => ids.flatMap((id) => steady.find((one) => one.id === id) ?? []);
  const buttons = named([primary, ...secondary]);
  const more = [
    ...named(overflow).map(({ label, onClick, enabled }) => ({
      label,
      onSelect: onClick,
      disabled: enabled === false,
    })),
    ...menuItems,
  ];
  const hasMenu = more.length + teachItems.length > 0;
  if (!leading && buttons.length === 0 && !hasMenu) return null;

  const nameOf = (label: string) => about && `${label}: ${about}`;
  const draw = ({ id, label, onClick, enabled, outward, hint }: WorkItemAction) => (
    <Button
      key={id}
      size={size}
      variant={id === primary ? (outward ? 'go' : 'accent') : 'outline'}
      className="h-auto min-h-7 max-w-full py-1 text-left leading-snug wrap-anywhere whitespace-normal"
      title={hint}
      aria-label={nameOf(label)}
      disabled={enabled === false}
      // After the first click of a double click another action may stand in this place.
      onClick={({ detail }) => detail < 2 && onClick()}
    >
      {label}
    </Button>
  );
  return (
    <div className="flex flex-wrap items-center gap-2">
      {leading}
      {buttons.filter(({ role }) => role !== 'late').map(draw)}
      {hasMenu && (
        <Menu
          trigger={
            <Button
              size={size}
              variant="quiet"
              aria-label={nameOf('More')}
              className={cn(buttons.length > 0 && 'on-approach')}
            >
              More
              <ChevronDown />
            </Button>
          }
        >
          {menuEntries(more)}
          {more.length > 0 && teachItems.length > 0 && <MenuSeparator />}
          {menuEntries(teachItems)}
        </Menu>
      )}
      {buttons.filter(({ role }) => role === 'late').map(draw)}
    </div>
  );
}
