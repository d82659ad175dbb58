import { and, asc, eq } from 'drizzle-orm';
import { getDb, timestamp, waitingEvents } from '#main/db/index.ts';
import { holdOf, type DomainEvent } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { workOf } from '../holds/hookHolds.ts';
import { isEffectOfHook, subjectIdOf } from './eventSubjects.ts';
import { readHook, type HookRow } from './hookRows.ts';
import type { TriggerOutcome } from './HookExecutor.ts';
import { actionOf } from './runHookAction.ts';

const log = createLogger('hook-executor');

/**
 * Keeps an event whose work cannot begin now, until it can. False where nothing is kept: a hook that fires itself would
 * go on without end.
 */
export function keepEvent(hook: HookRow, event: DomainEvent): boolean {
  if (hook.type !== 'event' || event.type !== hook.triggerEvent) return false;
  // A to-do tells nothing of the hook that made it.
  const firesItself = actionOf(hook)?.type === 'create_task' && event.type.startsWith('todo.');
  if (firesItself || isEffectOfHook(event, hook.id)) return false;
  getDb()
    .insert(waitingEvents)
    .values({ hookId: hook.id, subject: subjectIdOf(event), event, createdAt: timestamp() })
    .onConflictDoNothing()
    .run();
  return true;
}

/** Work has begun for what the event is about. */
export const forgetEvent = (hook: HookRow, event: DomainEvent): void => forget(hook.id, subjectIdOf(event));

let isDelivering = false;

/** Starts the work of what has waited, the oldest first and as much as may begin now. */
export async function deliverEvents(
  fire: (hook: HookRow, event: DomainEvent) => Promise<TriggerOutcome>,
): Promise<void> {
  if (isDelivering) return;
  isDelivering = true;
  try {
    const rows = getDb().select().from(waitingEvents).orderBy(asc(waitingEvents.createdAt)).all();
    for (const [hookId, waiting] of Map.groupBy(rows, (row) => row.hookId))
      await deliverTo(hookId, waiting, fire);
  } finally {
    isDelivering = false;
  }
}

async function deliverTo(
  hookId: string,
  waiting: readonly (typeof waitingEvents.$inferSelect)[],
  fire: (hook: HookRow, event: DomainEvent) => Promise<TriggerOutcome>,
): Promise<void> {
  for (const { subject, event } of waiting) {
    const hook = readHook(hookId);
    if (!hook || holdOf(workOf(hookId))) return;
    try {
      // Switched off meanwhile, it is no longer wanted.
      const outcome = hook.active && (await fire(hook, event as unknown as DomainEvent));
      if (outcome === 'too_many') return;
      // It has only just been refused.
      if (outcome === 'repeat') continue;
    } catch (err) {
      log.error({ err, hookId }, 'What had waited could not be started');
    }
    // It waits on where its work was refused for the same cause again.
    if (holdOf(workOf(hookId))) return;
    forget(hookId, subject);
  }
}

function forget(hookId: string, subject: string): void {
  getDb()
    .delete(waitingEvents)
    .where(and(eq(waitingEvents.hookId, hookId), eq(waitingEvents.subject, subject)))
    .run();
}
