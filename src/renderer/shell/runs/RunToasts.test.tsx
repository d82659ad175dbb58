/*
 * Checks which toasts appear as one run list follows another, and where their button leads.
 * `Watched` holds the lists and passes on the next one at each click, and its line with the path
 * shows where the app has gone. A run must be at work in one list and ended in a later one to be
 * told of, so the tests begin with a running list.
 */
import { useState } from 'react';
import { useLocation } from 'react-router';
import { toast } from 'sonner';
import { afterEach, expect, test } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { RunToasts } from './RunToasts.tsx';
import type { WatchedRun } from './watchedRun.ts';

const run = (change: Partial<WatchedRun>): WatchedRun => ({
  id: 'r1',
  status: 'running',
  error: null,
  triggeredBy: null,
  runSummary: null,
  inputs: null,
  outputSnippet: null,
  taskTitle: null,
  playbookId: 'p1',
  playbookName: 'Weekly cash report',
  startTime: '2026-01-05T09:00:00.000Z',
  endTime: null,
  ...change,
});

/** Each click on "Next" brings the next list. */
function Watched({ lists }: { lists: WatchedRun[][] }) {
  // Clicking past the last list passes undefined, which `RunToasts` skips.
  const [at, setAt] = useState(0);
  return (
    <>
      <RunToasts runs={lists[at]} />
      <button type="button" onClick={() => setAt(at + 1)}>
        Next
      </button>
      <p>Now at {useLocation().pathname}</p>
    </>
  );
}

// Sonner keeps its toasts outside the component tree, so one left open could show up in the next
// test.
afterEach(() => toast.dismiss());

test('a run that ended is told of, and leads to its page', async () => {
  const lists = [[run({})], [run({ status: 'failed', error: 'The bank did not answer.' })]];
  const { screen } = await renderInWindow(<Watched lists={lists} />);
  await screen.getByRole('button', { name: 'Next' }).click();
  await expect.element(screen.getByText('Weekly cash report ran into a problem')).toBeVisible();
  await expect.element(screen.getByText('The bank did not answer.')).toBeVisible();
  await screen.getByRole('button', { name: 'View' }).click();
  await expect.element(screen.getByText('Now at /jobs/p1/runs/r1')).toBeVisible();
});

test('a run that ends before the owner’s eyes is told of by its page alone', async () => {
  const lists = [
    [run({}), run({ id: 'r2', playbookName: 'Stock count' })],
    [run({ status: 'failed' }), run({ id: 'r2', playbookName: 'Stock count', status: 'failed' })],
  ];
  const { screen } = await renderInWindow(<Watched lists={lists} />, { address: '/jobs/p1/runs/r1' });
  await screen.getByRole('button', { name: 'Next' }).click();
  // Both runs end in the same list. Once this toast is there, the news has been worked through,
  // and the absence below means something.
  await expect.element(screen.getByText('Stock count ran into a problem')).toBeVisible();
  await expect.element(screen.getByText('Weekly cash report ran into a problem')).not.toBeInTheDocument();
});

test('a room’s answer is told of only outside that room', async () => {
  // Each id serves as run, name and room at once, so the toast's title tells which room it came
  // from.
  const inRooms = (status: WatchedRun['status']) =>
    ['orders', 'stock'].map((id) => run({ id, status, playbookName: id, inputs: { roomProgramId: id } }));
  const { screen } = await renderInWindow(<Watched lists={[inRooms('running'), inRooms('completed')]} />, {
    address: '/programs/orders',
  });
  await screen.getByRole('button', { name: 'Next' }).click();
  await expect.element(screen.getByText('stock finished')).toBeVisible();
  await expect.element(screen.getByText('orders finished')).not.toBeInTheDocument();
});

test('a search whose outcome could not be read is told of later', async () => {
  const inputs = { rfpScanGroupId: 'g' };
  // The group appears twice as running and then done. A failed read releases it, but it becomes
  // news again only when one of its runs goes from active to ended once more.
  const running = [run({ inputs })];
  const done = [run({ inputs, status: 'completed' })];
  const { screen, main } = await renderInWindow(<Watched lists={[running, done, running, done]} />, {
    answers: {
      'rfp.scanGroup': () => {
        throw new Error('Busy');
      },
    },
  });
  const next = screen.getByRole('button', { name: 'Next' });
  await next.click();
  // The first read must have been made, and met the error, before the answer is exchanged.
  await expect.poll(() => main.calls.map(({ path }) => path)).toEqual(['rfp.scanGroup']);
  main.answer('rfp.scanGroup', () => ({
    finished: true,
    found: 2,
    runs: [{ label: 'SAM', status: 'completed', error: null }],
  }));
  // Back to the running list, which tells nothing by itself. The click after it ends the run a
  // second time.
  await next.click();
  await next.click();
  await expect.element(screen.getByText('RFP search finished: 2 RFPs fit you')).toBeVisible();
  await screen.getByRole('button', { name: 'View' }).click();
  await expect.element(screen.getByText('Now at /programs/rfp')).toBeVisible();
});
