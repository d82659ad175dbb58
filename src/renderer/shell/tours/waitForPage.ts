const START_DELAY_MS = 600;
const SETTLE_MS = 250;
const POLL_MS = 200;
const READY_TIMEOUT_MS = 10_000;

interface PageWait {
  /** The owner asked: it starts as soon as it can. */
  requested: boolean;
  isOnPage: () => boolean;
  isReady: () => boolean;
  begin: () => void;
}

/** Begins once the page is ready. Gives up when the owner leaves it, or when it takes too long. */
export function waitForPage({ requested, isOnPage, isReady, begin }: PageWait): () => void {
  const deadline = Date.now() + READY_TIMEOUT_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const start = () => {
    if (isOnPage()) begin();
  };
  const check = () => {
    if (!isOnPage()) return;
    if (!isReady()) {
      if (Date.now() < deadline) timer = setTimeout(check, POLL_MS);
    } else if (requested) start();
    else timer = setTimeout(start, SETTLE_MS);
  };
  if (requested) check();
  else timer = setTimeout(check, START_DELAY_MS);
  return () => clearTimeout(timer);
}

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
