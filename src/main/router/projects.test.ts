/*
 * Tests the workspace procedures through a direct caller, on a test database and data folder. The
 * clock starts at 0 and moves only when a test advances it, so the order of use and the stored
 * times can be foretold exactly.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { useDataFolder } from '#main/services/dataFolder.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { projectsRouter } from './projects.ts';

useDataFolder();
useTestDatabase();

const projects = projectsRouter.createCaller({});
const names = async () => (await projects.list()).map((project) => project.name);

// Only Date is faked; real timers keep running, so awaited work that depends on them does not
// hang.
beforeEach(() => void vi.useFakeTimers({ now: 0, toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/**
 * Moves the clock on by a second first, so that no two workspaces share a time and their order is
 * clear.
 */
async function create(name: string) {
  vi.advanceTimersByTime(1000);
  return projects.create({ name });
}

it('keeps the workspaces in the order in which they were used', async () => {
  expect([await projects.getActive(), await names()]).toEqual([null, []]);
  const first = await projects.create({ name: ' Workshop ', emoji: '🔧' });
  // The spaces around the name are trimmed by the input schema, and the colour that was left out
  // comes back as null.
  expect(first).toMatchObject({ name: 'Workshop', emoji: '🔧', color: null, archivedAt: null });
  expect(existsSync(path.join(getAppConfig().workspacesDir, first.id, 'files'))).toBe(true);
  const second = await create('Shop');
  expect(await projects.getActive()).toEqual(second);
  expect(await names()).toEqual(['Shop', 'Workshop']);

  vi.advanceTimersByTime(1000);
  await projects.setActive({ id: first.id });
  expect(await names()).toEqual(['Workshop', 'Shop']);
  vi.advanceTimersByTime(1000);
  // Three advances of 1000 ms have passed since 0, hence 00:00:03 below. An update counts as use
  // too, so the shop moves back to the front.
  expect(await projects.update({ id: second.id, name: 'Boutique', color: 'green' })).toEqual({
    ...second,
    name: 'Boutique',
    color: 'green',
    updatedAt: '1970-01-01T00:00:03.000Z',
  });
  expect(await names()).toEqual(['Boutique', 'Workshop']);
  // An unknown id gives null here, whereas setActive rejects.
  expect(await projects.update({ id: 'none', name: 'X' })).toBeNull();
});

it('goes on in another workspace when the active one is archived, as long as there is one', async () => {
  // The elements are awaited in turn, so Newer is created last and is the active one.
  const [older, newer] = [await create('Older'), await create('Newer')];
  await projects.archive({ id: newer.id });
  expect(await projects.getActive()).toMatchObject({ id: older.id });
  await projects.archive({ id: older.id });
  // With no other workspace left, the archived one stays active, though it cannot be chosen anew.
  expect(await projects.getActive()).toMatchObject({ id: older.id, archivedAt: expect.any(String) });
  await expect(projects.setActive({ id: older.id })).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: 'Project not found',
  });
  await projects.update({ id: older.id, archivedAt: null });
  expect(await names()).toEqual(['Older']);
});
