/*
 * Checks, against a test database, which rows `setDarar` leaves behind and how often it tells the
 * scheduler to reload. The tests read the tables directly, so they see both what is written anew
 * and what an update leaves alone. The last one goes through the settings to `getDararConfig`.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, hooks, playbooks, todos, upsertSetting, workflowRuns } from '#main/db/index.ts';
import { DARAR_TODO_ID } from '#shared/darar.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getDararConfig, setDarar } from './darar.ts';

useTestDatabase();

function countReloads() {
  const reload = vi.fn<() => void>();
  onTestFinished(provide(scheduler, { reload }));
  return reload;
}

const stored = () => ({
  playbooks: getDb().select().from(playbooks).all(),
  hooks: getDb().select().from(hooks).all(),
  todos: getDb().select().from(todos).all(),
});

it('keeps one hidden playbook and a daily hook while it is on', () => {
  const reload = countReloads();
  setDarar({ enabled: true });
  const {
    playbooks: [playbook],
    hooks: [hook],
  } = stored();
  expect(playbook).toMatchObject({ workspaceId: 'default', name: 'Darar', listed: false, steps: null });
  expect(playbook!.taskConfig).toMatchObject({ kind: 'quick', readOnly: true });
  expect(hook).toMatchObject({
    type: 'schedule',
    active: true,
    config: { cron: '0 7 * * *', catchUpMissed: true },
    action: { type: 'run_playbook', playbookId: playbook!.id },
  });

  // Spoils the stored rows to show what a second switch-on repairs: the prompt, the active flag
  // and the hour are written again, while the names and the creation time stay.
  getDb().update(playbooks).set({ name: 'Mine', instructions: 'An old prompt' }).run();
  getDb().update(hooks).set({ name: 'Mine', active: false }).run();
  setDarar({ enabled: true, hour: 18 });
  expect(stored()).toMatchObject({
    playbooks: [{ name: 'Mine', instructions: playbook!.instructions, createdAt: playbook!.createdAt }],
    hooks: [{ name: 'Mine', active: true, config: { cron: '0 18 * * *' } }],
  });
  expect(reload).toHaveBeenCalledTimes(2);
});

it('removes everything when it is switched off, once', () => {
  setDarar({ enabled: true });
  // Counted only from here, so the reload of switching on is left out. The second switch-off finds
  // nothing to remove and must not reload.
  const reload = countReloads();
  setDarar({ enabled: false });
  setDarar({ enabled: false });
  expect(stored()).toEqual({ playbooks: [], hooks: [], todos: [] });
  expect(reload).toHaveBeenCalledTimes(1);
});

// Both directions remove the to-do. The run that belonged to it stays and only loses its link.
it.each([true, false])('replaces the to-do of earlier versions when it is switched to %j', (enabled) => {
  const createdAt = '2026-01-01T00:00:00.000Z';
  getDb()
    .insert(todos)
    .values({ id: DARAR_TODO_ID, workspaceId: 'default', title: 'Darar', createdAt })
    .run();
  getDb()
    .insert(workflowRuns)
    .values({ id: 'r', workspaceId: 'default', agentId: 'a', startTime: createdAt, taskId: DARAR_TODO_ID })
    .run();
  setDarar({ enabled });
  expect(stored().todos).toEqual([]);
  expect(getDb().select({ taskId: workflowRuns.taskId }).from(workflowRuns).all()).toEqual([
    { taskId: null },
  ]);
});

// "24" has the right form but is no hour, so it becomes the default of 7. "7.5" gives 7 for the
// same reason, not by rounding.
it.each([
  ['0', 0],
  ['23', 23],
  ['24', 7],
  ['7.5', 7],
  ['* * * *', 7],
])('reads the hour %j as %d', (text, hour) => {
  upsertSetting('default', 'darar_hour', text);
  expect(getDararConfig()).toEqual({ enabled: false, hour });
});
