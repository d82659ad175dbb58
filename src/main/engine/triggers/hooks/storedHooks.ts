/*
 * Lists, creates, changes and deletes stored automations, and gives out what the caller of a
 * webhook needs. Schedules are checked before anything is written, and the scheduler is reloaded
 * after a write that concerns one. Rows are returned without their webhook secret, which only
 * `webhookAccess` reads back for the owner. Changing, deleting and asking for access first require
 * that the hook exists.
 */
import { asc, eq } from 'drizzle-orm';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, timestamp } from '#main/db/index.ts';
import { assertScheduleInterval, scheduleFault, ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import type { HookCreate, HookUpdate } from '#shared/schemas/hook.ts';
import { resumeRecurrence } from '../ticks/playbookFailureHealth.ts';
import { SIGNATURE_HEADER, webhookServer } from '../webhooks/WebhookServer.ts';
import { newWebhookSecret, readWebhookSecret } from '../webhooks/webhookSecret.ts';
import { readHook, type HookRow } from './hookRows.ts';

/** A hook as the window may see it. */
export type Hook = Omit<HookRow, 'webhookSecret'>;

export function stripSecret({ webhookSecret: _secret, ...hook }: HookRow): Hook {
  return hook;
}

export const listHooks = (workspaceId: string): Hook[] =>
  getDb()
    .select()
    .from(hooks)
    .where(eq(hooks.workspaceId, workspaceId))
    .orderBy(asc(hooks.createdAt))
    .all()
    .map(stripSecret);

export function createHook(input: HookCreate): Hook {
  checkSchedule(input);
  const hook = getDb()
    .insert(hooks)
    .values({
      ...input,
      id: generateId(),
      playbookId: playbookOf(input),
      webhookSecret: input.type === 'webhook' ? newWebhookSecret() : null,
      createdAt: timestamp(),
    })
    .returning()
    .get();
  if (hook.type === 'schedule') scheduler.reload();
  return stripSecret(hook);
}

export function updateHook({ id, ...changes }: HookUpdate): Hook {
  const before = requireHook(id);
  // The checks need the row as it will be: a change of type alone is judged with the config
  // already stored.
  const after = { ...before, ...changes };
  if (changes.config || changes.type) checkSchedule(after);
  const hook = getDb().transaction((tx) => {
    // Sending `active: true` is enough, even if the hook was on already.
    if (after.type === 'schedule' && changes.active) resumeRecurrence(after.playbookId);
    // A secret once made is kept through changes of type, so a hook that becomes a webhook again
    // keeps the key its callers know. One without a secret gets it on becoming a webhook.
    return tx
      .update(hooks)
      .set({
        ...changes,
        playbookId: playbookOf(after),
        webhookSecret: before.webhookSecret ?? (after.type === 'webhook' ? newWebhookSecret() : null),
      })
      .where(eq(hooks.id, id))
      .returning()
      .get();
  });
  // The former type counts as well: a hook that stops being a schedule must lose its times in the
  // scheduler.
  if (before.type === 'schedule' || after.type === 'schedule') scheduler.reload();
  return stripSecret(hook);
}

export function deleteHook(id: string): void {
  // Read before the row is gone, as the type decides whether to reload.
  const { type } = requireHook(id);
  getDb().delete(hooks).where(eq(hooks.id, id)).run();
  if (type === 'schedule') scheduler.reload();
}

/** What the owner sets a calling program up with. */
export interface WebhookAccess {
  url: string;
  /** Why the address is not the usual one. */
  notice: string | null;
  /** The key of the HMAC-SHA256 of a call's body, in hexadecimal, which the header carries. */
  secret: string;
  signatureHeader: string;
}

export function webhookAccess(id: string): WebhookAccess {
  const { webhookSecret, type } = requireHook(id);
  const address = webhookServer.addressOf(id);
  // A stored secret alone proves nothing, since a hook keeps it after changing to another type.
  if (type !== 'webhook' || !webhookSecret) {
    throw new ServiceError('BAD_REQUEST', 'This automation is not started by a webhook.');
  }
  if (!address) throw new Error('Webhooks are not answered yet. Try again in a moment.');
  return { ...address, secret: readWebhookSecret(webhookSecret), signatureHeader: SIGNATURE_HEADER };
}

function requireHook(id: string): HookRow {
  const hook = readHook(id);
  if (hook) return hook;
  throw new ServiceError(
    'NOT_FOUND',
    'This automation no longer exists. Go back to the list of automations.',
  );
}

/**
 * The action comes first: one that runs playbook 'a' gives 'a', even beside a `playbookId` of 'b'.
 * An action of another type names no playbook, and the field counts only where there is no action.
 */
const playbookOf = ({ action, playbookId }: Pick<HookCreate, 'action' | 'playbookId'>): string =>
  action?.type === 'run_playbook' ? action.playbookId : action ? '' : (playbookId ?? '');

function checkSchedule({ type, config }: Pick<HookRow, 'type' | 'config'>): void {
  if (type !== 'schedule') return;
  const fault = scheduleFault(config);
  if (fault) throw new ServiceError('BAD_REQUEST', fault);
  // A schedule that can be read may still be refused here, as '* * * * *' is for firing too often.
  assertScheduleInterval(textOf(config.cron) ?? '');
}
