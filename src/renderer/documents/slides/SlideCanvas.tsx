/*
 * Draws the current slide at the largest scale that fits and lays the selection over it. The
 * container's measured size gives the scale, which the drawing, the frames and the pointer
 * handling all share, so a point on screen and a place on the slide agree. During a drag the
 * pointer hook supplies moved elements, guides and a marquee, which are drawn instead of or on top
 * of what the slide holds. Pointer presses go to that hook, keys to the handler passed in.
 */
import { useRef, type KeyboardEvent, type PointerEvent } from 'react';
import { useStore } from 'zustand';
import { fitScale, type Slide, type SlideElement, type SlideRect, slideStyle } from '#shared/slides/index.ts';
import { textOf } from './commands.ts';
import type { DeckStore } from './deckStore.ts';
import { SlideElementView } from './SlideElementView.tsx';
import { TextBoxEditor, type OpenText } from './TextBoxEditor.tsx';
import { useCanvasPointer, type Grip } from './useCanvasPointer.ts';
import { useContainerSize } from './useContainerSize.ts';

/** Clockwise from the top. */
const HANDLES = [
  [0, -1],
  [1, -1],
  [1, 0],
  [1, 1],
  [0, 1],
  [-1, 1],
  [-1, 0],
  [-1, -1],
] as const;
/**
 * Four cursors serve eight handles, because opposite handles pull along the same line. Each 45
 * degrees of rotation moves on by one: the right handle has index 2, and turned by 90 degrees it
 * gets (2 + 2) % 4 = 0, the vertical cursor. For a negative rotation the remainder can be
 * negative, which `at` counts from the end: -1 gives the last cursor.
 */
const CURSORS = ['ns-resize', 'nesw-resize', 'ew-resize', 'nwse-resize'];

interface SlideCanvasProps {
  store: DeckStore;
  slide: Slide;
  /**
   * Passes the open text box up, so that a toolbar outside the canvas can format it, and null when
   * there is none.
   */
  onOpenText: (text: OpenText | null) => void;
  onKeyDown: (event: KeyboardEvent) => void;
}

/**
 * Turns slide units into screen pixels: at a scale of 0.5, x = 100 and w = 300 become left 50 and
 * width 150. Rotation is not part of it and is set separately.
 */
const onScreen = ({ x, y, w, h }: SlideRect, scale: number) => ({
  left: x * scale,
  top: y * scale,
  width: w * scale,
  height: h * scale,
});

/**
 * The words a screen reader hears for a selected element. Text is cut to 60 characters, and an
 * empty box still gets a name.
 */
const describe = (element: SlideElement) =>
  element.content.kind === 'shape'
    ? element.content.shape
    : element.content.kind === 'image'
      ? 'picture'
      : textOf(element).slice(0, 60) || 'empty text';

/** The whole slide, as large as there is room for. Frames and guides lie above it, unscaled and unclipped. */
export function SlideCanvas({ store, slide, onOpenText, onKeyDown }: SlideCanvasProps) {
  const { deck, selectedIds, editingId } = useStore(store);
  const [container, space] = useContainerSize<HTMLDivElement>();
  const surface = useRef<HTMLDivElement>(null);
  // Until the container has been measured its size is zero, and the scale is 1 for that time.
  const scale = space.width > 0 && space.height > 0 ? fitScale(deck, space, 'contain') : 1;
  const { drag, onPointerDown, onGrip, takeCaretPoint } = useCanvasPointer(store, surface, scale);
  // An element being dragged is drawn from `drag.moved` in place of its entry in the slide.
  // Mapping over the slide's own list keeps the order, and with it what lies in front.
  const elements = slide.elements.map(
    (element) => drag.moved?.find(({ id }) => id === element.id) ?? element,
  );
  // Taken from the replaced elements and not from the slide, so that the frames move along with a
  // drag.
  const selected = elements.filter(({ id }) => selectedIds.includes(id));

  // Only the inner slide is scaled and clipped. The layer after it multiplies its positions by the
  // scale instead, which keeps lines and handles equally thick at every size and lets them reach
  // past the slide's edge. That layer ignores the pointer, so presses pass through to the elements
  // except where a grip turns it on again.
  return (
    <div
      ref={container}
      role="application"
      aria-label="Slide"
      aria-description="Tab selects the next object, Enter edits its text, the arrow keys move it, with Alt they resize it. Escape goes back."
      data-canvas
      tabIndex={0}
      className="relative min-h-0 flex-1 touch-none overflow-clip bg-well p-7 -outline-offset-2 select-none"
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
    >
      <div
        ref={surface}
        className="absolute top-1/2 left-1/2 -translate-1/2 shadow-2"
        style={{ width: deck.width * scale, height: deck.height * scale }}
      >
        <div
          className="tavrin-slide origin-top-left"
          style={{ ...slideStyle(slide, deck), scale, overflow: 'clip' }}
        >
          {elements.map((element) => (
            <SlideElementView key={element.id} element={element}>
              {element.id === editingId && (
                <TextBoxEditor {...{ store, element, takeCaretPoint, onOpenText }} />
              )}
            </SlideElementView>
          ))}
        </div>
        <div aria-hidden className="pointer-events-none absolute inset-0">
          {selected.map((element) => (
            <SelectionFrame
              key={element.id}
              {...{ element, scale, onGrip }}
              isAlone={selected.length === 1}
              isTyping={element.id === editingId}
            />
          ))}
          {drag.guides?.x !== undefined && (
            <div className="absolute -inset-y-3 w-px bg-failed" style={{ left: drag.guides.x * scale }} />
          )}
          {drag.guides?.y !== undefined && (
            <div className="absolute -inset-x-3 h-px bg-failed" style={{ top: drag.guides.y * scale }} />
          )}
          {drag.marquee && (
            <div className="absolute border border-focus bg-focus/10" style={onScreen(drag.marquee, scale)} />
          )}
        </div>
      </div>
      <p role="status" className="sr-only">
        {selected.length > 0 && `Selected: ${selected.map(describe).join(', ')}`}
      </p>
    </div>
  );
}

interface SelectionFrameProps {
  element: SlideElement;
  scale: number;
  /**
   * Grips are shown for a single element only; with several selected, each has just its outline.
   */
  isAlone: boolean;
  isTyping: boolean;
  onGrip: (event: PointerEvent, grip: Grip) => void;
}

/**
 * The box is rotated as a whole, so its grips turn with the element. A handle's -1, 0 or 1 is
 * placed at 50 + 50 * x percent, which gives 0, 50 or 100, and the same pair is passed to `onGrip`
 * to say which sides move. The frame's rectangle reacts on its stroke alone, so a press inside it
 * still reaches the element below.
 */
function SelectionFrame({
  element: { rect, rotation = 0 },
  scale,
  isAlone,
  isTyping,
  onGrip,
}: SelectionFrameProps) {
  // `pointer-events-auto` is needed because the surrounding layer switches the pointer off. The
  // `before` part enlarges the area that can be caught without enlarging the visible knob.
  const knob =
    'pointer-events-auto absolute size-2.5 -translate-1/2 border border-focus bg-white before:absolute before:-inset-1';
  return (
    <div
      className={`absolute outline-[1.5px] outline-focus ${isTyping ? 'outline-dashed' : ''}`}
      style={{ ...onScreen(rect, scale), rotate: `${rotation}deg` }}
    >
      {isAlone && (
        <>
          <svg
            className="absolute inset-0 cursor-move overflow-visible"
            style={{ width: '100%', height: '100%' }}
          >
            <rect
              width="100%"
              height="100%"
              fill="none"
              strokeWidth={8}
              pointerEvents="stroke"
              onPointerDown={(event) => onGrip(event, 'frame')}
            />
          </svg>
          <div
            className={`${knob} -top-5 left-1/2 cursor-grab rounded-full`}
            onPointerDown={(event) => onGrip(event, 'rotate')}
          />
          {HANDLES.map(([x, y], at) => (
            <div
              key={`${x} ${y}`}
              data-handle={`${x} ${y}`}
              className={knob}
              style={{
                left: `${50 + 50 * x}%`,
                top: `${50 + 50 * y}%`,
                cursor: CURSORS.at((at + Math.round(rotation / 45)) % 4),
              }}
              onPointerDown={(event) => onGrip(event, { x, y })}
            />
          ))}
        </>
      )}
    </div>
  );
}
