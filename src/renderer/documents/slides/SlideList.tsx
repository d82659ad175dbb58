/*
 * Draws the column of slide pictures and turns presses, keys and drags on it into calls on the
 * store. Deck, current slide and editability come from the store; only the drop gap and the
 * measured width are kept here. Pressing a row shows its slide before a drag can begin, so a drop
 * has only to move the current slide. Each picture is a slide at full size, scaled down to the
 * measured width.
 */
import { memo, useEffect, useId, useState, type DragEvent } from 'react';
import { useStore } from 'zustand';
import { findSlideIndex, type Presentation, type Slide, slideStyle } from '#shared/slides/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { moveCurrentSlide, textOf } from './commands.ts';
import type { DeckStore } from './deckStore.ts';
import { onListKey } from './keys.ts';
import { ThumbnailElement } from './SlideElementView.tsx';
import { useContainerSize } from './useContainerSize.ts';

/**
 * Taken off the measured width before scaling: a list 184 wide and a deck 1280 wide give (184 -
 * 24) / 1280 = 0.125.
 */
const NUMBER_WIDTH = 24;
const SLIDE_DRAG = 'application/x-tavrin-slide';

type PictureProps = Pick<Presentation, 'width' | 'height' | 'theme'> & { slide: Slide; scale: number };

/**
 * The outer box is given the scaled size because a CSS scale leaves the layout size as it was.
 * Taking width, height and theme instead of the whole deck lets memo skip a slide when only others
 * have changed.
 */
export const SlidePicture = memo(function SlidePicture({ slide, scale, ...deck }: PictureProps) {
  return (
    <div
      aria-hidden
      className="pointer-events-none overflow-hidden [content-visibility:auto]"
      style={{ width: deck.width * scale, height: deck.height * scale }}
    >
      <div className="tavrin-slide origin-top-left" style={{ ...slideStyle(slide, deck), scale }}>
        {slide.elements.map((element) => (
          <ThumbnailElement key={element.id} element={element} />
        ))}
      </div>
    </div>
  );
});

export function SlideList({ store }: { store: DeckStore }) {
  const { deck, slideId, isEditable } = useStore(store);
  const [list, space] = useContainerSize<HTMLDivElement>();
  /** The gap that a dragged slide would fall into: 0 lies before the first. */
  const [gap, setGap] = useState<number>();
  // The focus stays on the list itself, and the active row is named to screen readers by this
  // prefix and its index.
  const prefix = useId();
  const { width, height, theme } = deck;
  const current = findSlideIndex(deck, slideId);

  useEffect(() => {
    list.current?.children[current]?.scrollIntoView({ block: 'nearest' });
  }, [list, current]);

  // Counts the rows whose middle lies above the pointer. With middles at 30, 90 and 150, a pointer
  // at 100 gives gap 2. The rows must therefore be the only children of the list.
  const gapAt = ({ currentTarget, clientY }: DragEvent) =>
    [...currentTarget.children]
      .map((row) => row.getBoundingClientRect())
      .filter((row) => row.top + row.height / 2 < clientY).length;

  return (
    <div
      ref={list}
      role="listbox"
      aria-label="Slides"
      aria-description="Ctrl with the arrow keys moves the slide."
      aria-activedescendant={`${prefix}${current}`}
      tabIndex={0}
      className="w-[18%] max-w-52 min-w-30 shrink-0 overflow-y-auto border-r border-line py-1.5 pr-3 -outline-offset-2 select-none"
      onKeyDown={(event) => onListKey(store, event)}
      onDragOver={(event) => {
        // While dragging, a browser reveals the types but not the data. Preventing the default is
        // what permits a drop here.
        if (!event.dataTransfer.types.includes(SLIDE_DRAG)) return;
        event.preventDefault();
        setGap(gapAt(event));
      }}
      onDragLeave={() => setGap(undefined)}
      onDragEnd={() => setGap(undefined)}
      onDrop={(event) => {
        if (!event.dataTransfer.types.includes(SLIDE_DRAG)) return;
        const to = gapAt(event);
        // The gap is counted with the dragged row still in place, so a gap below it is one too
        // high. From index 1, gap 3 becomes 2 and moves by 1; gaps 1 and 2 both move by 0.
        moveCurrentSlide(store, (to > current ? to - 1 : to) - current);
      }}
    >
      {deck.slides.map((slide, index) => (
        <div
          key={slide.id}
          id={`${prefix}${index}`}
          role="option"
          aria-selected={index === current}

          draggable={isEditable}
          className={cn(
            'relative flex border-y-2 border-transparent py-1',
            gap === index && 'border-t-focus',
            gap === index + 1 && gap === deck.slides.length && 'border-b-focus',
          )}
          onPointerDown={() => store.showSlide(slide.id)}
          onDragStart={({ dataTransfer }) => {
            dataTransfer.setData(SLIDE_DRAG, slide.id);
            dataTransfer.effectAllowed = 'move';
          }}
        >
          <span className="sr-only">{`Slide ${index + 1} ${textOf(slide.elements.find(({ role }) => role === 'title'))}`}</span>
          <span
            aria-hidden
            className="shrink-0 text-center text-small text-ink-2"
            style={{ width: NUMBER_WIDTH }}
          >
            {index + 1}
          </span>
          <div
            className={cn(
              'overflow-hidden rounded-1',
              index === current ? 'ring-2 ring-accent-ink' : 'ring ring-line-2',
            )}
          >
            <SlidePicture
              {...{ slide, width, height, theme }}
              scale={Math.max(0, space.width - NUMBER_WIDTH) / width}
            />
          </div>
        </div>
      ))}
    </div>
  );
}
