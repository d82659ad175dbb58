import { useEffect } from 'react';

const OPEN_LAYERS = [
  '[role="dialog"][data-state="open"]',
  '[role="alertdialog"][data-state="open"]',
  '[data-scrim][data-state="open"]',
  '[role="menu"][data-state="open"]',
  '[data-radix-popper-content-wrapper]',
].join(',');

const isLeftLocked = () =>
  document.body.style.pointerEvents === 'none' && !document.querySelector(OPEN_LAYERS);

/**
 * Dialogs and menus lock the page while they are open. One that goes away without unlocking it would
 * leave the window dead to the mouse, so the lock is lifted once nothing open explains it.
 */
export function PointerEventsSafetyNet() {
  useEffect(() => {
    let frame = 0;
    const observer = new MutationObserver(() => {
      if (!isLeftLocked()) return;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        if (isLeftLocked()) document.body.style.pointerEvents = '';
      });
    });
    observer.observe(document.body, {
      attributes: true,
      attributeFilter: ['style'],
      childList: true,
      subtree: true,
    });
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, []);
  return null;
}
