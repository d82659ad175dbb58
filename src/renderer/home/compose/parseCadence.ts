import { cronInWords } from '#renderer/playbooks/schedule/describeTrigger.ts';
import { WEEKDAYS } from '#shared/workflowSchedule.ts';

interface TimeOfDay {
  hour: number;
  minute: number;
}

export interface Cadence {
  /** Minute, hour, day of the month, month, day of the week. */
  cron: string;
  humanLabel: string;
}

const TIME = String.raw`(\d{1,2})(?:[:.](\d{1,2}))?(?!\d)(?:\s*([ap])(?:\.m\.|m\b))?`;
const WHOLE_TIME = new RegExp(`^${TIME}$`);
const WORKDAY_START = 9;
const PARTS_OF_DAY = { morning: 9, afternoon: 14, evening: 18, night: 21 };

/** A time as it is typed: "7", "7:30 pm", "12 a.m.". */
export function parseTimeOfDay(text: string): TimeOfDay | null {
  const [, hours, minutes = '0', half] = WHOLE_TIME.exec(text.trim().toLowerCase()) ?? [];
  if (hours === undefined) return null;
  let hour = Number(hours);
  const minute = Number(minutes);
  if (half === 'p' && hour < 12) hour += 12;
  if (half === 'a' && hour === 12) hour = 0;
  return hour > 23 || minute > 59 ? null : { hour, minute };
}

/** The first that occurs anywhere in the text decides, also when it gives no cadence. */
const PATTERNS: readonly [RegExp, (match: readonly string[]) => string | null][] = [
  [
    /\bevery\s+(\d+)\s*(?:(mins?|minutes?)|hrs?|hours?)\b/,
    ([, count = '', minutes]) => repeated(count, minutes),
  ],
  [daily('weekdays?'), ([, , time]) => at(time, '1-5')],
  [
    daily('sun(?:day)?|mon(?:day)?|tue(?:s|sday)?|wed(?:nesday)?|thu(?:rs|rsday)?|fri(?:day)?|sat(?:urday)?'),
    ([, day = '', time]) =>
      at(time, String(WEEKDAYS.findIndex((name) => name.toLowerCase().startsWith(day.slice(0, 3))))),
  ],
  [
    daily(Object.keys(PARTS_OF_DAY).join('|')),
    ([, part, time]) => at(time, '*', PARTS_OF_DAY[part as keyof typeof PARTS_OF_DAY]),
  ],
  [daily('day'), ([, , time]) => at(time, '*')],
  [/\bevery\s+hour\b/, () => '0 * * * *'],
];

function daily(words: string): RegExp {
  return new RegExp(String.raw`\bevery\s+(${words})\b(?:\s+at\s+(${TIME}))?`);
}

function at(time: string | undefined, weekdays: string, usualHour = WORKDAY_START): string {
  const { hour, minute } = parseTimeOfDay(time ?? '') ?? { hour: usualHour, minute: 0 };
  // "Every evening at 7" is not meant for the morning.
  const isLater = usualHour > 12 && hour < 12 && !time?.includes('m') && Math.abs(hour + 12 - usualHour) < 6;
  return `${minute} ${isLater ? hour + 12 : hour} * * ${weekdays}`;
}

/** Cron begins anew with each hour and each day, so only what divides them comes round evenly. */
function repeated(count: string, minutes: string | undefined): string | null {
  const every = Number(count);
  const whole = minutes ? 60 : 24;
  if (every === 0 || every >= whole || whole % every !== 0) return null;
  return minutes ? `*/${every} * * * *` : `0 */${every} * * *`;
}

/** How often a task is to be done, when its words say so. */
export function parseCadence(text: string): Cadence | null {
  const words = text.toLowerCase();
  for (const [pattern, cronOf] of PATTERNS) {
    const match = pattern.exec(words);
    if (!match) continue;
    const cron = cronOf(match);
    return cron === null ? null : { cron, humanLabel: cronInWords(cron) };
  }
  return null;
}
