import { useEffect, useEffectEvent } from 'react';

const isMac = () => window.desktopApi?.platform === 'darwin';

/** As the owner reads it: ⌘K or Ctrl K. */
export const shortcutLabel = (key: string): string =>
  isMac() ? `⌘${key.toUpperCase()}` : `Ctrl ${key.toUpperCase()}`;

/** Runs when the key is pressed with Ctrl, or with ⌘ on a Mac, wherever the focus is. */
export function useShortcut(key: string, run: () => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { ctrlKey, metaKey, altKey, shiftKey } = event;
    const isHeld = isMac() ? metaKey && !ctrlKey : ctrlKey && !metaKey;
    if (!isHeld || altKey || shiftKey || event.key.toLowerCase() !== key) return;
    event.preventDefault();
    run();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}
