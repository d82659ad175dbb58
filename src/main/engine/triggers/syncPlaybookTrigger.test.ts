/*
 * Runs the trigger sync against a test database and reads the hook rows it leaves behind. A mock
 * stands in for the scheduler, so the cases can count reloads without any timer. Most steps go
 * through `sync`, which applies a trigger to the one playbook and returns the whole hook table, so
 * a surplus row fails a case as surely as a wrong one.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, hooks, playbooks } from '#main/db/index.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addPlaybook, WORKSPACE } from '../preparation/preparation.fixture.ts';
import { registerHookHost } from './hookHosts.ts';
import { deactivateUndispatchableAutoHooks } from './startHooks.ts';
import { syncPlaybookTrigger } from './syncPlaybookTrigger.ts';
import { addHook, hookOf } from './triggers.fixture.ts';

useTestDatabase();

const reload = vi.fn<() => void>();
// The mock is shared by the module, so its calls are cleared before each case. What `provide`
// returns runs when the case ends, which keeps one case's services out of the next.
beforeEach(() => {
  reload.mockReset();
  onTestFinished(provide(scheduler, { reload }));
  onTestFinished(provide(keychain, testKeychain()));
});

const schedule: TriggerConfig = { type: 'schedule', enabled: true, schedule: '0 9 * * 1' };
const webhook: TriggerConfig = { type: 'webhook', enabled: true };
const all = () => getDb().select().from(hooks).all();
const sync = (trigger: TriggerConfig | null) => {
  syncPlaybookTrigger('playbook', 'Report', trigger, WORKSPACE);
  return all();
};

it('keeps one hook that follows the trigger of its playbook', () => {
  addPlaybook();
  expect(sync(null)).toEqual([]);
  const [created] = sync({ ...schedule, timezone: 'Europe/Berlin' });
  expect(created).toMatchObject({
    name: 'Auto: Report',
    type: 'schedule',
    source: 'playbook_trigger',
    active: true,
    config: { cron: '0 9 * * 1', timezone: 'Europe/Berlin' },
    action: { type: 'run_playbook', playbookId: 'playbook' },
    webhookSecret: null,
  });
  const [called] = sync(webhook);
  expect(called).toMatchObject({ id: created?.id, type: 'webhook', config: {} });
  expect(called?.webhookSecret).toEqual(expect.any(String));
  // Creating the schedule reloads once. Turning it into a webhook reloads again, because the
  // scheduler still follows the old schedule.
  expect(reload).toHaveBeenCalledTimes(2);
  // The config is replaced as a whole, so the time zone goes, while the secret stays on the row
  // for a later return to a webhook.
  expect(sync(schedule)).toEqual([
    { ...created, config: { cron: '0 9 * * 1' }, webhookSecret: called?.webhookSecret },
  ]);
});

it('moves the schedule of a job that an agent has set up, and adds none beside it', () => {
  addPlaybook({ category: 'auto-promoted:output-hook' });
  addHook({ id: 'job', type: 'schedule', config: { cron: '0 7 * * 1' } });
  // Without a trigger the older job's hook is not even looked up, so it stays on.
  expect(sync(null)).toMatchObject([{ id: 'job', active: true }]);
  expect(sync(schedule)).toMatchObject([{ id: 'job', active: true, config: { cron: '0 9 * * 1' } }]);
  // The sync before took the row over as the playbook's own, so it is now found by its source.
  expect(sync({ ...schedule, enabled: false })).toMatchObject([{ id: 'job', active: false }]);
});

it.each<[string, TriggerConfig | null]>([
  ['no trigger', null],
  ['a trigger that is off', { ...schedule, enabled: false }],
  ['one that is not quite on', { ...schedule, enabled: 'true' as unknown as boolean }],
  ['a schedule without times', { ...schedule, schedule: '' }],
  ['a start by hand', { type: 'manual', enabled: true }],
])('switches the hook off for %s', (_case, trigger) => {
  addPlaybook();
  sync(schedule);
  reload.mockReset();
  expect(sync(trigger)).toMatchObject([{ active: false }]);
  // The hook is already off, so this second sync neither writes nor reloads.
  sync(trigger);
  expect(reload).toHaveBeenCalledOnce();
});

it('starts nothing for a playbook that no agent runs', () => {
  addPlaybook();
  sync(schedule);
  addHook({ id: 'by hand' });
  expect(deactivateUndispatchableAutoHooks()).toBe(0);
  getDb().update(playbooks).set({ defaultAgentId: '' }).run();
  expect(deactivateUndispatchableAutoHooks()).toBe(1);
  expect(sync(schedule)).toMatchObject([{ active: false }, { id: 'by hand', active: true }]);
});

it('leaves a playbook to the room that has taken it over', () => {
  addPlaybook({ trigger: schedule });
  addHook({ id: 'by hand' });
  addHook({ id: 'elsewhere', workspaceId: 'other' });
  onTestFinished(registerHookHost({ keepsTimeOf: () => true }));
  sync(schedule);
  expect(getDb().select().from(playbooks).get()?.trigger).toEqual({ ...schedule, enabled: false });
  // Hooks made by hand go off too, but just in the workspace of the room.
  expect([hookOf('by hand').active, hookOf('elsewhere').active]).toEqual([false, true]);
  expect(reload).toHaveBeenCalledOnce();
});
