/*
 * Checks the frame hold and painter, the geometry, the key mapping, the input queue and the choice
 * of the shown browser, without rendering a component. The tests of waiting rely on
 * performance.now moving with the fake timers, which lets them stop one millisecond before a
 * limit. Advancing the timers asynchronously also lets promises settle, even by 0 ms.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { blankState, type BrowserFrame, type BrowserInputEvent } from '#shared/browser/liveView.ts';
import { createFrameHold, createFramePainter } from './frames.ts';
import { pageToCanvasPercent, pointerToPage } from './geometry.ts';
import { createInputQueue, keyboardEventToInput } from './input.ts';
import { adopt } from './useBrowserLiveState.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('points are those of the page, whatever size the frame has and wherever it is drawn', () => {
  // The frame is twice as wide as high, so it is drawn 500 by 250 with bars of 125 above and
  // below.
  const box = { left: 10, top: 20, width: 500, height: 500 };
  const frame = { width: 1000, height: 500 };
  // This pointer is in the upper bar, at -125 / 250 = -0.5 of the picture's height, so y is
  // clamped to 0 and inside is false.
  expect(pointerToPage({ clientX: 10, clientY: 20 }, box, frame)).toEqual({ x: 0, y: 0, inside: false });
  expect(pointerToPage({ clientX: 510, clientY: 270 }, box, frame)).toEqual({
    x: 1279,
    y: 400,
    inside: true,
  });
  // The y of -5 is clamped to the picture's top, which lies at 125 / 500 = 25% of the box.
  expect(pageToCanvasPercent({ x: 640, y: -5 }, box, frame)).toEqual({ left: 50, top: 25 });
  expect(pointerToPage({ clientX: 10, clientY: 20 }, { ...box, width: 0 }, frame)).toBeNull();
});

test.each([
  [{ key: 'c', ctrlKey: true }, []],
  [{ key: 'A', ctrlKey: true, shiftKey: true }, []],
  [{ key: 'Escape' }, []],
  [{ key: 'Dead' }, []],
  [{ key: 'Enter', isComposing: true }, []],
  [{ key: 'a', metaKey: true }, [{ kind: 'key', type: 'down', key: 'a', code: 'KeyA', modifiers: 4 }]],
  [{ key: '@', ctrlKey: true, altKey: true }, [{ kind: 'text', text: '@' }]],
  [{ key: '😀' }, [{ kind: 'text', text: '😀' }]],
  [{ key: 'Tab', shiftKey: true }, [{ kind: 'key', type: 'down', key: 'Tab', modifiers: 8 }]],
])('the key %j', (press, events) => {
  // With an empty code, selecting all falls back to KeyA, while Tab is sent without a code.
  const plain = {
    code: '',
    altKey: false,
    ctrlKey: false,
    metaKey: false,
    shiftKey: false,
    isComposing: false,
  };
  expect(keyboardEventToInput({ ...plain, ...press }, 'down')).toEqual(events);
});

describe('the input queue', () => {
  const move = (x: number): BrowserInputEvent => ({ kind: 'mouse', type: 'move', x, y: 0 });
  const wheel = (x: number, deltaY: number): BrowserInputEvent => ({
    kind: 'wheel',
    x,
    y: 0,
    deltaX: 0,
    deltaY,
  });
  const text = (letter: string): BrowserInputEvent => ({ kind: 'text', text: letter });

  function start(...events: BrowserInputEvent[]) {
    const sent: BrowserInputEvent[] = [];
    const onError = vi.fn<(error: unknown) => void>();
    // Records before it throws, so a failed event appears in sent as well. The text "!" is the one
    // that fails.
    const send = async (event: BrowserInputEvent) => {
      sent.push(event);
      if (event.kind === 'text' && event.text === '!') throw new Error('gone');
    };
    const queue = createInputQueue({ send, onError });
    for (const event of events) queue.push(event);
    return { queue, sent, onError };
  }

  test('merges moves and wheel turns, and keeps everything else in order', async () => {
    const { queue, sent } = start(
      text('a'),
      move(1),
      move(2),
      text('b'),
      text('b'),
      wheel(1, 40),
      wheel(2, 60),
    );
    // The first event is sent within its own push, and the others gather behind it.
    expect(sent).toEqual([text('a')]);
    // No timer has to advance: the merged move and the merged wheel turn are each the first of
    // their kind to be sent, so neither has an interval to wait out. The wheel turn carries 40 +
    // 60 = 100 at the later position.
    await queue.drained();
    expect(sent).toEqual([text('a'), move(2), text('b'), text('b'), wheel(2, 100)]);
  });

  test('a lone move waits its turn, unless something comes behind it', async () => {
    // The first move goes at once and the second is due 33 ms later. The third replaces it after
    // 32 ms and keeps that due time, because the wait counts from the last send.
    const { queue, sent } = start(move(1), move(2));
    await vi.advanceTimersByTimeAsync(32);
    queue.push(move(3));
    expect(sent).toEqual([move(1)]);
    await vi.advanceTimersByTimeAsync(1);
    // Alone, this move would wait another 33 ms; the text pushed behind it releases it.
    queue.push(move(4));
    queue.push(text('a'));
    await vi.advanceTimersByTimeAsync(0);
    expect(sent).toEqual([move(1), move(3), move(4), text('a')]);
  });

  test('a failure drops what waits and is told once; nothing goes after the end', async () => {
    const { queue, sent, onError } = start(text('!'), text('!'), text('a'));
    await vi.advanceTimersByTimeAsync(0);
    expect([queue.size(), onError.mock.calls.length]).toEqual([0, 1]);
    // The first of these is sent at once, the second waits behind it until dispose drops it, and
    // the one after dispose is refused.
    queue.push(text('b'));
    queue.push(text('c'));
    queue.dispose();
    queue.push(text('d'));
    await vi.runAllTimersAsync();
    expect(sent).toEqual([text('!'), text('b')]);
  });
});

test('only the newest frame waits, for a hold and for the painter, which outlives a bad one', async () => {
  const frame = (seq: number): BrowserFrame => ({ seq, data: '', width: 1, height: 1 });
  const painted: number[] = [];
  const painter = createFramePainter(async ({ seq }) => {
    painted.push(seq);
    if (seq === 1) throw new Error('not a picture');
  });
  const hold = createFrameHold(painter.offer);
  // There is no hold yet, so all three reach the painter. It starts on 1, and 3 replaces 2 while
  // that is under way.
  for (const seq of [1, 2, 3]) hold.offer(frame(seq));
  hold.holdUntil(performance.now() + 100);
  for (const seq of [4, 5]) hold.offer(frame(seq));
  // The timer set for 100 ms is left as it is; when it fires it finds 100 ms remaining and waits
  // again. The earlier time of 50 changes nothing.
  hold.holdUntil(performance.now() + 200);
  hold.holdUntil(performance.now() + 50);
  await vi.advanceTimersByTimeAsync(199);
  expect(painted).toEqual([1, 3]);
  await vi.advanceTimersByTimeAsync(1);
  expect(painted).toEqual([1, 3, 5]);
});

test('of two browsers the view stays with the one that the owner is needed in, and returns to the other', () => {
  const state = (id: string, more = {}) => ({ ...blankState(id), running: true, open: true, ...more });
  // Opening b puts it before a, and a's new page leaves it there. The hand-off lifts a above the
  // newly opened c. When a closes, c leads as the one opened last, and once c is blank b remains.
  const changes = [
    state('a'),
    state('b'),
    state('a', { pageUrl: 'https://a.example' }),
    state('a', { handOff: { reason: 'code', message: '' } }),
    state('c'),
    state('a', { open: false }),
    blankState('c'),
  ];
  const shown = changes.map((_, index) => changes.slice(0, index + 1).reduce(adopt, [])[0]?.connectionId);
  expect(shown.join('')).toBe('abbaacb');
});
