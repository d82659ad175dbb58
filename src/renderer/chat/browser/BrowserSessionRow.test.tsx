/*
 * Renders the browser row in a window with canned answers and checks it from the outside, by
 * roles, names and texts. One run serves both tests: first as a finished row that is opened,
 * picked from and added from, then as live rows, full and compact. The recorded calls also show
 * which requests the row makes and in what order.
 */
import { expect, test } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { blankState } from '#shared/browser/liveView.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { BrowserAction, BrowserRun } from '../model/activity/browserRuns.ts';
import { BrowserSessionRow } from './BrowserSessionRow.tsx';

const step = (seq: number) => ({ connectionId: 'c1', holder: 'chat', seq, key: String(seq) });
/**
 * `more` is spread last, so each case states only how it differs from an allowed click that is
 * done.
 */
const action = (seq: number, more: Partial<BrowserAction>): BrowserAction => ({
  ...step(seq),
  type: 'browser_action',
  tool: 'browser_click',
  runningLabel: `Clicking ${seq}`,
  doneLabel: `Clicked ${seq}`,
  status: 'done',
  decision: 'allow',
  basis: 'allowed_site',
  at: '',
  ...more,
});
/**
 * One action for each case: a picture whose file is gone, a picture with a page address, a
 * refusal, and an action that never ended.
 */
const run: BrowserRun = {
  actions: [
    action(1, { screenshot: { path: 'pruned.jpg', at: '' } }),
    action(2, {
      screenshot: { path: '2.jpg', pageUrl: 'https://bank.example@shop.example/cart?token=1', at: '' },
    }),
    action(3, { status: 'error', basis: 'refused' }),
    action(4, { status: 'running' }),
  ],
  downloads: [
    { ...step(2), type: 'browser_download', name: 'receipt.txt', path: '/r.txt', bytes: 2048, read: true },
  ],
};
const answers = {
  'browser.readScreenshot': (input: unknown) => {
    // The failed read is what brings up "Screenshot not available".
    if ((input as { path: string }).path === 'pruned.jpg') throw new Error('gone');
    return { mimeType: 'image/jpeg', base64: '' };
  },
  'browser.state': () => blankState('c1'),
  'browser.setLiveView': () => ({ ...blankState('c1'), running: true, open: true }),
  'browser.addDownloadToRoom': () => ({ artifactId: 'a1' }),
};

test('a finished row opens to its pictures and files, and does not call an unfinished action done', async () => {
  const { screen, main } = await renderInWindow(<BrowserSessionRow run={run} live={false} programId="p1" />, {
    answers,
  });
  const press = (name: string | RegExp) => screen.getByRole('button', { name }).click();
  // The label counts all 4 actions, the refused and the unfinished one included.
  await press('Worked in the browser · 4 actions · 1 download · 1 refused');
  // The address in the data begins with `bank.example@`, which is only its user part. The row must
  // show the real host, and leave out the query with its token.
  await expect.element(screen.getByText('shop.example/cart', { exact: true })).toBeVisible();
  await expect.element(screen.getByText('Clicking 4 (not finished)')).toBeVisible();

  await press(/Clicked 1/);
  await expect.element(screen.getByText('Screenshot after: Clicked 1')).toBeVisible();
  await expect.element(screen.getByText('Screenshot not available')).toBeVisible();
  await press('Back to latest');
  await expect.element(screen.getByAltText('Latest page the browser showed')).toBeInTheDocument();

  await press('Add to room files');
  await expect.element(screen.getByRole('button', { name: 'Added' })).toBeDisabled();
  // `2.jpg` comes first, as the latest action with a picture; `pruned.jpg` follows when action 1
  // is picked. Going back to the latest adds no third read, because the first answer is still
  // cached.
  expect(main.calls.map(({ input }) => input)).toEqual([
    { path: '2.jpg' },
    { path: 'pruned.jpg' },
    { workspaceId: DEFAULT_WORKSPACE_ID, programId: 'p1', path: '/r.txt' },
  ]);
});

test('a live row opens the live view, which a compact one does not offer', async () => {
  const { screen } = await renderInWindow(
    <>
      <BrowserSessionRow run={run} live />
      <BrowserSessionRow run={run} live compact />
    </>,
    { answers },
  );
  // Both rows are live, so finding a single button by this name also shows that the compact one
  // has none.
  await screen.getByRole('button', { name: 'Watch live' }).click();
  await expect.element(screen.getByText('Showing live')).toBeVisible();
  // The run has a download, but neither row was given a `programId`, so there is no room to add it
  // to.
  await expect.element(screen.getByRole('button', { name: 'Add to room files' })).not.toBeInTheDocument();
});
