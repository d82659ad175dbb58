/*
 * Holds the parts of the automation form that depend on the chosen start or action: the schedule
 * choices, the fields of an action and the access data of a webhook. The first two own no form
 * values; they draw what they are given and report changes upwards, the schedule as a cron
 * expression and the action as a patch. The schedule choices also keep a local state, because they
 * are a second view of the expression and both must move together.
 */
import { useState } from 'react';
import {
  CronField,
  everyMinutes,
  MonthDayField,
  NumberChoice,
  TimeField,
  WeekdayField,
} from '#renderer/playbooks/schedule/fields.tsx';
import { clockTime } from '#renderer/playbooks/schedule/scheduleState.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { CopyButton } from '#renderer/ui/CopyButton.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import type { AutomationForm } from './automationForm.ts';
import { cronFromState, FREQUENCIES, stateFromCron, type BuilderState } from './scheduleBuilder.ts';

/** The choices write the expression, and an expression that is typed sets the choices. */
export function ScheduleBuilder({ cron, onChange }: { cron: string; onChange: (cron: string) => void }) {
  // The expression is parsed for the first render only. After that the state follows through
  // `choose` and the typed field, so a `cron` changed from outside does not move the choices.
  const [state, setState] = useState(() => stateFromCron(cron));
  const { frequency } = state;
  function choose(patch: Partial<BuilderState>) {
    setState({ ...state, ...patch });
    // When the choices yield no expression, the current one is kept, so picking such a frequency
    // does not wipe what was typed.
    onChange(cronFromState({ ...state, ...patch }) || cron);
  }
  // Ties one numeric part to a field: `bind('minute')` gives the current minute and a handler that
  // calls `choose({ minute: value })`. The frequency is left out because it is not a number.
  const bind = (name: Exclude<keyof BuilderState, 'frequency'>) => ({
    value: state[name],
    onChange: (value: number) => choose({ [name]: value }),
  });
  // The minute choices run from 0 to 55 in steps of five. The time field reports text, which is
  // cut by position: `09:05` gives hour 9 and minute 5, and an empty time is ignored so that it
  // cannot become midnight.
  return (
    <>
      <Field label="How often">
        <Select
          options={optionsOf(FREQUENCIES)}
          value={frequency}
          onValueChange={(chosen) => choose({ frequency: chosen })}
        />
      </Field>
      {frequency === 'every_n_minutes' && (
        <NumberChoice
          {...bind('interval')}
          label="Interval"
          choices={[5, 10, 15, 20, 30]}
          nameOf={everyMinutes}
        />
      )}
      {frequency === 'hourly' && (
        <NumberChoice
          {...bind('minute')}
          label="Minute"
          choices={Array.from({ length: 12 }, (_, index) => index * 5)}
          nameOf={(minute) => (minute === 0 ? 'On the hour' : `${minute} past the hour`)}
        />
      )}
      {frequency === 'weekly' && <WeekdayField {...bind('dayOfWeek')} />}
      {frequency === 'monthly' && <MonthDayField {...bind('dayOfMonth')} />}
      {['daily', 'weekdays', 'weekly', 'monthly'].includes(frequency) && (
        <TimeField
          value={clockTime(state.hour, state.minute)}
          onChange={(time) =>
            time && choose({ hour: Number(time.slice(0, 2)), minute: Number(time.slice(3, 5)) })
          }
        />
      )}
      <CronField
        value={cron}
        onChange={(typed) => {
          // Sets the state directly and not through `choose`, which would write its own expression
          // over the typed one.
          setState(stateFromCron(typed));
          onChange(typed);
        }}
      />
    </>
  );
}

/**
 * The option value for "nothing chosen". The form itself stores an empty string, and `optional`
 * translates in both directions.
 */
const NONE = 'none';
const choicesOf = (named: readonly { id: string; name: string }[]) =>
  named.map(({ id, name }) => ({ value: id, label: name }));

interface ActionFieldsProps {
  workspaceId: string;
  form: AutomationForm;
  onChange: (patch: Partial<AutomationForm>) => void;
}

export function ActionFields({ workspaceId, form, onChange }: ActionFieldsProps) {
  const { data: playbooks = [] } = api.playbooks.list.useQuery({ workspaceId });
  const { data: agents = [] } = api.agents.list.useQuery({ workspaceId });
  // Draws a select for a field that may stay empty: an empty field shows as None, and choosing
  // None writes an empty string back.
  const optional = (name: 'assignedAgentId' | 'taskPlaybookId', named: Parameters<typeof choicesOf>[0]) => (
    <Select
      options={[{ value: NONE, label: 'None' }, ...choicesOf(named)]}
      value={form[name] || NONE}
      onValueChange={(id) => onChange({ [name]: id === NONE ? '' : id })}
    />
  );
  // The to-do to work on is not edited here, so there is nothing to draw. The return stands below
  // the queries because hooks must run on every render.
  if (form.actionType === 'run_task') return null;
  if (form.actionType === 'run_playbook') {
    return (
      <Field label="Workflow" hint={playbooks.length === 0 && 'There are no workflows yet.'}>
        <Select
          options={choicesOf(playbooks)}
          value={form.playbookId || null}
          onValueChange={(playbookId) => onChange({ playbookId })}
        />
      </Field>
    );
  }
  // Only `create_task` is left at this point. The agent list offers active agents plus the one
  // already assigned, so an assignment to an inactive agent stays visible and is not lost by
  // opening the form.
  return (
    <>
      <Field label="Task title">
        <Input value={form.title} onChange={(event) => onChange({ title: event.target.value })} />
      </Field>
      <Field label="Description (optional)" className="col-span-2">
        <TextArea
          rows={2}
          value={form.description}
          onChange={(event) => onChange({ description: event.target.value })}
        />
      </Field>
      <Field label="Priority">
        <Select
          options={optionsOf({ low: 'Low', medium: 'Medium', high: 'High' })}
          value={form.priority}
          onValueChange={(priority) => onChange({ priority })}
        />
      </Field>
      <Field label="Assigned to">
        <Select
          options={optionsOf({ human: 'You', agent: 'An agent' })}
          value={form.assigneeType}
          onValueChange={(assigneeType) => onChange({ assigneeType })}
        />
      </Field>
      {form.assigneeType === 'agent' && (
        <>
          <Field label="Agent">
            {optional(
              'assignedAgentId',
              agents.filter(({ id, status }) => status === 'active' || id === form.assignedAgentId),
            )}
          </Field>
          <Field label="Workflow to follow">{optional('taskPlaybookId', playbooks)}</Field>
        </>
      )}
    </>
  );
}

/** What the owner sets the calling program up with. The secret is copied, never shown. */
export function WebhookAccess({ id }: { id: string }) {
  // `gcTime: 0` drops the answer, and the secret in it, from the query cache once nothing on
  // screen uses it.
  const { data, error } = api.hooks.webhookAccess.useQuery({ id }, { gcTime: 0 });
  // While the request runs there is no error, so the paragraph is empty; after a failure it
  // carries the message.
  if (!data) return <p className="col-span-2 text-ui text-failed-ink">{error?.message}</p>;
  // The mask is always 32 dots, so it does not give away the secret's length.
  return (
    <>
      <Field label="Address" hint={data.notice} className="col-span-2">
        <div className="flex items-center gap-1">
          <Input readOnly className="font-mono" value={data.url} />
          <CopyButton text={data.url} label="Copy address" />
        </div>
      </Field>
      <Field
        label="Secret"
        hint={`Each call carries the HMAC-SHA256 of its body, made with this secret, in the header ${data.signatureHeader}.`}
        className="col-span-2"
      >
        <div className="flex items-center gap-1">
          <Input readOnly value={'•'.repeat(32)} />
          <CopyButton text={data.secret} label="Copy secret" />
        </div>
      </Field>
    </>
  );
}
