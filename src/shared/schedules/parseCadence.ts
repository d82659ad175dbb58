import { describeCron } from '../workflowSchedule.ts';
import { meantTimeOfDay } from './parseTimeOfDay.ts';
import { findRepetition, type TimeWords } from './timeWords.ts';

export interface Cadence {
  /** Minute, hour, day of the month, month, day of the week. */
  cron: string;
  humanLabel: string;
}

const PARTS_OF_DAY = new Map([
  ['morning', 9],
  ['afternoon', 14],
  ['evening', 18],
  ['night', 21],
]);
const WORKDAY_START = 9;
const WORKDAY_END = 17;

/** By how often it happens in a day, a week and a month. */
const HOURS = ['', '9', '9,17', '9,13,17', '9,12,14,17', '9,11,13,15,17'];
const WEEKDAYS = ['', '1', '1,4', '1,3,5', '1-4', '1-5'];
const MONTH_DAYS = ['', '1', '1,15'];

/** Cron begins anew with each hour, day and year, so only what divides them comes round evenly. */
const isEven = (every: number, whole: number): boolean =>
  Number.isInteger(every) && every > 0 && every < whole && whole % every === 0;

function clockCron({ unit, every, times, days, clock }: TimeWords): string | null {
  const weekdays = days.join() || '*';
  const [first, last] = clock.map((typed) => meantTimeOfDay(typed)?.hour);
  const hours = first !== undefined && last !== undefined && first < last ? `${first}-${last}` : '*';
  const gap = (unit === 'minute' ? every : 60 * (every || 0.5)) / times;
  if (isEven(gap, 60)) return `${gap === 1 ? '*' : `*/${gap}`} ${hours} * * ${weekdays}`;
  if (gap === 60) return `0 ${hours} * * ${weekdays}`;
  if (gap === 24 * 60) return `0 ${WORKDAY_START} * * ${weekdays}`;
  return isEven(gap / 60, 24) ? `0 ${hours}/${gap / 60} * * ${weekdays}` : null;
}

/** Minute and hour. Null for several times that differ in their minutes. */
function timeField({ clock, part, times, isAtEnd, unit }: TimeWords): string | null {
  const typed = clock.flatMap((time) => meantTimeOfDay(time, part) ?? []);
  const usual = PARTS_OF_DAY.get(part ?? '') ?? (isAtEnd && unit !== 'month' ? WORKDAY_END : WORKDAY_START);
  if (typed.length === 0) return `0 ${(unit === 'day' && times > 1 && HOURS[times]) || usual}`;
  const minutes = new Set(typed.map(({ minute }) => minute));
  return minutes.size > 1 ? null : `${[...minutes].join()} ${typed.map(({ hour }) => hour).join()}`;
}

/** Null for what no cron expression keeps, such as every other week. */
function cronOf(words: TimeWords): string | null {
  const { days, ordinals, isAtEnd, isMixed } = words;
  const isNamed = words.months.length > 0;
  const unit = words.unit ?? (isNamed && days.length === 0 ? 'month' : 'day');
  // "Twice a year" is every six months.
  const isSpread = unit === 'month' && words.every > 1 && words.times > 1;
  const every = isSpread ? words.every / words.times : words.every;
  const times = isSpread ? 1 : words.times;
  if (isMixed) return null;
  if (unit === 'minute' || unit === 'hour') return isNamed ? null : clockCron(words);
  const at = timeField(words);
  if (!at || (unit === 'month' ? every !== 12 && !isEven(every, 12) : every !== 1)) return null;

  const isLast = (isAtEnd && unit === 'month') || ordinals.includes(0);
  const firstMonth = isLast ? every : 1;
  const inTurn = Array.from({ length: 12 / every }, (_, index) => firstMonth + index * every);
  const months = isNamed ? words.months.join() : every === 1 ? '*' : inTurn.join();
  if (ordinals.length > 0 && days.length > 0) {
    // "Every second Friday" may be every other one.
    if (unit !== 'month' && ordinals.some((ordinal) => ordinal > 1)) return null;
    // Which day that is differs from month to month.
    if (days[0]?.includes('-')) return null;
    return `${at} * ${months} ${ordinals.map((ordinal) => `${days[0]}#${ordinal || 'L'}`).join()}`;
  }
  if (ordinals.length > 0) {
    // Half of the months have no 31st, and the till would stay open in them.
    const dates = ordinals.map((ordinal) => (ordinal === 0 || (ordinal === 31 && !isNamed) ? 'L' : ordinal));
    return `${at} ${dates.join()} ${months} *`;
  }
  const inMonths = isNamed ? months : '*';
  if (days.length > 0) return `${at} * ${inMonths} ${days.join()}`;
  if (unit === 'day') return times > 1 && !HOURS[times] ? null : `${at} * ${inMonths} *`;
  if (unit === 'week') return WEEKDAYS[times] ? `${at} * ${inMonths} ${isAtEnd ? 5 : WEEKDAYS[times]}` : null;
  return MONTH_DAYS[times] ? `${at} ${isAtEnd ? 'L' : MONTH_DAYS[times]} ${months} *` : null;
}

/** How often a task is to be done, when its words say so. */
export function parseCadence(text: string): Cadence | null {
  const words = findRepetition(text);
  const cron = words && cronOf(words);
  return cron ? { cron, humanLabel: describeCron(cron) } : null;
}
