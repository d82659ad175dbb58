/**
 * Checks the elements below a root and returns one line of text for each finding: a control
 * without a name, or text whose contrast with its ground is under 4.5. Running animations are
 * finished first, because the contrast is worked out from computed colours. These are mixed on one
 * shared canvas of a single pixel, layer by layer, and the resulting RGB values are compared by
 * luminance.
 */
const CONTROLS =
  'a[href], button, input, textarea, select, [tabindex]:not([tabindex="-1"]), [role="menuitem"], [role="img"]';

const textOf = (ids: string) =>
  ids
    .split(' ')
    .map((id) => document.getElementById(id)?.textContent ?? '')
    .join(' ');

/**
 * Joins every source of a name instead of ranking them, since the caller only asks whether the
 * result is empty. `labels` is null on hidden inputs, hence the fallback to an empty list.
 */
function nameOf(element: Element): string {
  const labels = 'labels' in element ? [...((element.labels as NodeListOf<Element> | null) ?? [])] : [];
  return [
    element.getAttribute('aria-label'),
    textOf(element.getAttribute('aria-labelledby') ?? ''),
    ...labels.map((label) => label.textContent),
    element.textContent,
  ]
    .join('')
    .trim();
}

const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });

/** A colour laid over an opaque one. */
function paint(ground: number[], color: string): number[] {
  if (!canvas) throw new Error('No canvas to mix colours on');
  // The ground has to be filled first: a translucent colour then blends with it, so
  // half-transparent black over white comes out near 128 in each channel, and a fully transparent
  // one leaves the ground as it was.
  canvas.fillStyle = `rgb(${ground.join(' ')})`;
  canvas.fillRect(0, 0, 1, 1);
  canvas.fillStyle = color;
  canvas.fillRect(0, 0, 1, 1);
  return Array.from(canvas.getImageData(0, 0, 1, 1).data).slice(0, 3);
}

/**
 * Recurses to the outermost ancestor, starts there from white, and paints each background on the
 * way back in, so that translucent layers add up in the order in which they are seen.
 */
function groundOf(element: Element): number[] {
  const above = element.parentElement ? groundOf(element.parentElement) : [255, 255, 255];
  return paint(above, getComputedStyle(element).backgroundColor);
}

function luminance(color: number[]): number {
  const [r = 0, g = 0, b = 0] = color.map((part) => {
    const value = part / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

function contrastOf(element: Element): number {
  const ground = groundOf(element);
  const [low = 0, high = 0] = [ground, paint(ground, getComputedStyle(element).color)]
    .map(luminance)
    .toSorted((a, b) => a - b);
  // Sorting has put the darker one below, so the ratio is at least 1. Black on white gives (1 +
  // 0.05) / (0 + 0.05) = 21.
  return (high + 0.05) / (low + 0.05);
}

const hasOwnText = (element: Element) =>
  [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim());

/** Controls without a name, and text that cannot be read on its ground. Empty when all is well. */
export function accessibilityFindings(root: Element): string[] {
  for (const animation of document.getAnimations()) {
    // Colours are judged where they come to rest; a spinner never does.
    if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish();
  }
  const nameless = [...root.querySelectorAll(CONTROLS)]
    .filter(
      (element) => !element.closest('[aria-hidden="true"], [data-radix-focus-guard]') && !nameOf(element),
    )
    .map((element) => `no name: ${element.outerHTML.slice(0, 120)}`);
  const pale = [...root.querySelectorAll('*')]
    .filter(
      (element) =>
        hasOwnText(element) &&
        !element.closest('.sr-only, :disabled, [aria-disabled="true"], [data-disabled]') &&
        contrastOf(element) < 4.5,
    )
    .map((element) => `contrast ${contrastOf(element).toFixed(1)}: ${element.textContent}`);
  return [...nameless, ...pale];
}
