/*
 * Draws the flat list that opens after "/". The items arrive already filtered, and query serves
 * only for the message when nothing fits. Keyboard state stays with the parent, which learns of
 * hovering by index and of a pick by id.
 */
import { ClipboardList } from 'lucide-react';
import { optionId, PickList, PickListHeader, PickListItem } from './PickList.tsx';

export interface SlashItem {
  id: string;
  label: string;
  /** Typed after "/". */
  command: string;
  description: string;
}

interface SlashCommandDropdownProps {
  id?: string;
  query: string;
  /** Those that fit the query. */
  items: readonly SlashItem[];
  /**
   * Counts within items as passed, so the parent must pick from an array in the same order.
   */
  selectedIndex: number;
  onSelectedIndexChange: (index: number) => void;
  onSelect: (id: string) => void;
  placement?: 'top' | 'bottom';
  /**
   * Changes the heading and the message for an empty list, not the behaviour.
   */
  kind?: 'forms' | 'actions';
}

/** What "/" offers, while it is typed. */
export function SlashCommandDropdown({
  id: listId,
  query,
  items,
  selectedIndex,
  onSelectedIndexChange,
  onSelect,
  placement = 'top',
  kind = 'forms',
}: SlashCommandDropdownProps) {
  // Also names the list for assistive technology, so it is needed when no item fits and the
  // visible heading gives way to the message.
  const heading = kind === 'forms' ? 'Forms' : 'Actions';
  return (
    <PickList id={listId} label={heading} placement={placement}>
      {items.length === 0 ? (
        <p className="px-2.5 py-1.5 text-ink-2">
          No {kind === 'forms' ? 'form' : 'action'} matches "/{query}"
        </p>
      ) : (
        <PickListHeader>{heading}</PickListHeader>
      )}
      {items.map(({ id, label, command, description }, index) => (
        <PickListItem
          key={id}
          id={optionId(listId, index)}
          selected={index === selectedIndex}
          onPick={() => onSelect(id)}
          onHighlight={() => onSelectedIndexChange(index)}
        >
          <span className="flex gap-2.5">
            <ClipboardList className="mt-px text-ink-2" />
            <span className="min-w-0">
              <b className="font-medium">{label}</b> <span className="text-ink-3">/{command}</span>
              <span className="block truncate text-small text-ink-2">{description}</span>
            </span>
          </span>
        </PickListItem>
      ))}
    </PickList>
  );
}
