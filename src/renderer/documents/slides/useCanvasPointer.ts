/*
 * Turns presses on the canvas into selections, typing and drags. `onPointerDown` and `onGrip`
 * settle the selection first, then start a gesture in `follow`, which listens on the window until
 * release, cancel or Escape. Each move computes a preview from the state at the press, kept in
 * React state only. Letting go hands the last preview to the store, while aborting drops it. One
 * AbortController per gesture removes the listeners and clears the preview.
 */
import { useEffect, useRef, useState, type PointerEvent as ReactPointerEvent, type RefObject } from 'react';
import { type SlideElement, updateElementRect } from '#shared/slides/index.ts';
import { changeElements, changeSelected, textOf } from './commands.ts';
import { currentSlide, selectedElements, type DeckStore } from './deckStore.ts';
import {
  boundsOf,
  encloses,
  resize,
  rotationTowards,
  snappedMove,
  type Guides,
  type Handle,
  type Point,
} from './geometry.ts';

/** Both in pixels of the screen. */
const SNAP_REACH = 6;
const DRAG_THRESHOLD = 3;

/** What a drag shows before it is let go. The deck changes once, at its end. */
interface Drag {
  moved?: SlideElement[];
  guides?: Guides;
  marquee?: SlideElement['rect'];
}

export type Grip = Handle | 'rotate' | 'frame';

/** Selecting, moving, resizing and turning. Shift keeps direction or proportions, Alt lets go of the guides. */
export function useCanvasPointer(store: DeckStore, surface: RefObject<HTMLElement | null>, scale: number) {
  const [drag, setDrag] = useState<Drag>({});
  /** Where on the screen the click was that began the typing. */
  const caretAt = useRef<Point>(undefined);
  const gesture = useRef<AbortController>(undefined);
  // A gesture still running at unmount would otherwise leave its listeners on the window.
  useEffect(() => () => gesture.current?.abort(), []);

  // From screen pixels to the deck's points: with the surface at 100 and a scale of 2, a pointer
  // at 300 is at 100.
  const pointOf = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => {
    const { left = 0, top = 0 } = surface.current?.getBoundingClientRect() ?? {};
    return { x: (clientX - left) / scale, y: (clientY - top) / scale };
  };

  function follow(
    start: Point,
    show: (delta: Point, event: PointerEvent) => Drag,
    end: (drag?: Drag) => void,
  ) {
    gesture.current?.abort();
    const { signal } = (gesture.current = new AbortController());
    // Capturing lets the gesture see Escape before the editor's own key handlers, which `giveUp`
    // then keeps from getting it.
    const options = { signal, capture: true };
    let latest: Drag | undefined;
    const stop = () => gesture.current?.abort();
    signal.addEventListener('abort', () => setDrag({}));
    const move = (event: PointerEvent) => {
      const { x, y } = pointOf(event);
      const delta = { x: x - start.x, y: y - start.y };
      // `delta` is in points, so it is scaled back to pixels for the threshold. Once `latest` is
      // set the drag goes on, even if the pointer returns to its start.
      if (latest || Math.hypot(delta.x, delta.y) * scale > DRAG_THRESHOLD)
        setDrag((latest = show(delta, event)));
    };
    // `latest` is undefined if the threshold was never passed, which is how `end` recognises a
    // click.
    const letGo = () => {
      stop();
      end(latest);
    };
    const giveUp = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      stop();
    };
    window.addEventListener('pointermove', move, options);
    window.addEventListener('pointerup', letGo, options);
    window.addEventListener('pointercancel', stop, options);
    window.addEventListener('keydown', giveUp, options);
  }

  function dragMarquee(start: Point, kept: string[]) {
    store.select(kept);
    // Dragging left or up gives a negative delta, yet the rectangle needs a positive size: from 50
    // by -20 it starts at 30 and is 20 wide.
    const show = ({ x, y }: Point) => ({
      marquee: { x: start.x + Math.min(x, 0), y: start.y + Math.min(y, 0), w: Math.abs(x), h: Math.abs(y) },
    });
    follow(start, show, ({ marquee } = {}) => {
      const inside = currentSlide(store.getState())?.elements.filter(
        ({ rect }) => marquee && encloses(marquee, rect),
      );
      store.select([...new Set([...kept, ...(inside ?? []).map(({ id }) => id)])]);
    });
  }

  // The held elements are read once, at the press. Every preview starts from them, so the deltas
  // of successive moves do not add up.
  function dragSelection(start: Point, grip: Grip, onClick?: () => void) {
    const state = store.getState();
    const held = selectedElements(state);
    const [first] = held;
    if (!first || !state.isEditable) return;
    const others = currentSlide(state)?.elements.filter((element) => !held.includes(element)) ?? [];
    const targets = [
      { x: 0, y: 0, w: state.deck.width, h: state.deck.height },
      ...others.map(({ rect }) => rect),
    ];

    const show = (delta: Point, event: PointerEvent): Drag => {
      // Dividing by the scale keeps the reach at 6 pixels on screen. A reach of 0 matches no line,
      // not even one at distance 0.
      const snapping = { targets, reach: event.altKey ? 0 : SNAP_REACH / scale };
      if (grip === 'rotate') {
        return {
          moved: [{ ...first, rotation: rotationTowards(first.rect, pointOf(event), event.shiftKey) }],
        };
      }
      if (grip !== 'frame') {
        // Images keep their proportions unless Shift is held, other elements only while it is.
        const { rect, guides } = resize(
          first,
          grip,
          delta,
          snapping,
          event.shiftKey !== (first.type === 'image'),
        );
        return { moved: [{ ...first, rect }], guides };
      }
      // The selection snaps as one box, and each element moves by the same amount, so their
      // distances stay.
      const { delta: by, guides } = snappedMove(
        boundsOf(held.map(({ rect }) => rect)),
        delta,
        snapping,
        event.shiftKey,
      );
      const moved = held.map((one) => ({
        ...one,
        rect: { ...one.rect, x: one.rect.x + by.x, y: one.rect.y + by.y },
      }));
      return { moved, guides };
    };
    follow(start, show, ({ moved } = {}) => {
      if (!moved) return onClick?.();
      if (grip === 'rotate')
        return changeElements(store, (one) => ({ ...one, rotation: moved[0]?.rotation }));
      changeSelected(store, (deck, slideId, { id }) =>
        updateElementRect(deck, slideId, id, moved.find((one) => one.id === id)?.rect ?? {}),
      );
    });
  }

  function onPointerDown(event: ReactPointerEvent) {
    if (event.button !== 0) return;
    const state = store.getState();
    const id = (event.target as Element).closest<HTMLElement>('[data-element]')?.dataset.element;
    const element = currentSlide(state)?.elements.find((one) => one.id === id);
    const adds = event.shiftKey || event.ctrlKey || event.metaKey;
    if (!element) return dragMarquee(pointOf(event), adds ? state.selectedIds : []);
    if (element.id === state.editingId) return;

    // `state` is from before the press, so the click handler below can tell whether this press
    // selected the element.
    const wasSelected = state.selectedIds.includes(element.id);
    const rest = adds ? state.selectedIds.filter((other) => other !== element.id) : [];
    // Selected at once, so that `dragSelection` finds it. An element that was already selected
    // leaves the group whole, in case a drag follows.
    if (!wasSelected) store.select([...rest, element.id]);
    dragSelection(pointOf(event), 'frame', () => {
      // A click starts typing only in a box that was already the sole selection, or in an empty
      // one.
      const wantsCaret = (wasSelected && state.selectedIds.length === 1) || textOf(element) === '';
      if (adds) return wasSelected && store.select(rest);
      if (element.content.kind !== 'text' || !wantsCaret) return store.select([element.id]);
      caretAt.current = { x: event.clientX, y: event.clientY };
      store.editText(element.id);
    });
  }

  function onGrip(event: ReactPointerEvent, grip: Grip) {
    event.stopPropagation();
    if (event.button !== 0) return;
    // Selecting the same ids again ends any typing before the grip is dragged.
    store.select(store.getState().selectedIds);
    dragSelection(pointOf(event), grip);
  }

  // The point is given out once, so a later start of typing without a click does not reuse it.
  const takeCaretPoint = () => {
    const point = caretAt.current;
    caretAt.current = undefined;
    return point;
  };

  return { drag, onPointerDown, onGrip, takeCaretPoint };
}
