/*
 * Draws a tour as a dialog that stands beside a lit element. The position picks a step, `useLight`
 * follows that step's element and returns its box, and `besideLight` turns side and alignment into
 * CSS anchor placement for the card. Without a box, because the step names no element or the
 * element is gone, the card stands in the middle of the window. Closing the dialog and the last
 * button both end in `onDone`; the owner of this component then has to take it away.
 */
import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { useLayoutEffect, useState, type CSSProperties } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { raisedStyles } from '#renderer/ui/layers.ts';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import type { TourStep } from './tourSteps.ts';
import './tours.css';

/** How far the light reaches beyond the element. */
const LIGHT_MARGIN = 6;
/**
 * Set on both sides of the axis, so the gap remains when the browser flips the card to the other
 * side.
 */
const CARD_DISTANCE = 12;

/**
 * The card shares the edge that `align` names and spreads away from it: `start` below an element
 * lines up the left edges and grows to the right.
 */
const alongAreas = {
  horizontal: { start: 'span-right', center: '', end: 'span-left' },
  vertical: { start: 'span-bottom', center: '', end: 'span-top' },
};

/**
 * Tried in this order when the card does not fit; the centre comes last.
 */
const FALLBACKS = 'flip-block, flip-inline, flip-block flip-inline, --tour-center';

/** Where the card stands, as seen from the light. */
function besideLight({ side = 'bottom', align = 'center' }: TourStep, position: number): CSSProperties {
  const isStacked = side === 'top' || side === 'bottom';
  const along = isStacked ? alongAreas.horizontal : alongAreas.vertical;
  return {
    positionArea: `${side} ${along[align]}`.trim(),
    [isStacked ? 'marginBlock' : 'marginInline']: CARD_DISTANCE,
    // The browser keeps to the place that fitted last for as long as the list stays the same.
    positionTryFallbacks: position % 2 === 0 ? FALLBACKS : `${FALLBACKS}, --tour-center`,
  };
}

interface TourOverlayProps {
  steps: readonly TourStep[];
  /** However the owner leaves. */
  onDone: () => void;
}

/** Dims the page but for one element at a time, and says beside it what it is for. */
export function TourOverlay({ steps, onDone }: TourOverlayProps) {
  // Starts at 0 for each mount; PageTourHost sets the tour's id as key, so another tour does not
  // begin halfway through.
  const [position, setPosition] = useState(0);
  const step = steps[position];
  const light = useLight(step?.element);
  // Stands after the hooks, which must run in the same order each time. It covers an empty list of
  // steps.
  if (!step) return null;
  const isLast = position === steps.length - 1;
  return (
    <Primitive.Root open onOpenChange={(open) => !open && onDone()}>
      <Primitive.Portal>
        <div
          className="tour-light fade pointer-events-none fixed z-40"
          style={light ?? { left: '50%', top: '50%' }}
        />
        <Primitive.Content
          onCloseAutoFocus={returnToPage}
          style={light ? besideLight(step, position) : undefined}
          className={cn(
            raisedStyles,
            'rise fixed h-fit p-4 shadow-3',
            step.items ? 'w-96' : 'w-80',
            light ? 'tour-card' : 'inset-0 m-auto',
          )}
        >
          <div aria-live="polite">
            <Primitive.Title className="pr-8 text-title">{step.title}</Primitive.Title>
            <Primitive.Description className="mt-1 text-ui text-ink-2">
              {step.description}
            </Primitive.Description>
          </div>
          {step.items && (
            <ul className="mt-3 grid gap-2 text-ui text-ink-2">
              {step.items.map(({ icon: Icon, title, text }) => (
                <li key={title} className="flex gap-2.5">
                  <Icon aria-hidden className="mt-px text-ink-3" />
                  <span>
                    <b className="text-ink">{title}</b> {text}
                  </span>
                </li>
              ))}
            </ul>
          )}
          <footer className="mt-4 flex items-center justify-end gap-2">
            {steps.length > 1 && (
              <p className="mr-auto text-small text-ink-3">
                {position + 1} of {steps.length}
              </p>
            )}
            {position > 0 && (
              <Button size="sm" onClick={() => setPosition(position - 1)}>
                Back
              </Button>
            )}
            <Button
              size="sm"
              variant="accent"
              autoFocus
              onClick={() => (isLast ? onDone() : setPosition(position + 1))}
            >
              {isLast ? 'Got it' : 'Next'}
            </Button>
          </footer>
          <Primitive.Close asChild>
            <IconButton icon={X} label="Close tour" className="absolute top-3 right-3" />
          </Primitive.Close>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

/** The lit box around an element, wherever the element moves. */
function useLight(selector: string | undefined): CSSProperties | null {
  const [box, setBox] = useState<{ left: number; top: number; width: number; height: number } | null>(null);
  // A layout effect, so the first box is known before the browser paints and the card does not
  // flash in the middle.
  useLayoutEffect(() => {
    if (!selector) return;
    document.querySelector(selector)?.scrollIntoView({ block: 'nearest' });
    let frame = 0;
    // Looks the element up anew in each frame, so scrolling, resizing and a replaced element are
    // all followed.
    const follow = () => {
      const rect = document.querySelector(selector)?.getBoundingClientRect();
      setBox((last) => {
        if (!rect) return null;
        // An element at left 100, top 200, 80 wide and 30 high gives a box at 94 and 194, 92 wide
        // and 42 high.
        const next = {
          left: rect.left - LIGHT_MARGIN,
          top: rect.top - LIGHT_MARGIN,
          width: rect.width + 2 * LIGHT_MARGIN,
          height: rect.height + 2 * LIGHT_MARGIN,
        };
        const isSame =
          last && Object.entries(next).every(([key, value]) => last[key as keyof typeof next] === value);
        // Returning the same object lets React skip the drawing; a new one would redraw the
        // overlay in every frame.
        return isSame ? last : next;
      });
      frame = requestAnimationFrame(follow);
    };
    follow();
    return () => {
      // Stops the loop of the step before, which would otherwise go on setting its own box over
      // the new one.
      cancelAnimationFrame(frame);
      setBox(null);
    };
  }, [selector]);
  return box;
}
