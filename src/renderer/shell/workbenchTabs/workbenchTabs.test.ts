/*
 * Drives the real tab store through its actions, with a fake clock and a map in place of the
 * window's storage. A restart is played by importing the store's module afresh while the map keeps
 * its content. The clock matters twice: it orders the tabs by when they were last shown, and it
 * releases the delayed write.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MAX_TABS, TAB_LIMIT_MESSAGE } from './tabSet.ts';

/**
 * Must equal the name under which the store persists itself, or the old state put there below
 * would not be found.
 */
const KEY = 'tavrin-workbench-tabs';
const details = { name: 'Offer', type: 'document' };
const stored = new Map<string, string>();
const write = vi.fn<(key: string, text: string) => void>((key, text) => void stored.set(key, text));

/** The store as it is after a start of the window. */
async function start() {
  // Without this the import would return the store that is already loaded, with its tabs, and read
  // nothing from storage.
  vi.resetModules();
  const { useWorkbenchTabs } = await import('./useWorkbenchTabs.ts');
  // The state as it was at the start. Its actions keep working on the live store, but its data
  // goes stale, so read that through `now` or `ids`.
  return {
    store: useWorkbenchTabs.getState(),
    now: () => useWorkbenchTabs.getState(),
    ids: () => useWorkbenchTabs.getState().tabs.map(({ id }) => id),
  };
}

async function startWith(ids: readonly string[]) {
  const window = await start();
  window.store.setWorkspace('w');
  for (const id of ids) {
    // Gives each tab its own time, so that the order of opening decides which is oldest.
    vi.advanceTimersByTime(1);
    window.store.openInPreview(id, details);
  }
  return window;
}

const twelve = Array.from({ length: MAX_TABS }, (_, index) => `d${index}`);

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null, setItem: write });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  stored.clear();
  write.mockClear();
});

test('a full strip gives up the tab that was left alone for longest, in its place', async () => {
  const { store, ids, now } = await startWith(twelve);
  store.pin('d0');
  // With d0 pinned and d1 shown, d2 is the oldest that may go, and the new tab takes its index, 2.
  store.setActive('d1');
  expect(store.openInPreview('new', details)).toEqual({ refused: false });
  expect(ids()).toEqual(['d0', 'd1', 'new', ...twelve.slice(3)]);
  expect(now().activeTabId).toBe('new');
});

test('nothing is closed that is pinned or shown', async () => {
  const { store, now } = await startWith(twelve);
  // The last one, d11, stays unpinned but is the one shown, so no tab can make room.
  for (const id of twelve.slice(0, -1)) store.pin(id);
  const before = now();
  expect(store.openPinned('new', details)).toEqual({ refused: true, reason: TAB_LIMIT_MESSAGE });
  // The very same object: a refusal does not set the state at all.
  expect(now()).toBe(before);
});

test('an open document is shown again, and stays or becomes pinned', async () => {
  const { store, now, ids } = await startWith(['a', 'b']);
  store.openPinned('a', { name: 'Other', type: 'other' });
  store.openInPreview('a', details);
  expect(ids()).toEqual(['a', 'b']);
  // The other name and type given on reopening are ignored, and opening it in preview does not
  // take the pin away.
  expect(now().tabs[0]).toMatchObject({ ...details, pinned: true });
  expect(now().activeTabId).toBe('a');
});

// Closing c at index 2 leaves d at that index; e was the last, so the tab before it is shown;
// closing a hidden tab changes nothing on the screen.
test.each([
  { shown: 'c', closed: 'c', next: 'd' },
  { shown: 'e', closed: 'e', next: 'd' },
  { shown: 'c', closed: 'a', next: 'c' },
])('with $shown shown, closing $closed shows $next', async ({ shown, closed, next }) => {
  const { store, now } = await startWith(['a', 'b', 'c', 'd', 'e']);
  store.setActive(shown);
  store.close(closed);
  expect(now().activeTabId).toBe(next);
});

test('each workspace keeps its tabs while the window is open', async () => {
  const { store, ids, now } = await startWith(['a', 'b']);
  store.setWorkspace('other');
  expect(now()).toMatchObject({ tabs: [], activeTabId: null });
  store.openInPreview('c', details);
  store.setWorkspace('w');
  expect(ids()).toEqual(['a', 'b']);
  // The open workspace's tabs are held at the top level, so its entry is taken out when it is
  // entered.
  expect(Object.keys(now().byWorkspace)).toEqual(['other']);
});

test('a restart leaves the pinned tabs, written once for each burst of changes', async () => {
  const { store } = await startWith(['a', 'b', 'c']);
  // This pins b, the only reason that it outlasts the restart.
  store.setDirty('b', true);
  store.setAgentActive('b', true);
  expect(write).not.toHaveBeenCalled();
  vi.advanceTimersByTime(250);
  expect(write).toHaveBeenCalledTimes(1);

  const next = await start();
  // The tab shown was c, which is not kept, so the first pinned one stands in for it.
  expect(next.now()).toMatchObject({ workspaceId: 'w', activeTabId: 'b' });
  expect(next.now().tabs).toMatchObject([{ id: 'b', pinned: true, isDirty: false, agentActive: false }]);
});

test('tabs from before they belonged to a workspace go to the first one', async () => {
  const tabs = ['a', 'b', 'c'].map((id) => ({ ...details, id, pinned: true, lastActiveAt: 1 }));
  // The old version number sends this state through the migration, which sets the tabs aside until
  // a workspace is set.
  stored.set(KEY, JSON.stringify({ version: 1, state: { tabs, activeTabId: 'b' } }));
  const { store, ids, now } = await start();
  expect(ids()).toEqual([]);
  store.setWorkspace('first');
  expect(ids()).toEqual(['a', 'b', 'c']);
  expect(now().activeTabId).toBe('b');
  store.setWorkspace('second');
  expect(ids()).toEqual([]);
});
