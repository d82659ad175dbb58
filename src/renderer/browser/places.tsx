import { Dialog } from 'radix-ui';
import { useRef } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { raisedStyles, scrimStyles } from '#renderer/ui/layers.ts';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import { BrowserLiveView } from './BrowserLiveView.tsx';
import type { ShownBrowser } from './useBrowserLiveState.ts';
import { useDockResize } from './useDockResize.ts';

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
  const shrink = () => {
    // A slip beside the page must not take it from under the owner's hands.
    if (state.control || state.handOff) return;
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
