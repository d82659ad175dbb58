import {
  useEffect,
  useEffectEvent,
  useRef,
  type ComponentProps,
  type MouseEvent,
  type RefObject,
} from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import type { BrowserInputEvent } from '#shared/browser/liveView.ts';
import { pointerToPage } from './geometry.ts';
import { createInputQueue, keyboardEventToInput, type InputQueue } from './input.ts';

const BUTTONS = ['left', 'middle', 'right'] as const;

export interface PageInputOptions {
  connectionId: string;
  control: boolean;
  /** Receives the queue, for whoever has to wait for it. */
  queueRef: RefObject<InputQueue | null>;
  onPressWithoutControl: () => void;
  /** Null when the owner starts afresh. */
  onInputProblem: (message: string | null) => void;
  /** Tab goes to the page, so Escape is the keyboard's way out of it. */
  onLeave: () => void;
}

/** A canvas has its frame's size. */
const pointOf = (event: MouseEvent<HTMLCanvasElement>) =>
  pointerToPage(event, event.currentTarget.getBoundingClientRect(), event.currentTarget);

/** The handlers that make a canvas pass the owner's mouse and keys on to the page. */
export function usePageInput(options: PageInputOptions): ComponentProps<'canvas'> {
  const { connectionId, control, queueRef, onPressWithoutControl, onInputProblem, onLeave } = options;
  const { client } = api.useUtils();
  const pressedButtons = useRef(new Set<number>());
  /** Made when a key goes down: had Ctrl been let go before A, the page would hold it for ever. */
  const keyReleases = useRef<BrowserInputEvent[]>([]);

  const report = useEffectEvent((error: unknown) =>
    onInputProblem(error instanceof Error ? error.message : String(error)),
  );
  useEffect(() => {
    if (!control) return undefined;
    const created = createInputQueue({
      send: (event) => client.browser.input.mutate({ connectionId, event }),
      onError: (error) => report(error),
    });
    queueRef.current = created;
    pressedButtons.current.clear();
    keyReleases.current = [];
    return () => created.dispose();
  }, [client, connectionId, control, queueRef]);

  if (!control) return { onPointerDown: onPressWithoutControl };

  const send = (...events: BrowserInputEvent[]) => events.forEach((event) => queueRef.current?.push(event));
  const releaseKeys = () => send(...keyReleases.current.splice(0));
  return {
    onPointerDown: (event) => event.currentTarget.setPointerCapture(event.pointerId),
    // Mouse events, since a second button that joins the first makes no pointer event of its own.
    onMouseDown(event) {
      const button = BUTTONS[event.button];
      if (!button) return;
      event.currentTarget.focus();
      const point = pointOf(event);
      if (!point?.inside) return;
      event.preventDefault();
      onInputProblem(null);
      pressedButtons.current.add(event.button);
      send({ kind: 'mouse', type: 'down', x: point.x, y: point.y, button });
    },
    onMouseUp(event) {
      const point = pointOf(event);
      if (!pressedButtons.current.delete(event.button) || !point) return;
      send({ kind: 'mouse', type: 'up', x: point.x, y: point.y, button: BUTTONS[event.button] });
    },
    onPointerMove(event) {
      const point = pointOf(event);
      if (!point || (!point.inside && pressedButtons.current.size === 0)) return;
      send({ kind: 'mouse', type: 'move', x: point.x, y: point.y });
    },
    onWheel(event) {
      const point = pointOf(event);
      if (!point?.inside) return;
      send({ kind: 'wheel', x: point.x, y: point.y, deltaX: event.deltaX, deltaY: event.deltaY });
    },
    onKeyDown(event) {
      if (event.key === 'Escape') return onLeave();
      const events = keyboardEventToInput(event.nativeEvent, 'down');
      if (events.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      onInputProblem(null);
      releaseKeys();
      send(...events);
      keyReleases.current = keyboardEventToInput(event.nativeEvent, 'up');
    },
    onKeyUp: releaseKeys,
    onBlur: releaseKeys,
  };
}
