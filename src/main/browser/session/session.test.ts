/*
 * Runs a real `BrowserSession` and host client against a fake process, covering leases, hand-offs,
 * control, step numbers and tab tracking. Requests are answered from `page` and `isLoading`, while
 * `say` and `exit` let a test play the host's messages and its end. Timers are faked, so idle
 * times and delays pass by moving the clock. Each test starts with a new session whose connection
 * `c` already has a running host.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ControlRequest } from '#shared/browser/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { BrowserHostClient } from '../host/BrowserHostClient.ts';
import { BrowserSession } from './BrowserSession.ts';
import { HAND_OFF_CHECK_DELAY_MS } from './HandOffWatch.ts';
import { LEASE_IDLE_MS } from './Lease.ts';
import { UNWATCHED_CONTROL_MS } from './LiveBrowser.ts';

// `nextSeq` keeps its counter in the settings, so the session needs a database.
useTestDatabase();

let session: BrowserSession;
let page: { url: string; blocker: boolean };
/** A page that is just loading cannot be read. */
let isLoading: boolean;
/**
 * Both are set when the host client registers its callbacks, so they belong to the host launched
 * last.
 */
let say: (message: unknown) => void;
let exit: () => void;

/** In place of the process, so that time can be moved: it answers every request with its page. */
const startHost = () =>
  new BrowserHostClient({
    send(message) {
      const { id } = (message as { p: ControlRequest }).p;
      const answer = isLoading ? { ok: false, error: 'The page went away' } : { ok: true, result: page };
      say({ ch: 'ctl', p: { id, ...answer } });
    },
    onMessage: (callback) => (say = callback),
    onClose: (callback) => (exit = callback),
    close: () => exit(),
  });

beforeEach(async () => {
  // Loaded ahead of the fake clock, so that the import inside the hand-off check has little left
  // to wait for.
  await import('tldts');
  vi.useFakeTimers();
  page = { url: 'https://www.shop.example/account', blocker: true };
  isLoading = false;
  session = new BrowserSession(startHost);
  await session.launchHost('c', { browserPath: '', profileDir: '', outputDir: '', env: {} });
});
afterEach(() => void vi.useRealTimers());

/**
 * The default wait is far longer than any test advances the clock, so a wait ends only for the
 * reason under test.
 */
const acquire = (id: string, waitMs = 1e9, signal?: AbortSignal) =>
  session.acquireLease('c', { id, label: 'another chat' }, waitMs, signal);
const holder = () => session.leaseHolder('c')?.id;
const handOff = () => session.beginHandOff('c', { reason: 'sign_in', message: 'Sign in.' });

test('the lease goes to those who still wait, in their order', async () => {
  expect([await acquire('a'), await acquire('a')]).toEqual([true, true]);
  const abort = new AbortController();
  const gaveUp = [acquire('late', 10), acquire('aborted', 1e9, abort.signal), acquire('ended')];
  const waiting = [acquire('b'), acquire('c'), acquire('b')];
  abort.abort();
  session.releaseHolder('ended');
  // `b` is still waiting and holds nothing, so this must leave the lease with `a`.
  session.releaseLease('c', 'b');
  await vi.advanceTimersByTimeAsync(10);
  expect([...(await Promise.all(gaveUp)), holder()]).toEqual([false, false, false, 'a']);

  session.releaseHolder('a');
  // Both calls of `b` are granted together, although `c` queued between them.
  expect([await waiting[0], await waiting[2], holder()]).toEqual([true, true, 'b']);
  // `b` does nothing for the whole idle time, so the lease moves on to `c`.
  await vi.advanceTimersByTimeAsync(LEASE_IDLE_MS);
  expect([await waiting[1], holder()]).toEqual([true, 'c']);
});

test('a hand-off keeps the lease and the view until it ends, and then puts the view back', async () => {
  await acquire('a');
  session.setLiveView('c', { open: true });
  const [older, newer] = [handOff(), handOff()];
  expect(await older).toBe('closed');
  // Three idle periods pass, and each time the open hand-off renews the lease.
  await vi.advanceTimersByTimeAsync(3 * LEASE_IDLE_MS);
  expect(session.setLiveView('c', { open: false })).toMatchObject({
    open: true,
    expanded: true,
    control: true,
  });
  expect(holder()).toBe('a');
  session.releaseHolder('a');
  expect(await newer).toBe('closed');
  // `expanded` is false because the older hand-off put the view back before the newer one recorded
  // it.
  expect(session.getState('c')).toMatchObject({ open: true, expanded: false, control: false, handOff: null });
});

test('a host that stops leaves nobody waiting, and no step number is given again', async () => {
  const before = session.nextSeq();
  await acquire('a');
  const waits = [handOff(), session.waitForControlReleased('c'), acquire('b')];
  exit();
  expect(await Promise.all([...waits, handOff()])).toEqual(['closed', true, true, 'closed']);
  expect(session.getState('c')).toMatchObject({ running: false, open: false, control: false });
  expect(() => session.setLiveView('c', { open: true })).toThrow('The browser is not running');
  // A second session goes on from the stored number, as after a restart.
  expect(new BrowserSession().nextSeq()).toBe(before + 1);
});

test('control that nobody sees goes back to the agent, unless a viewer returns in time', async () => {
  expect(await session.waitForControlReleased('c')).toBe(false);
  const leaveDock = session.onFrame('c', () => {});
  session.takeControl('c');
  const waited = session.waitForControlReleased('c');
  leaveDock();
  // Leaving twice must count once. A count of -1 would rise only to 0 when the sheet opens, and
  // control would be given up despite its viewer.
  leaveDock();
  // One millisecond before control would go back, the new viewer restarts the time.
  await vi.advanceTimersByTimeAsync(UNWATCHED_CONTROL_MS - 1);
  const leaveSheet = session.onFrame('c', () => {});
  await vi.advanceTimersByTimeAsync(2 * UNWATCHED_CONTROL_MS);
  expect(session.isUnderControl('c')).toBe(true);
  leaveSheet();
  await vi.advanceTimersByTimeAsync(UNWATCHED_CONTROL_MS);
  expect([await waited, session.isUnderControl('c')]).toEqual([true, false]);
});

/**
 * Passes the delay before a page check, then waits for the import that the check makes.
 */
const checked = async () => {
  await vi.advanceTimersByTimeAsync(HAND_OFF_CHECK_DELAY_MS);
  await vi.dynamicImportSettled();
};
const showPage = (url: string, blocker: boolean) => {
  page = { url, blocker };
  say({ ch: 'evt', p: { type: 'page', url, title: '' } });
};

test('a hand-off ends by itself also when the pages are slow to load', async () => {
  isLoading = true;
  void handOff();
  await checked();
  isLoading = false;
  // The first read failed, so this retry is what records the starting page and its blocker.
  await checked();
  isLoading = true;
  showPage('https://www.shop.example/orders', false);
  await checked();
  expect(session.getState('c').handOff).not.toBeNull();
  isLoading = false;
  await checked();
  expect(session.getState('c').handOff).toBeNull();
});

// Starting from `/account`, only the first row ends: same site, new path, blocker gone. The others
// fail in turn on a blocker still there, none seen before, a change in the query alone, a path
// that looks like sign-in, and another site.
test.each([
  ['https://my.shop.example/orders', false, true, true],
  ['https://www.shop.example/orders', true, true, false],
  ['https://www.shop.example/orders', false, false, false],
  ['https://www.shop.example/account?step=2', false, true, false],
  ['https://www.shop.example/auth/approve', false, true, false],
  ['https://identity.example/orders', false, true, false],
])('at %s (blocker %s, one before %s) a hand-off ends by itself: %s', async (url, blocker, hadOne, ends) => {
  page.blocker = hadOne;
  void handOff();
  await checked();
  showPage(url, blocker);
  await checked();
  expect(session.getState('c').handOff === null).toBe(ends);
});

test('only a change of the tabs makes a plan stale, and forgets the field typed into', () => {
  const [a, b] = ['https://a.example/', 'blob:https://b.example/1'];
  const report = (...urls: string[]) => {
    // Set before every report, so `undefined` afterwards shows that the report cleared it.
    session.setLastTyped('c', 'Search');
    say({ ch: 'evt', p: { type: 'pages', urls, active: 0 } });
    return [session.pageVersion('c'), session.lastTyped('c')];
  };
  expect([report(a, b), report(a, b), report(b, a)]).toEqual([
    [1, undefined],
    [1, 'Search'],
    [2, undefined],
  ]);
  // Hosts follow the order of the last report, and the `blob:` address counts as `b.example`.
  expect(session.pageHosts('c')).toEqual(['b.example', 'a.example']);
});
