import type { BrowserFrame } from '#shared/browser/liveView.ts';

/** By connection, so that a view that moves between dock and sheet is never blank. */
export const lastFrames = new Map<string, BrowserFrame>();

export const forgetBrowserFrames = (connectionId: string): void => void lastFrames.delete(connectionId);

export async function paintFrame(canvas: HTMLCanvasElement, frame: BrowserFrame): Promise<void> {
  const text = atob(frame.data);
  const bytes = new Uint8Array(text.length);
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
  const image = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
  // Setting a size clears the canvas, even the size that it has.
  if (canvas.width !== frame.width) canvas.width = frame.width;
  if (canvas.height !== frame.height) canvas.height = frame.height;
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  image.close();
}

interface FrameTaker {
  offer: (frame: BrowserFrame) => void;
  dispose(): void;
}

/** Paints one frame at a time; of those that come meanwhile only the newest waits. */
export function createFramePainter(paint: (frame: BrowserFrame) => Promise<void>): FrameTaker {
  let waiting: BrowserFrame | undefined;
  let isPainting = false;
  let isDisposed = false;

  async function paintWaiting(): Promise<void> {
    isPainting = true;
    while (waiting && !isDisposed) {
      const frame = waiting;
      waiting = undefined;
      // The next frame replaces one that cannot be decoded.
      await paint(frame).catch(() => {});
    }
    isPainting = false;
  }

  return {
    offer(frame) {
      waiting = frame;
      if (!isPainting) void paintWaiting();
    },
    dispose: () => void (isDisposed = true),
  };
}

interface FrameHold extends FrameTaker {
  /** Only ever makes the hold longer. */
  holdUntil(time: number): void;
}

/** Keeps back what a press did to the page until the cursor is seen to press. */
export function createFrameHold(
  deliver: (frame: BrowserFrame) => void,
  clock: { now(): number } = performance,
): FrameHold {
  let end = -Infinity;
  let waiting: BrowserFrame | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDisposed = false;

  function deliverWhenDue(): void {
    clearTimeout(timer);
    const frame = waiting;
    if (!frame || isDisposed) return;
    const left = end - clock.now();
    if (left > 0) {
      timer = setTimeout(deliverWhenDue, Math.ceil(left));
      return;
    }
    waiting = undefined;
    deliver(frame);
  }

  return {
    holdUntil: (time) => void (end = Math.max(end, time)),
    offer(frame) {
      waiting = frame;
      deliverWhenDue();
    },
    dispose: () => void (isDisposed = true),
  };
}
