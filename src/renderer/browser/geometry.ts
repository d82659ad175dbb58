/*
 * Converts between pointer positions and points of the page, for a picture drawn as large as fits
 * in its box. Both directions go through fitContain, so they agree on the bars beside the picture,
 * and both give null when a size is empty. The frame counts only for its proportions; points are
 * measured in the viewport.
 */
import { BROWSER_VIEWPORT, type PagePoint } from '#shared/browser/liveView.ts';

export interface Size {
  width: number;
  height: number;
}

/**
 * The negated comparison makes NaN count as empty too.
 */
const isEmpty = ({ width, height }: Size) => !(width > 0 && height > 0);
const clamp = (value: number, max: number) => Math.min(Math.max(value, 0), max);

/** Where content is drawn in a box: as large as fits, in its own proportions, centred. */
function fitContain(box: Size, content: Size): PagePoint & Size {
  if (isEmpty(box) || isEmpty(content)) return { x: 0, y: 0, width: 0, height: 0 };
  const scale = Math.min(box.width / content.width, box.height / content.height);
  const [width, height] = [content.width * scale, content.height * scale];
  return { x: (box.width - width) / 2, y: (box.height - height) / 2, width, height };
}

/** The page's point under the pointer, or the nearest one when the pointer is not `inside`. */
export function pointerToPage(
  pointer: { clientX: number; clientY: number },
  canvasRect: Size & { left: number; top: number },
  frame: Size,
  viewport: Size = BROWSER_VIEWPORT,
): (PagePoint & { inside: boolean }) | null {
  const drawn = fitContain(canvasRect, frame);
  if (isEmpty(drawn) || isEmpty(viewport)) return null;
  const across = (pointer.clientX - canvasRect.left - drawn.x) / drawn.width;
  // In a canvas 500 square with top 20, a 1000 by 500 frame is drawn 250 high, starting 125 down.
  // A clientY of 270 then gives 125 / 250 = 0.5.
  const down = (pointer.clientY - canvasRect.top - drawn.y) / drawn.height;
  // The far edge rounds to the viewport's full size, one past the last point, hence the limit.
  return {
    x: clamp(Math.round(across * viewport.width), viewport.width - 1),
    y: clamp(Math.round(down * viewport.height), viewport.height - 1),
    inside: across === clamp(across, 1) && down === clamp(down, 1),
  };
}

export function pageToCanvasPercent(
  point: PagePoint,
  box: Size,
  frame: Size,
  viewport: Size = BROWSER_VIEWPORT,
): { left: number; top: number } | null {
  const drawn = fitContain(box, frame);
  if (isEmpty(drawn) || isEmpty(viewport)) return null;
  return {
    left: ((drawn.x + clamp(point.x / viewport.width, 1) * drawn.width) / box.width) * 100,
    top: ((drawn.y + clamp(point.y / viewport.height, 1) * drawn.height) / box.height) * 100,
  };
}
