/*
 * Holds the form for a workflow's schedule, the destination of its result and its approval policy.
 * The hook owns the state and knows whether it differs from its initial values; the field
 * components own none and report each change as a patch, which the caller merges into the state.
 * CadenceFields can stand alone where only the timing is asked, and ScheduleEditorFields builds on
 * it.
 */
import { useState } from 'react';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { RadioGroup } from '#renderer/ui/RadioGroup.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { CronField, everyMinutes, MonthDayField, NumberChoice, TimeField, WeekdayField } from './fields.tsx';
import {
  buildScheduleEditorState,
  HEARTBEAT_MINUTES,
  shallowEqual,
  type ScheduleEditorInitial,
  type ScheduleEditorState,
} from './scheduleState.ts';

/** Starts anew from the initial values whenever the key changes. */
export function useScheduleEditorState(initial: ScheduleEditorInitial, resetKey: unknown = 0) {
  // Built again on each render, though useState takes only the first. Later ones serve reset and
  // the dirty check, which therefore follow the current initial values.
  const pristine = buildScheduleEditorState(initial);
  const [state, setState] = useState(pristine);
  const [lastKey, setLastKey] = useState(resetKey);
  const reset = () => setState(pristine);
  // Setting state during render makes React render again at once, before the children see the old
  // values. The new key must be recorded as well, or the condition would hold again and the
  // renders never end.
  if (lastKey !== resetKey) {
    setLastKey(resetKey);
    reset();
  }
  // Compares values, so a change that is undone by hand counts as clean again.
  return { state, setState, reset, isDirty: !shallowEqual(state, pristine) };
}

const KINDS: Record<ScheduleEditorState['kind'], string> = {
  manual: 'Only when I start it',
  daily: 'Daily',
  weekly: 'Weekly',
  monthly: 'Monthly',
  heartbeat: 'All through the day',
  cron: 'Custom',
};

export const DESTINATIONS: Record<ScheduleEditorState['destinationKind'], string> = {
  workspace_folder: 'Documents',
  feed: 'Home',
  slack_channel: 'A Slack channel',
  email_recipient: 'An email recipient',
  none: 'Only the run itself',
  skipped: 'Decide later',
};

/**
 * A destination without an entry here needs no further detail, and its second field is not drawn.
 */
const TARGETS: Partial<Record<ScheduleEditorState['destinationKind'], string>> = {
  workspace_folder: 'Folder (optional)',
  slack_channel: 'Channel',
  email_recipient: 'Email address',
};

const POLICIES = [
  { value: 'interactive', label: 'Ask me', description: 'The run waits for your approvals and answers.' },
  {
    value: 'unattended',
    label: 'Run unattended',
    description: 'The run expects that nobody is there to answer.',
  },
] as const;

interface CadenceFieldsProps {
  state: ScheduleEditorState;
  onChange: (patch: Partial<ScheduleEditorState>) => void;
}

interface ScheduleEditorFieldsProps extends CadenceFieldsProps {
  /** False where the approval policy is chosen later. */
  hasPolicy?: boolean;
}

/**
 * Ties a field to one key of the state. For 'timeOfDay', value is the current time and a change to
 * '07:30' sends the patch { timeOfDay: '07:30' }. The type parameter links the key to its value
 * type, so a field can't be bound to a key of another type.
 */
const binder =
  ({ state, onChange }: CadenceFieldsProps) =>
  <Name extends keyof ScheduleEditorState>(name: Name) => ({
    value: state[name],
    onChange: (value: ScheduleEditorState[Name]) => onChange({ [name]: value }),
  });

/** When it runs, and nothing else. */
export function CadenceFields(props: CadenceFieldsProps) {
  // Decides which fields appear. A change of kind patches the kind alone and leaves the other
  // timing values out, so it doesn't clear a time or weekday already chosen.
  const { kind } = props.state;
  const bind = binder(props);
  return (
    <div className="grid grid-cols-2 items-start gap-4">
      <Field label="How often">
        <Select options={optionsOf(KINDS)} value={kind} onValueChange={bind('kind').onChange} />
      </Field>
      {kind === 'weekly' && <WeekdayField {...bind('dayOfWeek')} />}
      {kind === 'monthly' && <MonthDayField {...bind('dayOfMonth')} />}
      {['daily', 'weekly', 'monthly'].includes(kind) && <TimeField {...bind('timeOfDay')} />}
      {kind === 'cron' && <CronField {...bind('cronExpr')} />}
      {kind === 'heartbeat' && (
        <NumberChoice
          {...bind('heartbeatIntervalMinutes')}
          label="Interval"
          choices={HEARTBEAT_MINUTES}
          nameOf={everyMinutes}
        />
      )}
    </div>
  );
}

export function ScheduleEditorFields({ hasPolicy = true, ...props }: ScheduleEditorFieldsProps) {
  // Taken from props rather than from the parameters because CadenceFields needs the same pair
  // passed on whole.
  const { state, onChange } = props;
  const { destinationKind } = state;
  return (
    <div className="grid gap-4">
      <CadenceFields {...props} />
      <div className="grid grid-cols-2 items-start gap-4">
        <Field label="Where the result goes">
          <Select
            options={optionsOf(DESTINATIONS)}
            value={destinationKind}
            // A folder is no channel, and a channel no address.
            onValueChange={(chosen) => onChange({ destinationKind: chosen, destinationTarget: '' })}
          />
        </Field>
        {TARGETS[destinationKind] && (
          <Field label={TARGETS[destinationKind]}>
            <Input
              value={state.destinationTarget}
              onChange={(event) => onChange({ destinationTarget: event.target.value })}
            />
          </Field>
        )}
      </div>
      {hasPolicy && (
        <RadioGroup
          label="When it starts by itself"
          options={POLICIES}
          value={state.approvalPolicy}
          onValueChange={(approvalPolicy) => onChange({ approvalPolicy })}
        />
      )}
    </div>
  );
}
