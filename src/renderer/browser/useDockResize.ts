import { useEffect, useState, type ComponentProps, type RefObject } from 'react';

const DOCK_MIN = 320;
/** What is left for the screen beside the dock. */
const PAGE_MIN = 500;
const KEY_STEPS: Record<string, number> = { ArrowLeft: 32, ArrowRight: -32 };
const STORAGE_KEY = 'tavrin-browser-dock-width';

const readDockWidth = (): number | null => Number(localStorage.getItem(STORAGE_KEY)) || null;

function saveDockWidth(width: number | null): void {
  if (width === null) localStorage.removeItem(STORAGE_KEY);
  else localStorage.setItem(STORAGE_KEY, String(width));
}

/** The dock's width, and what makes its left edge a handle. */
export function useDockResize(panel: RefObject<HTMLElement | null>) {
  const [chosen, setChosen] = useState(readDockWidth);
  const [isDragging, setIsDragging] = useState(false);
  const [{ now, max }, setMeasured] = useState({ now: DOCK_MIN, max: DOCK_MIN });

  useEffect(() => {
    const element = panel.current;
    const row = element?.parentElement;
    if (!element || !row) return undefined;
    const observer = new ResizeObserver(() =>
      setMeasured({ now: element.offsetWidth, max: Math.max(DOCK_MIN, row.clientWidth - PAGE_MIN) }),
    );
    observer.observe(element);
    observer.observe(row);
    return () => observer.disconnect();
  }, [panel]);

  const clamp = (width: number) => Math.round(Math.min(Math.max(width, DOCK_MIN), max));
  const keep = (width: number | null) => {
    setChosen(width);
    saveDockWidth(width);
  };

  const separator: ComponentProps<'div'> = {
    'aria-valuenow': now,
    'aria-valuemin': DOCK_MIN,
    'aria-valuemax': max,
    onPointerDown(event) {
      if (event.button !== 0) return;
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      setIsDragging(true);
    },
    onPointerMove({ clientX }) {
      if (isDragging && panel.current)
        setChosen(clamp(panel.current.getBoundingClientRect().right - clientX));
    },
    onLostPointerCapture() {
      setIsDragging(false);
      saveDockWidth(chosen);
    },
    onKeyDown(event) {
      const step = KEY_STEPS[event.key];
      if (!step || !panel.current) return;
      event.preventDefault();
      keep(clamp(panel.current.offsetWidth + step));
    },
    onDoubleClick: () => keep(null),
  };
  // In CSS, so that a width chosen in a larger window gives way by itself.
  const wanted = chosen === null ? 'min(44%, 540px)' : `${chosen}px`;
  return { width: `clamp(${DOCK_MIN}px, ${wanted}, 100% - ${PAGE_MIN}px)`, isDragging, separator };
}
