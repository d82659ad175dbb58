/** How much of an element's width must be in view to be worth pointing at. */
const MIN_VISIBLE_PART = 0.75;

export const isShown = (selector: string): boolean =>
  document.querySelector(selector)?.checkVisibility({ visibilityProperty: true, opacityProperty: true }) ??
  false;

/** Whether an element is shown and not scrolled or cut out of view sideways. */
export function isTourable(selector: string): boolean {
  const element = document.querySelector(selector);
  if (!element || !isShown(selector)) return false;
  const { left, right, width } = element.getBoundingClientRect();
  for (
    let around = element.parentElement;
    around && around !== document.body;
    around = around.parentElement
  ) {
    if (getComputedStyle(around).overflowX === 'visible') continue;
    const frame = around.getBoundingClientRect();
    const visible = Math.min(right, frame.right) - Math.max(left, frame.left);
    if (visible < width * MIN_VISIBLE_PART) return false;
  }
  return true;
}
