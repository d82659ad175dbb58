/*
 * Checks which line the status shows for a given set of runs, and that it changes by itself when
 * nothing runs. Timers and the date are faked, so the turns can be stepped through and “2h ago”
 * stays fixed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { WatchedRun } from '#renderer/shell/runs/watchedRun.ts';
import { StatusNarrative } from './StatusNarrative.tsx';

const run = (change: Partial<WatchedRun>) =>
  ({ id: 'r1', status: 'completed', taskTitle: null, playbookName: 'Cash report', ...change }) as WatchedRun;
/**
 * Ended two and a half hours before the clock set below, which reads as “2h ago”.
 */
const finished = run({ endTime: '2026-01-05T09:00:00.000Z' });

beforeEach(async () => {
  // Where an earlier test left the pointer it would lie on the line, as if the owner were reading.
  await userEvent.hover(document.documentElement, { position: { x: 200, y: 200 } });
  // Just these are faked; promises stay real, so rendering and answers still come through.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout', 'Date'] });
  vi.setSystemTime('2026-01-05T11:30:00Z');
});
afterEach(() => vi.useRealTimers());

test('while nothing runs the messages take turns, unless the owner is reading', async () => {
  const { screen } = await renderInWindow(<StatusNarrative runs={[finished]} />);
  const line = () => screen.container.querySelector('p')?.textContent;
  const seen = [line()];
  for (let turn = 0; turn < 2; turn++) {
    // One full turn: 8000 ms until the fade starts and 200 ms until the text changes.
    vi.advanceTimersByTime(8200);
    await vi.waitFor(() => expect(line()).not.toBe(seen.at(-1)));
    seen.push(line());
  }
  expect(seen).toEqual(['Nothing is under way', 'Finished 2h ago: Cash report', 'Nothing is under way']);
});

test.each([
  [[], null],
  [[run({ status: 'running' }), finished], 'Under way: Cash report'],
  [[run({ status: 'awaiting_approval' })], 'Waits for you: Cash report'],
  [[run({ status: 'running' }), run({ id: 'r2', status: 'queued' })], '2 tasks are under way'],
  [
    [run({ status: 'awaiting_input' }), run({ id: 'r2', status: 'awaiting_approval' })],
    '2 things wait for you',
  ],
])('%o', async (runs, text) => {
  const { screen } = await renderInWindow(<StatusNarrative runs={runs} />);
  // Long enough for two turns, which shows that a single message stays put.
  vi.advanceTimersByTime(20_000);
  expect(screen.container.querySelector('p')?.textContent ?? null).toBe(text);
});

test('what waits in chats and rooms is counted with the runs', async () => {
  const { screen } = await renderInWindow(<StatusNarrative runs={[run({ status: 'awaiting_input' })]} />, {
    answers: { 'home.waitingCount': () => 4 },
  });
  // The larger number counts, not the sum: one run and four waiting things make 4.
  await expect.element(screen.getByText('4 things wait for you')).toBeInTheDocument();
});
