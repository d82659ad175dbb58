/*
 * Turns a playbook's trigger into at most one automatic hook row and tells the scheduler when
 * schedules may have changed. A host that keeps the time itself comes first, then one that follows
 * the schedule from its plan; otherwise the existing hook is looked up and rewritten, created or
 * switched off. Rows are switched off, not deleted, so their id and secret survive until the
 * trigger comes back. The scheduler reads active hooks from the database, so each reload comes
 * after the write.
 */
import { and, eq } from 'drizzle-orm';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, playbooks, timestamp } from '#main/db/index.ts';
import { holdOf } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { workOf } from './holds/hookHolds.ts';
import { hookHosts } from './hookHosts.ts';
import { type HookRow } from './hooks/hookRows.ts';
import { resumeRecurrence } from './ticks/playbookFailureHealth.ts';
import { newWebhookSecret } from './webhooks/webhookSecret.ts';

const log = createLogger('playbook-trigger-sync');

/** Brings the one hook that a playbook has by itself in line with the playbook's trigger. */
export function syncPlaybookTrigger(
  playbookId: string,
  playbookName: string,
  trigger: TriggerConfig | null,
  workspaceId: string,
  isFromPlan = false,
): void {
  if (hookHosts.keepsTimeOf(workspaceId, playbookId)) {
    leaveToRoom(playbookId, trigger, workspaceId);
    return;
  }
  // The host has then set the hook from its plan.
  if (trigger && !isFromPlan && hookHosts.followSchedule(workspaceId, playbookId, trigger)) return;
  // The automatic hook wins over an older job's. The older one is taken up just when there is a
  // trigger: a null trigger leaves it running, while one that is off switches it off.
  const existing = automaticHookOf(playbookId) ?? (trigger ? olderJobsHookOf(playbookId) : undefined);
  const wanted = trigger && canBeDispatched(playbookId) ? wantedHook(trigger) : null;
  if (wanted) {
    const name = `Auto: ${playbookName}`;
    writeHook({ ...wanted, name, playbookId, workspaceId }, existing);
    // The old type counts as well: a schedule that becomes a webhook must leave the scheduler.
    // From webhook to webhook there is nothing to reload.
    if (wanted.type === 'schedule' || existing?.type === 'schedule') scheduler.reload();
  } else if (existing?.active) {
    getDb().update(hooks).set({ active: false }).where(eq(hooks.id, existing.id)).run();
    log.info({ playbookId, hookId: existing.id }, 'Deactivated auto-hook');
    scheduler.reload();
  }
}

type AutomaticHook = Pick<HookRow, 'type' | 'config' | 'name' | 'workspaceId'> & { playbookId: string };

/**
 * Null means that the hook should be off. A schedule of '0 9 * * 1' without a time zone gives `{
 * cron: '0 9 * * 1' }`, with no `timezone` key.
 */
function wantedHook({
  type,
  enabled,
  schedule,
  timezone,
}: TriggerConfig): Pick<HookRow, 'type' | 'config'> | null {
  // Compared strictly, so a stored string 'true' does not switch a hook on.
  if (enabled !== true) return null;
  if (type === 'webhook') return { type, config: {} };
  if (type !== 'schedule' || !schedule) return null;
  return { type, config: { cron: schedule, ...(timezone && { timezone }) } };
}

function writeHook(hook: AutomaticHook, existing: HookRow | undefined): void {
  // A secret once made is kept through changes of type, so callers of the webhook need no new one.
  const webhookSecret = existing?.webhookSecret ?? (hook.type === 'webhook' ? newWebhookSecret() : null);
  const action = { type: 'run_playbook' as const, playbookId: hook.playbookId };
  const source = 'playbook_trigger' as const;
  // Setting `source` also makes an older job's hook the automatic one, which later syncs then find
  // first.
  const fields = { ...hook, action, source, webhookSecret, active: true };
  const { playbookId } = hook;
  if (!existing) {
    const id = generateId();
    getDb()
      .insert(hooks)
      .values({ ...fields, id, createdAt: timestamp() })
      .run();
    log.info({ playbookId, hookId: id }, 'Created auto-hook');
    return;
  }
  getDb().transaction((tx) => {
    tx.update(hooks).set(fields).where(eq(hooks.id, existing.id)).run();
    // `existing` was read before the update, so this asks whether the hook had been off. A hook
    // that was on and not held for failures keeps its count: renaming a playbook after two
    // failures does not forget them.
    if (!existing.active || holdOf(workOf(existing.id))?.cause === 'failures') resumeRecurrence(playbookId);
  });
  log.info({ playbookId, hookId: existing.id }, 'Updated auto-hook');
}

const automaticHookOf = (playbookId: string): HookRow | undefined =>
  getDb()
    .select()
    .from(hooks)
    .where(and(eq(hooks.playbookId, playbookId), eq(hooks.source, 'playbook_trigger')))
    .get();

/** Jobs that agents set up used to have a schedule beside their playbook's, which would go on by itself. */
const olderJobsHookOf = (playbookId: string): HookRow | undefined =>
  getDb()
    .select({ hook: hooks })
    .from(hooks)
    .innerJoin(playbooks, eq(playbooks.id, hooks.playbookId))
    .where(
      and(
        eq(hooks.playbookId, playbookId),
        eq(hooks.type, 'schedule'),
        eq(playbooks.category, 'auto-promoted:output-hook'),
      ),
    )
    .get()?.hook;

/**
 * A missing playbook, a null agent and an empty agent id all count as no.
 */
const canBeDispatched = (playbookId: string): boolean =>
  Boolean(
    getDb()
      .select({ agentId: playbooks.defaultAgentId })
      .from(playbooks)
      .where(eq(playbooks.id, playbookId))
      .get()?.agentId,
  );

/** The room decides when the playbook runs, so nothing else may start it. */
function leaveToRoom(playbookId: string, trigger: TriggerConfig | null, workspaceId: string): void {
  // The trigger and the hooks change together; a trigger left on beside hooks that are off would
  // contradict them.
  getDb().transaction((tx) => {
    if (trigger?.enabled) {
      tx.update(playbooks)
        .set({ trigger: { ...trigger, enabled: false } })
        .where(and(eq(playbooks.id, playbookId), eq(playbooks.workspaceId, workspaceId)))
        .run();
    }
    tx.update(hooks)
      .set({ active: false })
      .where(and(eq(hooks.playbookId, playbookId), eq(hooks.workspaceId, workspaceId)))
      .run();
  });
  scheduler.reload();
}
