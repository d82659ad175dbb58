import { roomBackgroundWork, scheduledScans } from '#main/contracts/triggeredWork.ts';
import { getDb, playbooks } from '#main/db/index.ts';
import type { DomainEvent } from '#main/lib/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { HookActionSchema, type HookAction } from '#shared/schemas/hookAction.ts';
import { and, eq } from 'drizzle-orm';
import { dependencyReasonFrom, recordTickDependencyOutcome } from '../ticks/dependencyStreak.ts';
import { createTodo } from '../todos/todoChanges.ts';
import { runTodo } from '../todos/runTodo.ts';
import { dispatchPlaybookRun } from './dispatchPlaybookRun.ts';
import type { HookRow } from './hookRows.ts';

/** What a hook does; undefined when nothing says so, as for the hook of a room's own work. */
export function actionOf({ action, playbookId }: HookRow): HookAction | undefined {
  const stored = action ?? (playbookId ? { type: 'run_playbook', playbookId } : undefined);
  return HookActionSchema.safeParse(stored).data;
}

/** Does what the hook stands for. False when that was done or under way already. */
export async function runHookAction(hook: HookRow, event: DomainEvent): Promise<boolean> {
  if (hook.type !== 'schedule') return runAction(hook, event);
  let isStarted: boolean;
  try {
    isStarted = (await startRoomOrScan(hook)) || (await runAction(hook, event));
  } catch (error) {
    const reasonCode = dependencyReasonFrom(error);
    if (reasonCode) recordTickDependencyOutcome(hook.id, { reasonCode });
    throw error;
  }
  // A schedule that keeps missing the same thing pauses, so every firing says when nothing was missing.
  recordTickDependencyOutcome(hook.id, {});
  return isStarted;
}

async function runAction(hook: HookRow, event: DomainEvent): Promise<boolean> {
  const action = actionOf(hook);
  switch (action?.type) {
    case 'run_playbook':
      if (
        hook.type === 'schedule' &&
        roomBackgroundWork.holdCompetingRoomAutomation(hook.workspaceId, action.playbookId)
      )
        return false;
      return !(await dispatchPlaybookRun(action.playbookId, { hook, event })).deduplicated;
    case 'create_task': {
      const { type: _type, ...todo } = action;
      createTodo({ ...todo, workspaceId: hook.workspaceId, source: 'automation' });
      return true;
    }
    case 'run_task':
      return runTodo(action.todoId, hook);
    case undefined:
      throw new Error(`The automation "${hook.name}" has nothing to do. Choose what it should do.`);
  }
}

/** Some schedules stand for more than a playbook's run: whether this one did. */
async function startRoomOrScan(hook: HookRow): Promise<boolean> {
  const { id: hookId, workspaceId, config } = hook;
  const roomCheck = roomBackgroundWork.startScheduledRoomCheck(workspaceId, hookId);
  if (roomCheck) {
    await roomCheck;
    return true;
  }
  const action = actionOf(hook);
  if (action?.type !== 'run_playbook') return false;
  const { id, name } = playbooks;
  const playbook = getDb()
    .select({ name })
    .from(playbooks)
    .where(and(eq(id, action.playbookId), eq(playbooks.workspaceId, workspaceId)))
    .get();
  if (!playbook) return false;
  const scan = await scheduledScans.startDefaultScheduledRfp({
    workspaceId,
    playbookId: action.playbookId,
    playbookName: playbook.name,
    cron: textOf(config.cron) ?? '',
    timezone: textOf(config.timezone),
    hookId,
  });
  return Boolean(scan);
}
