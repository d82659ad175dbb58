/*
 * Tests the stored automations through the router's procedures, with a test database, a test
 * keychain and a mocked scheduler. The cases take a hook through creation, change and deletion,
 * refuse unusable schedules, and keep webhook secrets out of ordinary answers. How often the
 * scheduler is told to reload is checked too, since it learns of changes that way.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, playbooks } from '#main/db/index.ts';
import { appRouter } from '#main/router/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addPlaybook, WORKSPACE } from '../../preparation/preparation.fixture.ts';
import { addHook, hookOf } from '../triggers.fixture.ts';
import { readWebhookSecret } from '../webhooks/webhookSecret.ts';
import { webhookServer } from '../webhooks/WebhookServer.ts';

useTestDatabase();

const procedures = appRouter.createCaller({}).hooks;
const reload = vi.fn<() => void>();
beforeEach(() => {
  // The mock is shared by all tests here, so calls left over from one would spoil the counts of
  // the next.
  reload.mockReset();
  onTestFinished(provide(scheduler, { reload }));
  onTestFinished(provide(keychain, testKeychain()));
});

const action = { type: 'run_playbook', playbookId: 'playbook' } as const;
const create = (fields: Partial<Parameters<typeof procedures.create>[0]> = {}) =>
  procedures.create({ workspaceId: WORKSPACE, name: 'Mondays', type: 'schedule', action, ...fields });

it('stores automations, and changes only what it is told to', async () => {
  // The action decides over the `playbookId` beside it: 'playbook' is stored, not 'another'.
  const { id } = await create({ config: { cron: '0 9 * * 1' }, playbookId: 'another' });
  expect(hookOf(id)).toMatchObject({ active: true, source: 'manual', playbookId: 'playbook' });
  await procedures.update({ id, active: false });
  const renamed = await procedures.update({ id, name: 'Weekly' });
  expect(renamed).toMatchObject({ name: 'Weekly', active: false, config: { cron: '0 9 * * 1' }, action });
  // The cast lets the priority be left out, which then comes back as 'medium'. The former
  // playbook's id must not stay behind once the action runs none.
  const todo = await procedures.update({ id, action: { type: 'create_task', title: 'Think' } as never });
  expect(todo).toMatchObject({ playbookId: '', action: { title: 'Think', priority: 'medium' } });
  // One creation and three updates of a schedule make four; the deletion comes after the count.
  expect(reload).toHaveBeenCalledTimes(4);
  await procedures.delete({ id });
  expect(await procedures.list({ workspaceId: WORKSPACE })).toEqual([]);
  await expect(procedures.update({ id, name: 'x' })).rejects.toThrow('no longer exists');
});

it.each([
  [{}, 'is no schedule'],
  [{ cron: 'every day' }, '"every day" is no schedule'],
  [{ cron: '0 9 * * *', timezone: 'Mars' }, 'is no schedule'],
  [{ cron: '* * * * *' }, 'too frequent'],
])('refuses the schedule %o', async (config, message) => {
  await expect(create({ config })).rejects.toThrow(message);
  // Creating and updating each run the check themselves, so both have to refuse the same config.
  const { id } = addHook();
  await expect(procedures.update({ id, config })).rejects.toThrow(message);
});

it('shows the secret of a webhook only to whoever sets up its caller', async () => {
  onTestFinished(await webhookServer.start());
  // Begins as an event hook, without a secret, so that the update below has to make one.
  const { id } = await create({ type: 'event', triggerEvent: 'todo.created' });
  await expect(procedures.webhookAccess({ id })).rejects.toThrow('not started by a webhook');
  const rows = [
    await procedures.update({ id, type: 'webhook' }),
    await create({ type: 'webhook' }),
    ...(await procedures.list({ workspaceId: WORKSPACE })),
  ];
  for (const row of rows) expect(row).not.toHaveProperty('webhookSecret');

  const { url, secret, signatureHeader } = await procedures.webhookAccess({ id });
  expect(secret).toMatch(/^[0-9a-f]{64}$/);
  expect(signatureHeader).toBe('X-Tavrin-Signature');
  expect(url).toMatch(new RegExp(`^http://127.0.0.1:\\d+/webhooks/${id}$`));
  const stored = hookOf(id).webhookSecret!;
  // The secret is not stored in plain form, yet has to be readable again for the owner.
  expect(stored).not.toContain(secret);
  expect(readWebhookSecret(stored)).toBe(secret);
  // Neither hook was a schedule at any point, so the scheduler had nothing to learn.
  expect(reload).not.toHaveBeenCalled();
});

it('lets a schedule that had paused fail anew once the owner switches it on', async () => {
  addPlaybook({ consecutiveFailures: 3, recurrencePausedAt: '2026-03-02T09:00:00.000Z' });
  const { id } = addHook({ active: false });
  await procedures.update({ id, active: true });
  expect(getDb().select().from(playbooks).get()).toMatchObject({
    consecutiveFailures: 0,
    recurrencePausedAt: null,
  });
});
