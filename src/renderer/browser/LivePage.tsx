/*
 * Draws the frames of one connection's browser on a canvas and spreads the handlers of
 * usePageInput onto it. Frames run from a subscription through a hold, which can delay them until
 * the drawn cursor has arrived at a press, and then through a painter that takes one at a time. A
 * second subscription moves that cursor and, through a shared ref, sets the end of the hold.
 */
import { useEffect, useRef, useState, type RefObject } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { BROWSER_VIEWPORT } from '#shared/browser/liveView.ts';
import { BrowserAgentCursor, type CursorMotion } from './BrowserAgentCursor.tsx';
import { createFrameHold, createFramePainter, lastFrames, paintFrame } from './frames.ts';
import type { Size } from './geometry.ts';
import { usePageInput, type PageInputOptions } from './usePageInput.ts';

/** The picture of the page, which under the owner's control takes their mouse and keys. */
export function LivePage({ hasPage, ...options }: PageInputOptions & { hasPage: boolean }) {
  const { connectionId, control } = options;
  const canvas = useRef<HTMLCanvasElement>(null);
  const { frame, motion } = useLivePicture(canvas, connectionId, control);
  const input = usePageInput(options);

  const [box, setBox] = useState<Size>({ width: 0, height: 0 });
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => entry && setBox(entry.contentRect));
    if (canvas.current) observer.observe(canvas.current);
    return () => observer.disconnect();
  }, []);

  // The frame size is set only after a paint, so the canvas stays invisible until it has a
  // picture. It stays mounted all the same, because the effects take the element from the ref when
  // they run.
  const isShown = frame !== null && hasPage;
  return (
    <div
      style={{ aspectRatio: BROWSER_VIEWPORT.width / BROWSER_VIEWPORT.height }}
      className={cn(
        'relative min-h-0 w-full overflow-hidden rounded-2 border bg-well outline-focus has-focus:outline-2',
        control ? 'border-edge' : 'border-line',
      )}
    >
      <canvas
        ref={canvas}
        role={control ? 'application' : 'img'}
        aria-label="The page in the agent’s browser"
        tabIndex={control ? 0 : undefined}
        {...input}
        className={cn(
          'absolute inset-0 size-full touch-none object-contain outline-none',
          !isShown && 'invisible',
        )}
      />
      {!isShown && (
        <p className="absolute inset-0 grid place-content-center text-ui text-ink-3">
          {hasPage ? 'Waiting for the picture…' : 'No page is open.'}
        </p>
      )}
      {isShown && motion && !control && <BrowserAgentCursor {...motion} {...{ box, frame }} />}
    </div>
  );
}

/** Paints the connection's frames, which the browser sends only while somebody follows them. */
function useLivePicture(
  canvasRef: RefObject<HTMLCanvasElement | null>,
  connectionId: string,
  control: boolean,
) {
  const { client } = api.useUtils();
  const [frame, setFrame] = useState<Size | null>(null);
  const [motion, setMotion] = useState<CursorMotion | null>(null);
  // Joins the two effects: the frame effect puts its current hold here, so the pointer effect need
  // not restart when the hold is replaced.
  const holdUntil = useRef<(time: number) => void>(null);

  useEffect(() => {
    const canvas = canvasRef.current;
    if (!canvas) return undefined;
    const cached = lastFrames.get(connectionId);
    canvas.width = (cached ?? BROWSER_VIEWPORT).width;
    canvas.height = (cached ?? BROWSER_VIEWPORT).height;
    const painter = createFramePainter(async (next) => {
      await paintFrame(canvas, next);
      const { width, height } = next;
      // Keeping the old object for an unchanged size spares a state change on every frame.
      setFrame((size) => (size?.width === width && size.height === height ? size : { width, height }));
    });
    // The cached frame goes past the hold, so a remounted view need not wait for the next one.
    if (cached) painter.offer(cached);
    const hold = createFrameHold(painter.offer);
    holdUntil.current = (time) => hold.holdUntil(time);
    const onData: typeof hold.offer = (next) => {
      lastFrames.set(connectionId, next);
      hold.offer(next);
    };
    const frames = client.browser.onFrame.subscribe({ connectionId }, { onData });
    return () => {
      frames.unsubscribe();
      hold.dispose();
      painter.dispose();
    };
  }, [canvasRef, client, connectionId]);

  useEffect(() => {
    // The owner's own pointer is reported too; it needs no second cursor and must not hold frames back.
    if (control) return undefined;
    let arrival = 0;
    let pressed: { seq: number | undefined; delayMs: number } = { seq: undefined, delayMs: 0 };
    const pointers = client.browser.onPointer.subscribe(
      { connectionId },
      {
        onData({ x, y, moveMs, press }) {
          const now = performance.now();
          // The time at which the cursor ends its latest move, on the clock that the hold uses. A
          // report at 1000 with moveMs 200 gives 1200; a press that follows at 1050 with moveMs 0
          // gets a delay of 150, and frames are held until 1200.
          if (moveMs > 0) arrival = now + moveMs;
          // A report that repeats a press has the same seq, so it keeps the first delay.
          if (press && press.seq !== pressed.seq) {
            pressed = { seq: press.seq, delayMs: arrival - now };
            holdUntil.current?.(arrival);
          }
          setMotion({ pointer: { x, y }, moveMs, press, pressDelayMs: pressed.delayMs });
        },
      },
    );
    return () => {
      pointers.unsubscribe();
      setMotion(null);
    };
  }, [client, connectionId, control]);

  return { frame, motion };
}
