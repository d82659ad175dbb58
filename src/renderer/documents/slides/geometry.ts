/** Moving, resizing and snapping, in the deck's own points. */
import type { SlideElement, SlideRect } from '#shared/slides/index.ts';

const MIN_SIZE = 8;

export interface Point {
  x: number;
  y: number;
}

/** The side that a handle moves on each axis: -1 the first, 1 the last, 0 neither. */
export type Handle = Point;

/** The upright and the level line that something has snapped to. */
export type Guides = Partial<Point>;

interface Snapping {
  /** The slide and the elements that stay. */
  targets: SlideRect[];
  reach: number;
}

const linesOf = ({ x, y, w, h }: SlideRect, axis: keyof Point) =>
  axis === 'x' ? [x, x + w / 2, x + w] : [y, y + h / 2, y + h];

function snap(own: number[], axis: keyof Point, { targets, reach }: Snapping): { by: number; line?: number } {
  const near = targets
    .flatMap((target) => linesOf(target, axis))
    .flatMap((line) => own.map((at) => ({ line, by: line - at })))
    .filter(({ by }) => Math.abs(by) < reach);
  return near.toSorted((a, b) => Math.abs(a.by) - Math.abs(b.by))[0] ?? { by: 0 };
}

export function boundsOf(rects: SlideRect[]): SlideRect {
  const [x, y] = [Math.min(...rects.map((r) => r.x)), Math.min(...rects.map((r) => r.y))];
  return {
    x,
    y,
    w: Math.max(...rects.map((r) => r.x + r.w)) - x,
    h: Math.max(...rects.map((r) => r.y + r.h)) - y,
  };
}

export const encloses = (outer: SlideRect, { x, y, w, h }: SlideRect): boolean =>
  x >= outer.x && y >= outer.y && x + w <= outer.x + outer.w && y + h <= outer.y + outer.h;

/** How far a box really goes: its edges and its middle snap. `isStraight` keeps it to the stronger direction. */
export function snappedMove(box: SlideRect, delta: Point, snapping: Snapping, isStraight: boolean) {
  const held = isStraight && (Math.abs(delta.x) > Math.abs(delta.y) ? 'y' : 'x');
  const along = (axis: keyof Point) => {
    if (axis === held) return { distance: 0 };
    const distance = Math.round(delta[axis]);
    const { by, line } = snap(
      linesOf(box, axis).map((at) => at + distance),
      axis,
      snapping,
    );
    return { distance: distance + by, line };
  };
  const [x, y] = [along('x'), along('y')];
  return { delta: { x: x.distance, y: y.distance }, guides: { x: x.line, y: y.line } };
}

function turn({ x, y }: Point, degrees: number): Point {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)];
  return { x: x * cos - y * sin, y: x * sin + y * cos };
}

const tidy = (length: number) => Math.round(length * 100) / 100;

/** The side opposite the handle stays where it is seen, also on a turned element. */
export function resize(
  { rect, rotation = 0 }: Pick<SlideElement, 'rect' | 'rotation'>,
  handle: Handle,
  delta: Point,
  snapping: Snapping,
  keepsRatio: boolean,
): { rect: SlideRect; guides: Guides } {
  const pull = turn(delta, -rotation);
  const isScaled = keepsRatio && handle.x !== 0 && handle.y !== 0 && rect.w > 0 && rect.h > 0;
  const along = (axis: keyof Point, size: number) => {
    if (handle[axis] === 0) return { size };
    const distance = Math.round(pull[axis]);
    const edge = rect[axis] + (handle[axis] > 0 ? size : 0) + distance;
    const { by, line } = snap(rotation || isScaled ? [] : [edge], axis, snapping);
    return { size: Math.max(Math.min(size, MIN_SIZE), size + handle[axis] * (distance + by)), line };
  };
  const [x, y] = [along('x', rect.w), along('y', rect.h)];
  const ratio = Math.max(x.size / rect.w, y.size / rect.h);
  const [w, h] = isScaled ? [rect.w * ratio, rect.h * ratio] : [x.size, y.size];
  const shift = turn({ x: (handle.x * (w - rect.w)) / 2, y: (handle.y * (h - rect.h)) / 2 }, rotation);
  return {
    rect: {
      x: tidy(rect.x + (rect.w - w) / 2 + shift.x),
      y: tidy(rect.y + (rect.h - h) / 2 + shift.y),
      w: tidy(w),
      h: tidy(h),
    },
    guides: { x: x.line, y: y.line },
  };
}

/** The rotation that points the box's top at the pointer. It rests at every 45 degrees, in steps at every 15. */
export function rotationTowards({ x, y, w, h }: SlideRect, pointer: Point, inSteps: boolean): number {
  const angle = (Math.atan2(pointer.x - x - w / 2, y + h / 2 - pointer.y) * 180) / Math.PI + 360;
  const step = inSteps ? 15 : Math.abs(angle - Math.round(angle / 45) * 45) < 3 ? 45 : 1;
  return (Math.round(angle / step) * step) % 360;
}
