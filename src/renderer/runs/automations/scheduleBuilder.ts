export const FREQUENCIES = {
  every_minute: 'Every minute',
  every_n_minutes: 'Every few minutes',
  hourly: 'Hourly',
  daily: 'Daily',
  weekdays: 'On weekdays',
  weekly: 'Weekly',
  monthly: 'Monthly',
  custom: 'Custom',
};

export interface BuilderState {
  frequency: keyof typeof FREQUENCIES;
  /** In minutes. */
  interval: number;
  minute: number;
  hour: number;
  /** 0 is Sunday. */
  dayOfWeek: number;
  dayOfMonth: number;
}

export const DEFAULT_BUILDER: BuilderState = {
  frequency: 'daily',
  interval: 15,
  minute: 0,
  hour: 9,
  dayOfWeek: 1,
  dayOfMonth: 1,
};

export const cronFromState = ({
  frequency,
  interval,
  minute,
  hour,
  dayOfWeek,
  dayOfMonth,
}: BuilderState): string =>
  ({
    every_minute: '* * * * *',
    every_n_minutes: `*/${interval} * * * *`,
    hourly: `${minute} * * * *`,
    daily: `${minute} ${hour} * * *`,
    weekdays: `${minute} ${hour} * * 1-5`,
    weekly: `${minute} ${hour} * * ${dayOfWeek}`,
    monthly: `${minute} ${hour} ${dayOfMonth} * *`,
    custom: '',
  })[frequency];

/** None of them names a month: the builder has no control for it, and would make a yearly job a monthly one. */
const FORMS: [BuilderState['frequency'], RegExp][] = [
  ['every_minute', /^\* \* \* \* \*$/],
  ['every_n_minutes', /^\*\/(?<interval>\d+) \* \* \* \*$/],
  ['hourly', /^(?<minute>\d+) \* \* \* \*$/],
  ['weekdays', /^(?<minute>\d+) (?<hour>\d+) \* \* 1-5$/],
  ['weekly', /^(?<minute>\d+) (?<hour>\d+) \* \* (?<dayOfWeek>\d)$/],
  ['monthly', /^(?<minute>\d+) (?<hour>\d+) (?<dayOfMonth>\d+) \* \*$/],
  ['daily', /^(?<minute>\d+) (?<hour>\d+) \* \* \*$/],
];

export function stateFromCron(expression: string): BuilderState {
  const fields = expression.trim().split(/\s+/).join(' ');
  const [frequency = 'custom', form] = FORMS.find(([, pattern]) => pattern.test(fields)) ?? [];
  const numbers = Object.entries(form?.exec(fields)?.groups ?? {}).map(
    ([name, text]) => [name, Number(text)] as const,
  );
  return { ...DEFAULT_BUILDER, ...Object.fromEntries(numbers), frequency };
}
