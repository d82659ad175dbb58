import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { ordinal, WEEKDAYS } from '#shared/workflowSchedule.ts';
import { cronInWords } from './describeTrigger.ts';

// The controls that every form for a schedule is made of.

interface Control<Value> {
  value: Value;
  onChange: (value: Value) => void;
}

interface NumberChoiceProps extends Control<number> {
  label: string;
  hint?: string;
  choices: readonly number[];
  nameOf: (choice: number) => string;
}

/** A stored value that is none of the choices joins them. */
export const NumberChoice = ({ label, hint, choices, nameOf, value, onChange }: NumberChoiceProps) => (
  <Field label={label} hint={hint}>
    <Select
      options={[...new Set([...choices, value])].map((one) => ({ value: String(one), label: nameOf(one) }))}
      value={String(value)}
      onValueChange={(chosen) => onChange(Number(chosen))}
    />
  </Field>
);

export const everyMinutes = (minutes: number): string =>
  minutes === 60 ? 'Every hour' : minutes === 1 ? 'Every minute' : `Every ${minutes} minutes`;

export const WeekdayField = (control: Control<number>) => (
  <NumberChoice
    {...control}
    label="Day of the week"
    choices={[1, 2, 3, 4, 5, 6, 0]}
    nameOf={(day) => WEEKDAYS[day % 7] ?? ''}
  />
);

export const MonthDayField = (control: Control<number>) => (
  <NumberChoice
    {...control}
    label="Day of the month"
    hint={control.value > 28 ? 'In a shorter month, on its last day.' : undefined}
    choices={Array.from({ length: 31 }, (_, index) => index + 1)}
    nameOf={ordinal}
  />
);

export const TimeField = ({ value, onChange }: Control<string>) => (
  <Field label="Time">
    <Input type="time" value={value} onChange={(event) => onChange(event.target.value)} />
  </Field>
);

export function CronField({ value, onChange }: Control<string>) {
  const words = cronInWords(value);
  return (
    <Field
      label="Cron expression"
      hint={words === value ? 'Minute, hour, day of the month, month, day of the week.' : words}
    >
      <Input
        className="font-mono"
        placeholder="0 9 * * 1-5"
        spellCheck={false}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  );
}
