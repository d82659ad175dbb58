/*
 * Keeps a daily scan as two database rows, a hidden playbook with the prompt and a schedule hook
 * that runs it. The settings are the source of truth: `setDarar` stores them first, and
 * `syncDarar` reads them back and writes or removes both rows. Each change happens in one
 * transaction, and the scheduler reloads only after it, so it never picks up half of a change.
 * Both rows have fixed ids, which makes switching on repeatable: a second time updates them
 * instead of adding more.
 */
import { eq } from 'drizzle-orm';
import { scheduler } from '#main/contracts/scheduler.ts';
import {
  getDb,
  getSetting,
  hooks,
  playbooks,
  timestamp,
  todos,
  upsertSetting,
  workflowRuns,
  type QueryBuilder,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { DARAR_HOOK_ID, DARAR_PLAYBOOK_ID, DARAR_TODO_ID } from '#shared/darar.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import type { TaskConfig } from '#shared/schemas/taskConfig.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const log = createLogger('darar');

const ENABLED_KEY = 'darar_enabled';
const HOUR_KEY = 'darar_hour';
/**
 * Stands in for an hour that is missing, malformed or out of range.
 */
const DEFAULT_HOUR = 7;

const taskConfig: TaskConfig = {
  kind: 'quick',
  outputDestination: 'brief_card',
  silenceWhenUnchanged: true,
  readOnly: true,
};

/** What the daily insight scan asks of the assistant. A change reaches stored playbooks when they are synchronised. */
const DARAR_PROMPT = `Scan this workspace for risks that the owner should know about today. You only read: change nothing, send nothing and start no other work.

Look at what is new or has moved since the previous scan:
- commitments and deadlines that are close, overdue or have gone quiet;
- people who wait for an answer or a decision from the owner;
- work that has stopped, failed or keeps being put off;
- facts in one place that contradict facts in another, such as dates, amounts or names.

Report a risk only when you have read the source that shows it. For each one say in a sentence what may go wrong and by when, name the source (the document, message, task or run, with its date), and propose one next step. Never infer a risk from what you could not find, and never fill a gap with a guess.

Put the most urgent first and report three at most. If nothing is new or has changed since the previous scan, say so instead of repeating yourself.`;

export interface DararConfig {
  enabled: boolean;
  /** The hour of the day at which the scan runs. */
  hour: number;
}

export function getDararConfig(workspaceId = DEFAULT_WORKSPACE_ID): DararConfig {
  // A setting that was never stored becomes an empty text, which fails the pattern below and so
  // gives the default.
  const stored = getSetting(workspaceId, HOUR_KEY) ?? '';
  // The pattern lets through 0 to 99, so "24" becomes 24 here and is turned into the default by
  // the check below.
  const hour = /^\d{1,2}$/.test(stored) ? Number(stored) : DEFAULT_HOUR;
  return {
    enabled: getSetting(workspaceId, ENABLED_KEY) === 'true',
    hour: hour < 24 ? hour : DEFAULT_HOUR,
  };
}

/** Switches the daily insight scan of the default workspace. */
export function setDarar({ enabled, hour }: { enabled: boolean; hour?: number }): void {
  upsertSetting(DEFAULT_WORKSPACE_ID, ENABLED_KEY, String(enabled));
  // Without an hour the stored one stays, so switching off and on again keeps the owner's choice.
  if (hour !== undefined) upsertSetting(DEFAULT_WORKSPACE_ID, HOUR_KEY, String(hour));
  syncDarar(DEFAULT_WORKSPACE_ID);
}

/** Brings the scan's playbook and its daily hook in line with the settings. */
export function syncDarar(workspaceId: string): void {
  const { enabled, hour } = getDararConfig(workspaceId);
  if (!enabled) {
    // The transaction hands on what `removeDarar` returns. When nothing was there, the schedule
    // has not changed and no reload is needed.
    if (!getDb().transaction(removeDarar)) return;
    scheduler.reload();
    log.info({ workspaceId }, 'Darar disabled — playbook + hook removed');
    return;
  }
  // Minute 0 of the chosen hour, every day: 18 gives "0 18 * * *".
  const cron = `0 ${hour} * * *`;
  getDb().transaction((db) => writeDarar(db, workspaceId, cron));
  scheduler.reload();
  log.info({ workspaceId, cron }, 'Darar enabled — playbook + daily hook synced');
}

/**
 * The writing half of the database, so that the functions below work with the transaction they are
 * given.
 */
type Store = Pick<QueryBuilder, 'insert' | 'update' | 'delete'>;

function writeDarar(db: Store, workspaceId: string, cron: string): void {
  const now = timestamp();
  // Used for the insert and for the update on conflict. What stands here is overwritten at each
  // sync; the name, the creation time and the other fields of the insert are set once and then
  // left as they are.
  const task = { instructions: DARAR_PROMPT, taskConfig, lastModified: now };
  db.insert(playbooks)
    .values({
      id: DARAR_PLAYBOOK_ID,
      workspaceId,
      name: 'Darar',
      description: 'Daily read-only scan for source-backed risks.',
      status: 'active',
      listed: false,
      defaultAgentId: DEFAULT_ASSISTANT_AGENT_ID,
      createdAt: now,
      ...task,
    })
    .onConflictDoUpdate({ target: playbooks.id, set: task })
    .run();
  removeLegacyDararTodo(db);

  // Again the part that each sync overwrites. As `active` is in it, a hook that was paused by hand
  // runs again after the next sync, while a changed name stays.
  const trigger = {
    playbookId: DARAR_PLAYBOOK_ID,
    active: true,
    config: { cron, catchUpMissed: true },
    action: { type: 'run_playbook' as const, playbookId: DARAR_PLAYBOOK_ID },
  };
  db.insert(hooks)
    .values({
      id: DARAR_HOOK_ID,
      workspaceId,
      name: 'Darar daily scan',
      type: 'schedule',
      createdAt: now,
      ...trigger,
    })
    .onConflictDoUpdate({ target: hooks.id, set: trigger })
    .run();
}

/** Returns whether there was anything to remove. */
function removeDarar(db: Store): boolean {
  // The hook goes first, since it points at the playbook.
  const removedHooks = db.delete(hooks).where(eq(hooks.id, DARAR_HOOK_ID)).run().changes;
  const removedPlaybooks = db.delete(playbooks).where(eq(playbooks.id, DARAR_PLAYBOOK_ID)).run().changes;
  // The call stands before the `||` on purpose. After it, the call would be skipped whenever a
  // hook or playbook had been removed, and the old to-do would stay.
  return removeLegacyDararTodo(db) || removedHooks + removedPlaybooks > 0;
}

/** Removes the to-do that the scan used to be; its runs stay. Returns whether it was there. */
export function removeLegacyDararTodo(db: Store): boolean {
  // The runs are detached before the to-do goes, so none of them refers to a row that no longer
  // exists.
  db.update(workflowRuns).set({ taskId: null }).where(eq(workflowRuns.taskId, DARAR_TODO_ID)).run();
  return db.delete(todos).where(eq(todos.id, DARAR_TODO_ID)).run().changes > 0;
}
