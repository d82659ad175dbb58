/*
 * Translates between a stored automation and the flat form that edits it. `formOf` fills every
 * field, with defaults where nothing is stored; `faultOf` should pass before the result of
 * `automationOf` is sent, since the latter checks nothing itself.
 */
import { textOf } from '#shared/isRecord.ts';
import type { HookType } from '#shared/schemas/hook.ts';
import type { CreateTaskAction, HookAction } from '#shared/schemas/hookAction.ts';
import type { Answers } from '../jobs/runAttention.ts';
import { cronFromState, DEFAULT_BUILDER } from './scheduleBuilder.ts';

export type Automation = Answers['hooks']['list'][number];

/**
 * Typed as a full record, so a new hook type fails the type check until it has words here.
 */
export const HOOK_TYPES: Record<HookType, string> = {
  event: 'When something happens',
  schedule: 'On a schedule',
  webhook: 'When a webhook is called',
  manual: 'Manual',
  chat: 'From a chat',
  'post-execution': 'After a run',
};

export { HOOK_EVENT_WORDS as EVENTS } from '#shared/schemas/hook.ts';

/**
 * The fields of all start and action types stand side by side, so switching type loses nothing
 * typed. An empty string means not set.
 */
export interface AutomationForm extends Pick<CreateTaskAction, 'title' | 'priority' | 'assigneeType'> {
  name: string;
  type: HookType;
  active: boolean;
  cron: string;
  triggerEvent: string;
  actionType: HookAction['type'];
  playbookId: string;
  description: string;
  assignedAgentId: string;
  taskPlaybookId: string;
}

export function formOf(stored?: Automation): AutomationForm {
  const action = stored?.action;
  // Undefined for other actions, which sends the to-do fields below to their defaults.
  const task = action?.type === 'create_task' ? action : undefined;
  return {
    name: stored?.name ?? '',
    type: stored?.type ?? 'event',
    active: stored?.active ?? true,
    cron: textOf(stored?.config.cron) ?? cronFromState(DEFAULT_BUILDER),
    triggerEvent: stored?.triggerEvent ?? '',
    actionType: action?.type ?? 'run_playbook',
    playbookId: action?.type === 'run_playbook' ? action.playbookId : (stored?.playbookId ?? ''),
    title: task?.title ?? '',
    description: task?.description ?? '',
    priority: task?.priority ?? 'medium',
    assigneeType: task?.assigneeType ?? 'human',
    assignedAgentId: task?.assignedAgentId ?? '',
    taskPlaybookId: task?.playbookId ?? '',
  };
}

/** The first thing that keeps the form from being saved. */
export function faultOf(form: AutomationForm): string | null {
  // The order decides which message is shown when several fields are wrong. Fields of types not
  // chosen are not checked.
  if (!form.name.trim()) return 'Name is required';
  if (form.actionType === 'run_playbook' && !form.playbookId) return 'A workflow must be selected';
  if (form.actionType === 'create_task' && !form.title.trim()) return 'Task title is required';
  if (form.type === 'event' && !form.triggerEvent) return 'Select a trigger event';
  if (form.type === 'schedule' && !form.cron.trim()) return 'Cron expression is required';
  return null;
}

/** What the form does not show stays as it is stored: a schedule's time zone, the to-do that is worked on. */
export function automationOf(form: AutomationForm, stored?: Automation) {
  const { name, type, active, cron, triggerEvent, actionType } = form;
  // The stored config survives only while the type is the same: a schedule with a `timezone` keeps
  // it and gets the new `cron`, while a schedule turned into a webhook starts with an empty
  // config.
  return {
    name,
    type,
    active,
    playbookId: actionType === 'run_playbook' ? form.playbookId : '',
    config: { ...(stored?.type === type && stored.config), ...(type === 'schedule' && { cron }) },
    action: actionType === 'run_task' ? stored?.action : actionOf(form),
    ...(type === 'event' && { triggerEvent }),
  };
}

function actionOf(form: AutomationForm): HookAction {
  const { title, description, priority, assigneeType, assignedAgentId, taskPlaybookId } = form;
  if (form.actionType === 'run_playbook') return { type: 'run_playbook', playbookId: form.playbookId };
  // The form may still hold an agent from before the assignee was changed to a person; such
  // leftovers are not sent.
  const forAgent = assigneeType === 'agent';
  return {
    type: 'create_task',
    title,
    priority,
    assigneeType,
    ...(description && { description }),
    ...(forAgent && assignedAgentId && { assignedAgentId }),
    ...(forAgent && taskPlaybookId && { playbookId: taskPlaybookId }),
  };
}
