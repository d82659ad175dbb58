/*
 * Gives the live view its two places: a dock whose width can be changed, and a modal sheet. Both
 * pass the same browser state to BrowserLiveView, keyed by connection so that another browser
 * starts with fresh component state. The dock takes its width from useDockResize, which combines a
 * stored choice, measured limits and a CSS clamp, while the sheet shrinks by changing the expanded
 * flag in the live state.
 */
import { Dialog } from 'radix-ui';
import { useEffect, useRef, useState, type ComponentProps, type RefObject } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { raisedStyles, scrimStyles } from '#renderer/ui/layers.ts';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import { BrowserLiveView } from './BrowserLiveView.tsx';
import type { ShownBrowser } from './useBrowserLiveState.ts';

const TITLE = 'Live view of the browser';

export function BrowserLiveDock(browser: ShownBrowser) {
  const panel = useRef<HTMLElement>(null);
  const { width, isDragging, separator } = useDockResize(panel);
  return (
    <aside
      ref={panel}
      aria-label={TITLE}
      style={{ width }}
      className="relative flex shrink-0 border-l border-line bg-sheet"
    >
      <div
        role="separator"
        aria-orientation="vertical"
        aria-label="Resize the browser panel"
        title="Drag to resize · double-click to reset"
        tabIndex={0}
        {...separator}
        className={cn(
          'absolute inset-y-0 -left-0.75 z-10 w-1.5 cursor-col-resize touch-none -outline-offset-2 hover:bg-line-2',
          isDragging && 'bg-line-2',
        )}
      />
      {isDragging && <div className="fixed inset-0 z-50 cursor-col-resize select-none" />}
      <BrowserLiveView key={browser.state.connectionId} {...browser} mode="dock" />
    </aside>
  );
}

export function BrowserLiveSheet(browser: ShownBrowser) {
  const { state, applyState, patchState } = browser;
  const content = useRef<HTMLDivElement>(null);
  const setLiveView = api.browser.setLiveView.useMutation({ onSuccess: applyState });
  // Radix calls this for a request to close, such as Escape or a press on the scrim. The dialog's
  // open prop is fixed, so it goes away only by being unmounted, and a refused request changes
  // nothing.
  const shrink = () => {
    // A slip beside the page must not take it from under the owner's hands.
    if (state.control || state.handOff) return;
    // The patch shows the change at once; the answer to the mutation then replaces it through
    // applyState.
    patchState({ expanded: false });
    setLiveView.mutate({ connectionId: state.connectionId, open: true, expanded: false });
  };
  return (
    <Dialog.Root open onOpenChange={shrink}>
      <Dialog.Portal>
        <Dialog.Overlay data-scrim className={scrimStyles} />
        <Dialog.Content
          ref={content}
          aria-describedby={undefined}
          // It may open while the owner types elsewhere: no key of theirs may press a button or reach the page.
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            content.current?.focus();
          }}
          onCloseAutoFocus={returnToPage}
          className={cn(
            raisedStyles,
            'rise fixed inset-0 m-auto flex h-fit max-h-[calc(100vh-2rem)] w-[calc(100vw-2rem)] max-w-225 flex-col shadow-3',
          )}
        >
          <Dialog.Title className="sr-only">{TITLE}</Dialog.Title>
          <BrowserLiveView key={state.connectionId} {...browser} mode="sheet" />
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

const DOCK_MIN = 320;
/** What is left for the screen beside the dock. */
const PAGE_MIN = 500;
/**
 * The handle is on the dock's left edge, so moving it left makes the dock wider.
 */
const KEY_STEPS: Record<string, number> = { ArrowLeft: 32, ArrowRight: -32 };
const STORAGE_KEY = 'tavrin-browser-dock-width';

/**
 * A missing, zero or non-numeric entry gives null, which stands for the default width.
 */
const readDockWidth = (): number | null => Number(localStorage.getItem(STORAGE_KEY)) || null;

function saveDockWidth(width: number | null): void {
  if (width === null) localStorage.removeItem(STORAGE_KEY);
  else localStorage.setItem(STORAGE_KEY, String(width));
}

/** The dock's width, and what makes its left edge a handle. */
function useDockResize(panel: RefObject<HTMLElement | null>) {
  const [chosen, setChosen] = useState(readDockWidth);
  const [isDragging, setIsDragging] = useState(false);
  const [{ now, max }, setMeasured] = useState({ now: DOCK_MIN, max: DOCK_MIN });

  useEffect(() => {
    const element = panel.current;
    const row = element?.parentElement;
    if (!element || !row) return undefined;
    // A row 1200 wide allows a dock of 700. In a row of 700 the limit stays at 320 instead of
    // falling to 200, so it never drops below the minimum.
    const observer = new ResizeObserver(() =>
      setMeasured({ now: element.offsetWidth, max: Math.max(DOCK_MIN, row.clientWidth - PAGE_MIN) }),
    );
    observer.observe(element);
    // The row can change while the dock keeps its width, and the limit depends on the row.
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
      // Capture keeps the moves coming to the narrow handle when the pointer leaves it. Losing the
      // capture ends the drag, also when the pointer is cancelled.
      event.currentTarget.setPointerCapture(event.pointerId);
      setIsDragging(true);
    },
    onPointerMove({ clientX }) {
      // The dock's right edge is the fixed side: with it at 1200 and the pointer at 800, the width
      // is 400.
      if (isDragging && panel.current)
        setChosen(clamp(panel.current.getBoundingClientRect().right - clientX));
    },
    onLostPointerCapture() {
      setIsDragging(false);
      // Moves change only the state; the width is stored once, at the end.
      saveDockWidth(chosen);
    },
    onKeyDown(event) {
      const step = KEY_STEPS[event.key];
      if (!step || !panel.current) return;
      event.preventDefault();
      // Steps from the width on screen, since the chosen one may be null or more than the window
      // now allows.
      keep(clamp(panel.current.offsetWidth + step));
    },
    onDoubleClick: () => keep(null),
  };
  // In CSS, so that a width chosen in a larger window gives way by itself.
  const wanted = chosen === null ? 'min(44%, 540px)' : `${chosen}px`;
  // In a row 1000 wide the default is 440, below the limit of 500. Where the limit falls under the
  // minimum, CSS lets the minimum win, as the measured limit does.
  return { width: `clamp(${DOCK_MIN}px, ${wanted}, 100% - ${PAGE_MIN}px)`, isDragging, separator };
}
