import { useState, type KeyboardEvent } from 'react';
import { detectMentionTrigger, type MentionTrigger } from './mentions.ts';

interface ComposerKeys {
  input: string;
  /** Whether a character opens a list at all. */
  opens: (type: MentionTrigger['type']) => boolean;
  /** How many items the open pick list has. */
  countItems: (trigger: MentionTrigger) => number;
  onPick: (trigger: MentionTrigger, index: number) => void;
  onSend: () => void;
  picksWithTab?: boolean;
}

/** The pick list that is open while something is typed, and what the keys do meanwhile. */
export function useComposerKeys({
  input,
  opens,
  countItems,
  onPick,
  onSend,
  picksWithTab = false,
}: ComposerKeys) {
  const [cursor, setCursor] = useState(0);
  const [selectedIndex, setSelectedIndex] = useState(0);
  /** Where a list was closed with Escape: it stays closed for that word. */
  const [closedAt, setClosedAt] = useState<number>();
  const found = detectMentionTrigger(input, Math.min(cursor, input.length));
  const trigger = found && opens(found.type) && found.startIndex !== closedAt ? found : undefined;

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
    const last = countItems(trigger) - 1;
    if (key === 'ArrowDown') setSelectedIndex(Math.max(0, Math.min(last, selectedIndex + 1)));
    else if (key === 'ArrowUp') setSelectedIndex(Math.max(0, selectedIndex - 1));
    else if (key === 'Escape') setClosedAt(trigger.startIndex);
    else if (selectedIndex <= last) onPick(trigger, selectedIndex);
  };

  return {
    trigger,
    selectedIndex,
    setSelectedIndex,
    onKeyDown,
    /** Called with every change of the text or the selection. */
    onCursor(position: number, text: string): void {
      setCursor(position);
      const next = detectMentionTrigger(text, position);
      if (next?.startIndex !== trigger?.startIndex) setSelectedIndex(0);
      if (!next) setClosedAt(undefined);
    },
  };
}
