/*
 * Turns key presses into deck commands for three places: the whole editor, the slide list and the
 * canvas. Each handler looks the key up and hands the result to `take`, which claims the event
 * only if an action was found. On the canvas the order of the checks decides what a key means:
 * formatting first, then the text being typed, then the selected elements, and slides where no
 * element claims the key.
 */
import type { KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { updateElementRect } from '#shared/slides/index.ts';
import {
  addSlide,
  arrange,
  changeSelected,
  deleteCurrentSlide,
  deleteSelected,
  duplicateCurrentSlide,
  insertElements,
  moveCurrentSlide,
  stepThroughSlides,
} from './commands.ts';
import { currentSlide, selectedElements, type DeckStore } from './deckStore.ts';
import type { Formatting } from './textModel.ts';

const ARROWS: Partial<Record<string, [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const SLIDE_STEPS: Partial<Record<string, number>> = {
  ArrowUp: -1,
  ArrowLeft: -1,
  PageUp: -1,
  ArrowDown: 1,
  ArrowRight: 1,
  PageDown: 1,
  Home: -Infinity,
  End: Infinity,
};
const LARGE_STEP = 10;

/** Such as "Mod+z" or "Delete". Ctrl with Alt is how some keyboards type a sign. */
const chordOf = ({ ctrlKey, metaKey, altKey, key }: KeyboardEvent) =>
  (ctrlKey || metaKey) && !altKey ? `Mod+${key.toLowerCase()}` : key;

/**
 * Without an action the event is left untouched, so the browser and outer handlers still get it.
 */
function take(event: KeyboardEvent, action: (() => unknown) | undefined) {
  if (!action) return;
  event.preventDefault();
  event.stopPropagation();
  action();
}

/** Anywhere in the editor. */
export function onEditorKey(store: DeckStore, event: KeyboardEvent): void {
  // `chordOf` lowers the letter, so Shift does not change the chord and has to be asked for
  // separately.
  const actions: Partial<Record<string, () => void>> = {
    'Mod+z': event.shiftKey ? store.redo : store.undo,
    'Mod+y': store.redo,
    'Mod+m': () => addSlide(store),
  };
  take(event, actions[chordOf(event)]);
}

export function onListKey(store: DeckStore, event: KeyboardEvent): void {
  // Looked up by the bare key, because the chord of Ctrl and ArrowUp is "Mod+arrowup", which the
  // table lacks.
  const step = SLIDE_STEPS[event.key];
  if (step && (event.ctrlKey || event.metaKey || event.altKey)) {
    // Shift turns a step of -1 into -Infinity, the far end. The table holds no 0, so the product
    // is never NaN.
    return take(event, () => moveCurrentSlide(store, event.shiftKey ? step * Infinity : step));
  }
  if (step) return take(event, () => stepThroughSlides(store, step));
  const commands: Partial<Record<string, (store: DeckStore) => void>> = {
    Enter: addSlide,
    Delete: deleteCurrentSlide,
    Backspace: deleteCurrentSlide,
    'Mod+d': duplicateCurrentSlide,
  };
  const command = commands[chordOf(event)];
  take(event, command && (() => command(store)));
}

export function onCanvasKey(store: DeckStore, formatting: Formatting, event: KeyboardEvent): void {
  const state = store.getState();
  const chord = chordOf(event);
  const toggle = ({ 'Mod+b': 'bold', 'Mod+i': 'italic', 'Mod+u': 'underline' } as const)[chord];
  // This comes before the check for typing, so the toggles work there too. The new value is the
  // opposite of `current`, and it goes to everything that `setRuns` reaches.
  if (toggle) return take(event, () => formatting.setRuns({ [toggle]: !formatting.current[toggle] }));
  // All other keys belong to the text. Escape leaves typing but keeps the box selected, unless an
  // input method is composing and needs the key itself.
  if (state.editingId) {
    if (chord === 'Escape' && !event.nativeEvent.isComposing)
      take(event, () => store.select(state.selectedIds));
    return;
  }

  const ids = currentSlide(state)?.elements.map(({ id }) => id) ?? [];
  const selected = selectedElements(state);
  const [first] = selected;
  if (chord === 'Mod+a') return take(event, () => store.select(ids));
  // With nothing selected, Tab starts at index 0, while Shift+Tab asks for index -2, finds nothing
  // and moves on.
  if (chord === 'Tab') {
    // Past the last object the key leaves the slide.
    const next = ids[(first ? ids.indexOf(first.id) : -1) + (event.shiftKey ? -1 : 1)];
    if (next) event.preventDefault();
    return store.select(next ? [next] : []);
  }
  const arrow = ARROWS[event.key];
  // Arrows move a selection and only step through slides when there is none. The bare key is used
  // so that a held modifier does not hide the arrow.
  if (first && arrow) return take(event, () => nudge(store, arrow, event));
  const step = SLIDE_STEPS[chord];
  if (step) return take(event, () => stepThroughSlides(store, step));
  if (!first) return take(event, chord === 'Mod+d' ? () => duplicateCurrentSlide(store) : undefined);

  if (selected.length === 1 && first.content.kind === 'text') {
    if (chord === 'Enter' || chord === 'F2') return take(event, () => store.editText(first.id));
    // The box takes the focus before the browser types the key, which then lands in it.
    if (chord.length === 1 || chord === 'Dead' || chord === 'Process')
      return flushSync(() => void store.editText(first.id));
  }
  const actions: Partial<Record<string, () => void>> = {
    Escape: () => store.select([]),
    Delete: () => deleteSelected(store),
    Backspace: () => deleteSelected(store),
    'Mod+d': () => insertElements(store, selected),
    'Mod+]': () => arrange(store, 'front'),
    'Mod+[': () => arrange(store, 'back'),
  };
  take(event, actions[chord]);
}

/**
 * With Alt the arrows resize instead of move, and a size stops at 0: a width of 5 with a step of
 * -10 becomes 0, not -5. The label names the selected ids, so it changes with the selection.
 */
function nudge(store: DeckStore, arrow: [number, number], { shiftKey, altKey }: KeyboardEvent) {
  const step = shiftKey ? LARGE_STEP : 1;
  const [dx, dy] = [arrow[0] * step, arrow[1] * step];
  changeSelected(
    store,
    (deck, slideId, { id, rect: { x, y, w, h } }) =>
      updateElementRect(
        deck,
        slideId,
        id,
        altKey ? { w: Math.max(0, w + dx), h: Math.max(0, h + dy) } : { x: x + dx, y: y + dy },
      ),
    `nudge ${store.getState().selectedIds.join()}`,
  );
}
