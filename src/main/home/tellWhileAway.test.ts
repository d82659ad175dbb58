/*
 * Runs the real watcher against a test database, with a faked clock, window list and desktop. One
 * test walks through two days in order, and each step builds on what the watcher already knows
 * from the one before.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { appWindows, desktop, type AppWindow, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { feedItems, getDb, projects, timestamp, todos } from '#main/db/index.ts';
import { holdWork } from '#main/lib/index.ts';
import { localDate } from '#shared/localDate.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { tellWhileAway } from './tellWhileAway.ts';

useTestDatabase();

it('tells once of what begins to wait while the window is closed', () => {
  vi.useFakeTimers({ now: new Date('2026-06-15T10:00') });
  const now = timestamp();
  getDb().insert(projects).values({ id: 'shop', name: 'Shop', createdAt: now, updatedAt: now }).run();
  const windows: Pick<AppWindow, 'isDestroyed'>[] = [{ isDestroyed: () => false }];
  const shown = vi.fn<(notification: { title: string }) => void>();
  const ends = [
    provide(appWindows, { all: () => windows } as never),
    provide(desktop, { showNotification: shown } as Partial<Desktop> as Desktop),
    tellWhileAway(),
    () => void vi.useRealTimers(),
  ];
  // The ends run in list order. Real timers come back last, because the watcher's interval is a
  // fake one and must be cleared while the fakes are in place.
  onTestFinished(() => ends.forEach((end) => end()));
  const hold = (causeId: string) =>
    holdWork('shop', { kind: 'hook', workId: causeId }, { cause: 'model', causeId, reason: 'No answer.' });
  // Two looks of 60 seconds each. After the window closes the first only records what is known;
  // the second could already tell.
  const pass = () => vi.advanceTimersByTime(120_000);

  hold('seen on Home');
  pass();
  windows.length = 0;
  pass();
  expect(shown).not.toHaveBeenCalled();
  hold('at night');
  pass();
  expect(shown.mock.calls).toMatchObject([[{ title: "Your agents can't reach their model" }]]);

  const dueDate = localDate(new Date(Date.now() + 24 * 3_600_000));
  getDb()
    .insert(todos)
    .values({ id: 'call', title: 'Call Ada', workspaceId: 'shop', dueDate, createdAt: now })
    .run();
  pass();
  // Moving the clock fires no timer, so a pass must follow. At 00:30 the to-do is due but stays
  // untold until 08:00.
  vi.setSystemTime(new Date(`${dueDate}T00:30`));
  pass();
  expect(shown).toHaveBeenCalledTimes(1);
  vi.setSystemTime(new Date(`${dueDate}T08:00`));
  pass();
  expect(shown.mock.lastCall).toMatchObject([{ title: 'Call Ada', body: 'Due today' }]);

  const news = { workspaceId: 'shop', topic: 'Mail', teaser: 'Ring Rosa', createdAt: timestamp() };
  const addNews = (id: string, severity: 'critical' | 'info') =>
    getDb()
      .insert(feedItems)
      .values({ ...news, id, itemKey: id, headline: id, severity })
      .run();
  addNews('Nobody has written', 'info');
  pass();
  expect(shown).toHaveBeenCalledTimes(2);
  // Alarm and held work arrive between two looks and share one notification, titled by the alarm:
  // three calls, not four.
  addNews('A pupil is missing', 'critical');
  hold('at the same time');
  pass();
  expect(shown).toHaveBeenCalledTimes(3);
  expect(shown.mock.lastCall).toMatchObject([{ title: 'A pupil is missing' }]);
});
