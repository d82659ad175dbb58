import { useCallback, useEffect, useRef, useState } from 'react';

const AWAY_PX = 50;
const AT_END_PX = 4;
const TOUCH_PX = 2;
/** How long a scroll that the window made itself goes on to report. */
const PROGRAMMATIC_MS = 150;
const UPWARD_KEYS: ReadonlySet<string> = new Set(['ArrowUp', 'PageUp', 'Home']);

/** Keeps the newest line of a conversation in view until the owner scrolls away from it. */
export function useScrollFollowing() {
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const userHasScrolledUpRef = useRef(false);
  const programmatic = useRef({ until: 0, top: 0 });
  /** Called right after the window has scrolled by itself. */
  const markProgrammaticScroll = useCallback(() => {
    programmatic.current = { until: performance.now() + PROGRAMMATIC_MS, top: container?.scrollTop ?? 0 };
  }, [container]);

  useEffect(() => {
    if (!container) return undefined;
    const listeners = new AbortController();
    const listen = <Type extends keyof HTMLElementEventMap>(
      type: Type,
      listener: (event: HTMLElementEventMap[Type]) => void,
    ) => container.addEventListener(type, listener, { passive: true, signal: listeners.signal });
    const leave = () => void (userHasScrolledUpRef.current = true);
    // While a reply grows, the window scrolls all the time. Whoever goes further up in between is not pulled back.
    // A slow window may tell late of its own scroll: the view is then still where it was put.
    const isProgrammatic = () => {
      const { until, top } = programmatic.current;
      return (
        container.scrollTop === top || (performance.now() <= until && container.scrollTop >= top - AWAY_PX)
      );
    };
    let touchY: number | undefined;
    let laidOut = { height: container.scrollHeight, shown: container.clientHeight };

    listen('scroll', () => {
      const { scrollHeight: height, clientHeight: shown } = container;
      const below = height - container.scrollTop - shown;
      // Another size of the window, or a text that became shorter, moves the view without the owner.
      const isMoved = height < laidOut.height || shown !== laidOut.shown;
      laidOut = { height, shown };
      if (below <= AT_END_PX) userHasScrolledUpRef.current = false;
      else if (below > AWAY_PX && !isMoved && !isProgrammatic()) leave();
    });
    listen('wheel', ({ deltaY }) => deltaY < 0 && leave());
    listen('touchstart', ({ touches }) => void (touchY = touches[0]?.clientY));
    listen('touchmove', ({ touches }) => {
      const y = touches[0]?.clientY;
      if (y !== undefined && touchY !== undefined && y - touchY > TOUCH_PX) leave();
      touchY = y;
    });
    listen('keydown', ({ key }) => UPWARD_KEYS.has(key) && leave());
    return () => listeners.abort();
  }, [container]);

  return {
    scrollRef: setContainer,
    scrollContainer: container,
    userHasScrolledUpRef,
    markProgrammaticScroll,
  };
}
