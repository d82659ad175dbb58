/*
 * Turns each unfinished to-do that has a recurrence hook into an unlisted, active playbook.
 * `migrateRunnableTodosToPlaybooks` picks the to-dos, and `replaceTodo` builds the playbook from
 * the to-do and, where there is one, the playbook it pointed to. It then moves the hook, past runs
 * and subtasks over before deleting the to-do. All to-dos share one transaction, so a failure in
 * one leaves every one as it was.
 */
import { eq, isNotNull } from 'drizzle-orm';
import { DARAR_TODO_ID } from '#shared/darar.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { TaskConfig } from '#shared/schemas/taskConfig.ts';
import type { QueryBuilder } from '../connection/openDatabaseConnection.ts';
import { hooks, playbooks, todos, workflowRuns } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';

type Todo = typeof todos.$inferSelect;
type Playbook = typeof playbooks.$inferSelect;
/**
 * Just the methods that `replaceTodo` needs, so that it accepts a transaction.
 */
type Store = Pick<QueryBuilder, 'select' | 'insert' | 'update' | 'delete'>;

/**
 * A to-do must have something to run: a prompt if it is quick, otherwise a playbook. Finished and
 * cancelled ones stay to-dos even if they still have a hook.
 */
const isRunnable = ({ id, status, kind, quickPrompt, playbookId }: Todo): boolean =>
  id !== DARAR_TODO_ID &&
  status !== 'done' &&
  status !== 'cancelled' &&
  Boolean(kind === 'quick' ? quickPrompt : playbookId);

/**
 * Turns the to-dos that repeat into playbooks outside the library, run by the same hook. Recurring work
 * used to be a to-do.
 */
export function migrateRunnableTodosToPlaybooks(db: QueryBuilder): { migrated: number } {
  const runnable = db.select().from(todos).where(isNotNull(todos.recurrenceHookId)).all().filter(isRunnable);
  if (runnable.length > 0) {
    db.transaction((tx) => {
      for (const todo of runnable) replaceTodo(tx, todo);
    });
  }
  return { migrated: runnable.length };
}

function replaceTodo(db: Store, todo: Todo): void {
  // Stays undefined for quick to-dos and when the playbook no longer exists, so every use below
  // allows for that.
  const source =
    todo.kind === 'playbook' && todo.playbookId
      ? db.select().from(playbooks).where(eq(playbooks.id, todo.playbookId)).get()
      : undefined;
  const now = timestamp();
  // Made before the insert because the hook has to name the same id twice, in its column and in
  // its action.
  const playbookId = generateId();
  // What the to-do says goes first where both could supply a value: its assigned agent comes
  // before the source's default agent, and the default assistant is the last resort.
  db.insert(playbooks)
    .values({
      ...(source && copiedFields(source)),
      id: playbookId,
      workspaceId: todo.workspaceId,
      name: todo.title,
      description: source?.description || todo.description,
      category: source?.category ?? '',
      defaultAgentId: todo.assignedAgentId ?? source?.defaultAgentId ?? DEFAULT_ASSISTANT_AGENT_ID,
      instructions: todo.kind === 'quick' ? todo.quickPrompt : source?.instructions,
      steps: source?.steps,
      inputs: source?.inputs,
      status: 'active',
      listed: false,
      taskConfig: taskConfigOf(todo),
      consecutiveFailures: todo.consecutiveFailures,
      recurrencePausedAt: todo.recurrencePausedAt,
      createdAt: todo.createdAt,
      lastModified: now,
    })
    .run();
  // The hook row is kept and only its target changes, so its other columns stay as they were.
  if (todo.recurrenceHookId) {
    db.update(hooks)
      .set({ playbookId, action: { type: 'run_playbook', playbookId } })
      .where(eq(hooks.id, todo.recurrenceHookId))
      .run();
  }
  // Past runs outlive the to-do. They lose the reference to it and keep its title as text instead.
  db.update(workflowRuns)
    .set({ taskId: null, taskTitle: todo.title })
    .where(eq(workflowRuns.taskId, todo.id))
    .run();
  // The list shows subtasks under their parent only, so without it they would be out of sight.
  db.update(todos).set({ parentTaskId: null }).where(eq(todos.parentTaskId, todo.id)).run();
  // Comes last, once the hook, runs and subtasks no longer depend on the row.
  db.delete(todos).where(eq(todos.id, todo.id)).run();
}

/**
 * Taken over unchanged from the source. Without a source the caller spreads nothing and these
 * columns are left out of the insert.
 */
const copiedFields = (source: Playbook) => ({
  requiredTools: source.requiredTools,
  outputs: source.outputs,
  guardrails: source.guardrails,
  successCriteria: source.successCriteria,
  forbiddenTools: source.forbiddenTools,
  requireApprovals: source.requireApprovals,
  outputSchema: source.outputSchema,
  collaboratorAgentIds: source.collaboratorAgentIds,
  finalOutput: source.finalOutput,
  outputDestination: source.outputDestination,
  approvalPolicy: source.approvalPolicy,
  approvalRequired: source.approvalRequired,
});

/**
 * Keeps the settings that belonged to the to-do rather than to the playbook it ran. The two kinds
 * give differently shaped configs, with only the failure threshold in common.
 */
function taskConfigOf(todo: Todo): TaskConfig {
  const inputs = parseInputs(todo.playbookInputs);
  const { failurePauseThreshold } = todo;
  // Only null is left out; a threshold of 0 would be kept.
  const common = failurePauseThreshold === null ? {} : { failurePauseThreshold };
  // Inputs of `{"region":"north"}` are carried over as they are, while an empty object leaves the
  // `inputs` key out.
  if (todo.kind === 'playbook') {
    return { kind: 'playbook', ...common, ...(Object.keys(inputs).length > 0 && { inputs }) };
  }
  const successCriteria = successCriteriaFromInputs(inputs);
  return {
    kind: 'quick',
    ...common,
    silenceWhenUnchanged: todo.silenceWhenUnchanged,
    notifyOnBrief: todo.notifyOnBrief,
    outputDestination: todo.outputDestination,
    autoApprovedToolNames: todo.quickTaskAutoApprovedToolNames,
    readOnly: todo.quickTaskReadOnly,
    ...(todo.quickTaskSkillIds?.length && { skillIds: todo.quickTaskSkillIds }),
    ...(successCriteria && { successCriteria }),
  };
}

/**
 * Malformed text gives empty inputs instead of an error, which would otherwise roll back the
 * migration of all the to-dos.
 */
function parseInputs(json: string): Record<string, unknown> {
  try {
    const inputs: unknown = JSON.parse(json);
    return isRecord(inputs) ? inputs : {};
  } catch {
    return {};
  }
}

/** Quick to-dos kept the checks of their result among their inputs. */
function successCriteriaFromInputs({ successCriteria }: Record<string, unknown>): string[] | null {
  if (!Array.isArray(successCriteria)) return null;
  // Drops blank and non-text entries: `['Has totals', ' ', 3]` leaves `['Has totals']`. What is
  // kept is not trimmed.
  const criteria = successCriteria.filter((item) => typeof item === 'string' && item.trim() !== '');
  // Null rather than an empty list, because an empty array is truthy and the caller would then
  // store it.
  return criteria.length > 0 ? (criteria as string[]) : null;
}
