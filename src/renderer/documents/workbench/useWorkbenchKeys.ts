/*
 * Turns key presses anywhere in the window into workbench actions. One listener asks `actionOf`
 * what a key means at that moment; if it gets a function, the browser's own reaction is prevented
 * and the function runs.
 */
import { useEffect, useEffectEvent } from 'react';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';

const TEXT_FIELD = '[contenteditable="true"], input, textarea, select, [role="textbox"]';

interface WorkbenchKeys {
  onTogglePalette: () => void;
  onShow: (id: string) => void;
  onClose: (id: string) => void;
}

/** A key that has nothing to act on is let through. */
export function useWorkbenchKeys(handlers: WorkbenchKeys): void {
  // An effect event sees the latest handlers, so the listener need not be attached anew at each
  // render.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const act = actionOf(event, handlers);
    if (!act) return;
    event.preventDefault();
    act();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}

function actionOf(
  event: KeyboardEvent,
  { onTogglePalette, onShow, onClose }: WorkbenchKeys,
): (() => void) | undefined {
  const { focusMode, setFocusMode } = useUIStore.getState();
  const { tabs, activeTabId } = useWorkbenchTabs.getState();
  const key = event.key.toLowerCase();
  if (key === 'escape') {
    const isTyping = event.target instanceof Element && event.target.closest(TEXT_FIELD);
    // A prevented Escape was already used by something else, and one pressed in a text field
    // belongs to that field.
    return focusMode && !isTyping && !event.defaultPrevented ? () => setFocusMode(false) : undefined;
  }
  // With Alt, the digits make headings in the editor; with Shift, lists.
  if (!(event.metaKey || event.ctrlKey) || event.altKey) return undefined;
  // The physical key counts too, for layouts or modifiers that yield another character.
  if (key === '.' || event.code === 'Period') return () => setFocusMode(!focusMode);
  if (key === 'p') return onTogglePalette;
  if (key === 'w') return activeTabId === null ? undefined : () => onClose(activeTabId);

  const active = tabs.findIndex(({ id }) => id === activeTabId);
  const isCycling = key === 'tab' && tabs.length > 1 && active >= 0;
  const isNumbered = /^[1-9]$/.test(key) && !event.defaultPrevented;
  // `at` accepts -1: back from the first of three tabs gives the last, and forward from the last
  // gives 3 % 3 = 0, the first.
  const tab = isCycling
    ? tabs.at((active + (event.shiftKey ? -1 : 1)) % tabs.length)
    : isNumbered
      ? tabs[Number(key) - 1]
      : undefined;
  return tab && (() => onShow(tab.id));
}
