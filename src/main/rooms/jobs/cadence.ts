import { parseSchedule } from '#main/lib/index.ts';
import type { ProgramRoomCadence, ProgramRoomResponsibility } from '#shared/rooms/index.ts';

const WEEKDAYS = '0 9 * * 1-5';
const WEEKLY = '0 9 * * 1';
const LONGER: readonly [unit: string, cron: string][] = [
  ['quarter', '0 9 1 1,4,7,10 *'],
  ['month', '0 9 1 * *'],
  ['year', '0 9 1 1 *'],
];
const DAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const FROM_DAY_TO_DAY = /day ?(?:to|through|[-–]) ?\w+day/;

function cronFromWords(words: string, kind: ProgramRoomResponsibility['kind']): string {
  if (/15\s*min/.test(words)) return '*/15 * * * *';
  const hours = Number(/every\s+(\d+)\s*hours/.exec(words)?.[1]);
  if (hours >= 168) return WEEKLY;
  if (hours >= 24) return '0 9 * * *';
  if (hours > 1) return `0 */${hours} * * *`;
  if (words.includes('hour')) return words.includes('weekday') ? '0 * * * 1-5' : '0 * * * *';
  if (words.includes('weekday')) return WEEKDAYS;
  const longer = LONGER.find(([unit]) => words.includes(unit));
  if (longer && !words.includes('week')) return longer[1];
  const days = DAYS.flatMap((day, number) => (words.includes(day) ? number : []));
  if (days.length > 0 && !FROM_DAY_TO_DAY.test(words)) return `0 9 * * ${days.join()}`;
  return words.includes('week') || kind === 'stewardship' ? WEEKLY : WEEKDAYS;
}

/** An interval without a schedule gets one from its description. */
export const executableCadence = (
  cadence: ProgramRoomCadence,
  kind: ProgramRoomResponsibility['kind'],
): ProgramRoomCadence =>
  cadence.mode !== 'interval' || cadence.schedule
    ? cadence
    : { ...cadence, schedule: cronFromWords(cadence.description.toLowerCase(), kind) };

const isScheduled = ({ mode, schedule }: ProgramRoomCadence): boolean =>
  mode !== 'manual' && Boolean(schedule);

/** Null for a cadence that no clock starts. */
export const nextRun = (cadence: ProgramRoomCadence): string | null =>
  (isScheduled(cadence) &&
    parseSchedule({ cron: cadence.schedule, timezone: cadence.timezone })?.nextRun()?.toISOString()) ||
  null;
