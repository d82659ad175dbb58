import { useState, type FocusEvent, type KeyboardEvent } from 'react';
import { detectMentionTrigger, type MentionTrigger } from './mentions.ts';

interface Pickable {
  id: string;
  /** Two things of different kinds may share an id. */
  type?: string;
}

interface ComposerKeys<Item> {
  input: string;
  /** Whether a character opens a list at all. */
  opens: (type: MentionTrigger['type']) => boolean;
  /** What the open pick list offers, in its order. */
  itemsOf: (trigger: MentionTrigger) => readonly Item[];
  onPick: (trigger: MentionTrigger, item: Item) => void;
  onSend: () => void;
  picksWithTab?: boolean;
}

const FIRST: { index: number; key?: string } = { index: 0 };
const keyOf = ({ type = '', id }: Pickable) => `${type}:${id}`;

/**
 * The pick list that is open while something is typed, and what the keys do meanwhile. Parts of a list arrive late, so
 * the highlight belongs to an item and not to a place: Enter picks what the owner saw marked.
 */
export function useComposerKeys<Item extends Pickable>({
  input,
  opens,
  itemsOf,
  onPick,
  onSend,
  picksWithTab = false,
}: ComposerKeys<Item>) {
  const [cursor, setCursor] = useState(0);
  const [highlight, setHighlight] = useState(FIRST);
  /** Where a list was closed with Escape: it stays closed for that word. */
  const [closedAt, setClosedAt] = useState<number>();
  const found = detectMentionTrigger(input, Math.min(cursor, input.length));
  const trigger = found && opens(found.type) && found.startIndex !== closedAt ? found : undefined;

  const items = trigger ? itemsOf(trigger) : [];
  const last = Math.max(0, items.length - 1);
  const at = items.findIndex((item) => keyOf(item) === highlight.key);
  const selectedIndex = at === -1 ? Math.min(highlight.index, last) : at;
  const selected = items[selectedIndex];
  const setSelectedIndex = (index: number) => {
    const item = items[index];
    if (item) setHighlight({ index, key: keyOf(item) });
  };
  if (selected && at === -1) setSelectedIndex(selectedIndex);

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // Composed characters are confirmed with the same keys.
    if (event.nativeEvent.isComposing) return;
    const { key, shiftKey } = event;
    if (!trigger) {
      if (key !== 'Enter' || shiftKey) return;
      event.preventDefault();
      onSend();
      return;
    }
    if (!['ArrowDown', 'ArrowUp', 'Enter', 'Escape'].includes(key) && !(key === 'Tab' && picksWithTab))
      return;
    event.preventDefault();
    if (key === 'ArrowDown') setSelectedIndex(Math.min(last, selectedIndex + 1));
    else if (key === 'ArrowUp') setSelectedIndex(Math.max(0, selectedIndex - 1));
    else if (key === 'Escape') setClosedAt(trigger.startIndex);
    else if (selected) onPick(trigger, selected);
  };

  return {
    trigger,
    selectedIndex,
    setSelectedIndex,
    onKeyDown,
    /** The browser puts the cursor before a text that stood there already. Whoever comes back to it goes on writing. */
    onFocus({ currentTarget: field }: FocusEvent<HTMLTextAreaElement>): void {
      const end = field.value.length;
      if (field.selectionEnd === 0) field.setSelectionRange(end, end);
    },
    /** Called with every change of the text or the selection. */
    onCursor(position: number, text: string): void {
      setCursor(position);
      const next = detectMentionTrigger(text, position);
      if (next?.startIndex !== trigger?.startIndex) setHighlight(FIRST);
      if (!next) setClosedAt(undefined);
    },
  };
}
