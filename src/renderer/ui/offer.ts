const SHOWN_MS = 10_000;

/**
 * Gives a toast a button, and the owner the time to reach it. A slow computer may spend the few seconds of an ordinary
 * toast on drawing the page behind it.
 */
export const offer = (label: string, onClick: () => void) => ({
  action: { label, onClick },
  duration: SHOWN_MS,
});
