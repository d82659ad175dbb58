import { getDb, playbooks } from '#main/db/index.ts';
import { holdWork, releaseWork, type DomainEvent, type NewHold } from '#main/lib/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { HookActionSchema, type HookAction } from '#shared/schemas/hookAction.ts';
import { and, eq } from 'drizzle-orm';
import { budgetCause, causeAgainst, causeInLastRuns, causeOfRefusal } from '../holds/causes.ts';
import { holdFiring, workOf } from '../holds/hookHolds.ts';
import { hookHosts } from '../hookHosts.ts';
import { createTodo } from '../todos/todoChanges.ts';
import { runTodo } from '../todos/runTodo.ts';
import { dispatchPlaybookRun, isAskedFor } from './dispatchPlaybookRun.ts';
import type { HookRow } from './hookRows.ts';

/** What a hook does; undefined when nothing says so, as for the hook of a room's own work. */
export function actionOf({ action, playbookId }: HookRow): HookAction | undefined {
  const stored = action ?? (playbookId ? { type: 'run_playbook', playbookId } : undefined);
  return HookActionSchema.safeParse(stored).data;
}

/**
 * Does what the hook stands for. False when that was done or under way already, or when a schedule has to wait for
 * something that its work needs. `keep` has an event wait for that; false where it can't.
 */
export async function runHookAction(
  hook: HookRow,
  event: DomainEvent,
  keep: () => boolean,
): Promise<boolean> {
  const mayKeep = (cause: NewHold | undefined): boolean => {
    if (cause) holdWork(hook.workspaceId, workOf(hook.id), cause);
    return cause !== undefined && keep();
  };
  try {
    if (hook.type === 'event' && mayKeep(causeInLastRuns(hook))) return false;
    if (hook.type === 'schedule') {
      if (await startInstead(hook)) return true;
      if (isLeftToRoom(hook)) return false;
      const cause = causeToWait(hook);
      if (cause) {
        holdFiring(hook, cause);
        return false;
      }
    }
    const isStarted = await runAction(hook, event);
    releaseWork(workOf(hook.id));
    return isStarted;
  } catch (error) {
    if (hook.type !== 'schedule' && mayKeep(causeOfRefusal(error))) return false;
    throw error;
  }
}

function isLeftToRoom(hook: HookRow): boolean {
  const action = actionOf(hook);
  return action?.type === 'run_playbook' && hookHosts.holdsBack(hook.workspaceId, action.playbookId);
}

/** What is missing for the work of a schedule. It is looked for before a room claims the firing. */
export function causeToWait(hook: HookRow): NewHold | undefined {
  const action = actionOf(hook);
  const cause =
    action?.type === 'run_playbook'
      ? causeAgainst(hook.workspaceId, action.playbookId)
      : action?.type === 'run_task' && budgetCause(hook.workspaceId);
  return cause || causeInLastRuns(hook);
}

async function runAction(hook: HookRow, event: DomainEvent): Promise<boolean> {
  const action = actionOf(hook);
  switch (action?.type) {
    case 'run_playbook':
      return !(await dispatchPlaybookRun(action.playbookId, { hook, event })).deduplicated;
    case 'create_task': {
      const { type: _type, ...todo } = action;
      createTodo({ ...todo, workspaceId: hook.workspaceId, source: 'automation' });
      return true;
    }
    case 'run_task':
      return runTodo(action.todoId, hook, isAskedFor(event));
    case undefined:
      throw new Error(`The automation "${hook.name}" has nothing to do. Choose what it should do.`);
  }
}

/** Some schedules stand for more than a playbook's run: whether this one did. */
async function startInstead(hook: HookRow): Promise<boolean> {
  const { id: hookId, workspaceId, config } = hook;
  const started = await hookHosts.startInstead({
    workspaceId,
    hookId,
    cron: textOf(config.cron) ?? '',
    timezone: textOf(config.timezone),
    playbook: playbookOf(hook),
  });
  return Boolean(started);
}

function playbookOf(hook: HookRow) {
  const action = actionOf(hook);
  if (action?.type !== 'run_playbook') return undefined;
  const { id, name, workspaceId } = playbooks;
  return getDb()
    .select({ id, name })
    .from(playbooks)
    .where(and(eq(id, action.playbookId), eq(workspaceId, hook.workspaceId)))
    .get();
}
