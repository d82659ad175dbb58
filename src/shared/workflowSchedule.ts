import type { TriggerConfig } from './schemas/triggerConfig.ts';

/** When the owner names no time: what the schedule's editor shows, and when the work then runs. */
export const USUAL_TIME = '09:00';

/** What starts a workflow of a package by itself. */
export type PackageSchedule =
  | { kind: 'schedule'; cron: string; timezone: string | null; enabled: boolean }
  | { kind: 'webhook'; enabled: boolean };

export interface WorkflowDescription {
  slug: string;
  name: string;
  schedule: PackageSchedule | null;
  sources: { label: string; type: string }[];
}

/** A playbook as the preview of a package shows it. */
export function describeWorkflow(
  { slug, name, trigger }: { slug: string; name: string; trigger?: Partial<TriggerConfig> | null },
  sources: readonly { label: string; sourceTypeId: string }[],
): WorkflowDescription {
  return {
    slug,
    name,
    schedule: scheduleOf(trigger ?? {}),
    sources: sources.map(({ label, sourceTypeId }) => ({ label, type: sourceTypeId })),
  };
}

function scheduleOf({
  type,
  schedule,
  timezone,
  enabled = false,
}: Partial<TriggerConfig>): PackageSchedule | null {
  if (type === 'webhook') return { kind: 'webhook', enabled };
  if (type !== 'schedule' || !schedule) return null;
  return { kind: 'schedule', cron: schedule, timezone: timezone ?? null, enabled };
}

/** In the order in which cron counts them. */
export const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

const ORDINAL_SUFFIXES: Partial<Record<Intl.LDMLPluralRule, string>> = { one: 'st', two: 'nd', few: 'rd' };

export const ordinal = (day: number): string =>
  `${day}${ORDINAL_SUFFIXES[new Intl.PluralRules('en-US', { type: 'ordinal' }).select(day)] ?? 'th'}`;

const NTH_WEEKDAYS: Readonly<Partial<Record<string, string>>> = {
  1: 'first',
  2: 'second',
  3: 'third',
  4: 'fourth',
  L: 'last',
};
const listed = (names: readonly string[]): string => new Intl.ListFormat('en-US').format(names);
const monthName = (month: string): string =>
  new Date(2000, Number(month) - 1).toLocaleDateString('en-US', { month: 'long' });

/** Undefined for what has no plain words. */
function describeWeekdays(days: string): string | undefined {
  // Sunday has two numbers.
  const week = new Set(valuesOf(days, 7).map((day) => day % 7));
  if (week.size === 7) return 'every day';
  if (week.size === 5 && !week.has(0) && !week.has(6)) return 'weekdays';
  if (week.size === 2 && week.has(0) && week.has(6)) return 'weekends';
  const [, first, last] = /^([0-5])-([1-6])$/.exec(days) ?? [];
  if (first && last && first < last) return `${WEEKDAYS[Number(first)]}s to ${WEEKDAYS[Number(last)]}s`;
  if (/^[0-6](?:,[0-6])*$/.test(days))
    return listed(days.split(',').map((one) => `${WEEKDAYS[Number(one)]}s`));
  const [, day] = /^([0-6])#[1-4L](?:,\1#[1-4L])*$/.exec(days) ?? [];
  const nth = Array.from(days.matchAll(/#(.)/g), ([, which = '']) => NTH_WEEKDAYS[which] ?? which);
  return day && `the ${listed(nth)} ${WEEKDAYS[Number(day)]} of every month`;
}

/** "8:30 AM", as every text for the owner writes a time of day. */
export const timeInWords = (hour: number, minute = 0): string =>
  `${hour % 12 || 12}:${String(minute).padStart(2, '0')} ${hour % 24 < 12 ? 'AM' : 'PM'}`;

/** What a field of a cron expression names, in order; nothing for what is no such field. */
function valuesOf(field: string, size: number): number[] {
  const parts = field.split(',').map((part) => /^(?:\*|(\d+)(?:-(\d+))?)(?:\/([1-9]\d*))?$/.exec(part));
  if (parts.includes(null)) return [];
  const values = parts.flatMap((part) => {
    const [whole, first, last, step = 1] = part ?? [];
    const from = Number(first ?? 0);
    const to = last ? Number(last) : first && whole === first ? from : size - 1;
    return Array.from(
      { length: Math.floor((to - from) / Number(step)) + 1 },
      (_, place) => from + place * Number(step),
    );
  });
  return [...new Set(values)].sort((one, other) => one - other);
}

/**
 * The step between values that go round, as hours and minutes do, from the first to the last of them. Undefined where the
 * steps differ, but for one pause.
 */
function evenSteps(values: readonly number[], size: number) {
  const [lowest, ...others] = values;
  if (lowest === undefined) return undefined;
  if (others.length === 0) return { step: 1, isRound: false, first: lowest, last: lowest };
  const steps = values.map((value, place) => (values[place + 1] ?? lowest + size) - value);
  const step = steps.toSorted((one, other) => one - other)[Math.floor(others.length / 2)] ?? size;
  const pauses = steps.flatMap((one, place) => (one === step ? [] : place));
  const pause = pauses[0] ?? others.length;
  if (pauses.length > 1) return undefined;
  const first = values[(pause + 1) % values.length] ?? lowest;
  return { step, isRound: (steps[pause] ?? 0) <= step, first, last: values[pause] ?? lowest };
}

/** Several times a day, from its first start to its last, which may be in the next morning. */
function describeInterval(minute: string, hour: string): string | undefined {
  const [minutes, hours] = [evenSteps(valuesOf(minute, 60), 60), evenSteps(valuesOf(hour, 24), 24)];
  const isHourly = /^\d+$/.test(minute);
  if (!minutes || !hours || (!isHourly && (!minutes.isRound || hours.step > 1))) return undefined;
  const [count, unit] = isHourly ? [hours.step, 'hour'] : [minutes.step, 'minute'];
  const often = `every ${count === 1 ? unit : `${count} ${unit}s`}`;
  return hours.isRound
    ? often
    : `${often} from ${timeInWords(hours.first, minutes.first)} to ${timeInWords(hours.last, minutes.last)}`;
}

/** Work that is done once has its day and time where other work has a cron expression. */
export const onceAt = (schedule: string): Date | undefined =>
  /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d(?::\d\d)?$/.test(schedule.trim()) ? new Date(schedule.trim()) : undefined;

export const isOver = (schedule: string, now = Date.now()): boolean => {
  const once = onceAt(schedule);
  return once !== undefined && once.getTime() <= now;
};

function describeOnce(schedule: string, at: Date): string {
  const day = at.toLocaleDateString('en-US', {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    year: 'numeric',
  });
  const when = `once on ${day} at ${timeInWords(at.getHours(), at.getMinutes())}`;
  return isOver(schedule) ? `${when}, now over` : when;
}

/** The usual schedules in words; any other stays as it is. */
export function describeCron(cron: string): string {
  const once = onceAt(cron);
  if (once) return describeOnce(cron, once);
  const [, minute = '', hour = '', date = '', month = '', days = ''] =
    /^(\S+) (\S+) (\S+) (\S+) (\S+)$/.exec(cron.trim()) ?? [];
  const weekdays = describeWeekdays(days);
  if (!weekdays || !/^(?:\*|\d+(?:,\d+)*)$/.test(month)) return cron;
  const isFewTimes = /^\d+ \d+(?:,\d+){0,3}$/.test(`${minute} ${hour}`);
  const interval = !isFewTimes && date === '*' && month === '*' && describeInterval(minute, hour);
  if (interval) return days === '*' ? interval : `${interval} on ${weekdays}`;
  if (!/^\d+ \d+(?:,\d+)*$/.test(`${minute} ${hour}`)) return cron;

  const at = listed(hour.split(',').map((one) => timeInWords(Number(one), Number(minute))));
  const inMonths = month === '*' ? '' : listed(month.split(',').map(monthName));
  if (date === '*') {
    const isOfMonth = weekdays.endsWith(' of every month');
    const told = isOfMonth ? weekdays.replace('every month', inMonths) : `${weekdays} in ${inMonths}`;
    return `${inMonths ? told : weekdays} at ${at}`;
  }
  if (days !== '*' || !/^(?:\d+|L)(?:,(?:\d+|L))*$/.test(date)) return cron;
  if (/^\d+ \d+$/.test(`${date} ${month}`)) return `every year on ${monthName(month)} ${date} at ${at}`;
  const dates = date.split(',').map((day) => (day === 'L' ? 'last day' : ordinal(Number(day))));
  return `the ${listed(dates)} of ${inMonths || 'every month'} at ${at}`;
}

/** How often it starts on each of its days. */
export function startsADay(cron: string): number {
  if (onceAt(cron)) return 1;
  const [minute = '', hour = ''] = cron.trim().split(/\s+/);
  return valuesOf(minute, 60).length * valuesOf(hour, 24).length;
}

/** Says the same as a line of its own. */
export function scheduleInWords(cron: string): string {
  const words = describeCron(cron);
  return words === cron ? cron : words.replace(/^./, (first) => first.toUpperCase());
}

/** So often a day that the owner should see what he pays for. */
const OFTEN = 6;

export const startsOften = (cron: string): boolean => startsADay(cron) >= OFTEN;

/** Also tells how often that is, where it adds up. */
export const startsInWords = (cron: string): string =>
  `${scheduleInWords(cron)}${startsOften(cron) ? `: ${startsADay(cron)} times a day` : ''}`;

/** What is added from a package starts switched off. */
export function scheduleLine(schedule: PackageSchedule | null, side: 'add' | 'share'): string | null {
  if (!schedule) return null;
  const what =
    schedule.kind === 'schedule'
      ? `Schedule: ${describeCron(schedule.cron)}${schedule.timezone ? ` (${schedule.timezone})` : ''}`
      : 'Webhook trigger';
  if (side === 'add') return `${what}, off until you turn it on`;
  return schedule.enabled ? what : `${what}, currently off`;
}
