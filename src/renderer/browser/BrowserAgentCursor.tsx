/*
 * Draws the agent's pointer, and a ring for each press, over the picture of a page. Positions
 * arrive in page coordinates and are turned into percentages of the box; without a place for the
 * pointer, nothing is drawn. CSS moves the arrow, while the ring waits for the arrow to arrive and
 * then plays once. Readers who prefer reduced motion get a jump and a still ring.
 */
import { useEffect, useRef } from 'react';
import { useMediaQuery } from '#renderer/ui/useMediaQuery.ts';
import type { BrowserPointer, PagePoint } from '#shared/browser/liveView.ts';
import { pageToCanvasPercent, type Size } from './geometry.ts';

const EASE = 'cubic-bezier(0.3, 0, 0.2, 1)';
const RING_MS = 450;

export interface CursorMotion {
  pointer: PagePoint;
  moveMs: number;
  press: BrowserPointer['press'];
  /** Until the cursor has arrived where it presses. */
  pressDelayMs: number;
}

/** Where the agent points and presses. It lies on a stranger's page, so its colours do not follow the theme. */
export function BrowserAgentCursor(props: CursorMotion & { box: Size; frame: Size }) {
  const { pointer, moveMs, press, pressDelayMs, box, frame } = props;
  const isStill = useMediaQuery('(prefers-reduced-motion: reduce)');
  const place = pageToCanvasPercent(pointer, box, frame);
  if (!place) return null;
  // Without a press, or without a place for it, there is no ring. Its key is the press's `seq`, so
  // a second press on the same spot mounts a new ring and plays again.
  const pressPlace = press && pageToCanvasPercent(press, box, frame);
  // A percentage in `translate` refers to the element itself. The moving layer therefore fills the
  // box, which makes 50% mean half the box and not half the arrow.
  return (
    <div aria-hidden className="pointer-events-none absolute inset-0">
      {pressPlace && <PressRing key={press.seq} {...pressPlace} delayMs={pressDelayMs} isStill={isStill} />}
      <div
        className="absolute inset-0"
        style={{
          transform: `translate(${place.left}%, ${place.top}%)`,
          transition: isStill ? 'none' : `transform ${moveMs}ms ${EASE}`,
        }}
      >
        <svg width="18" height="22" viewBox="0 0 18 22" className="overflow-visible">
          <path
            d="M0 0v18l5-4.5 3.5 8 3.5-1.5-3.5-7.5h7z"
            fill="#194236"
            stroke="#fff"
            strokeWidth="1.5"
            strokeLinejoin="round"
          />
        </svg>
      </div>
    </div>
  );
}

function PressRing({
  left,
  top,
  delayMs,
  isStill,
}: {
  left: number;
  top: number;
  delayMs: number;
  isStill: boolean;
}) {
  const ring = useRef<HTMLSpanElement>(null);
  // The ring rests at opacity 0, so it is invisible during the delay and again once the animation
  // ends. A negative delay would start it partway through, hence the floor of 0.
  useEffect(() => {
    if (isStill) return undefined;
    const animation = ring.current?.animate(
      { scale: [0.35, 1], opacity: [0.9, 0] },
      { duration: RING_MS, delay: Math.max(delayMs, 0), easing: 'ease-out' },
    );
    return () => animation?.cancel();
  }, [delayMs, isStill]);
  return (
    <span
      ref={ring}
      style={{ left: `${left}%`, top: `${top}%`, opacity: isStill ? 0.6 : 0 }}
      className="absolute -m-4.5 size-9 rounded-full border-2 border-[#1c6b91] bg-[#1c6b9133]"
    />
  );
}
