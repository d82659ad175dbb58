import { timestamp } from '#main/db/index.ts';
import { localMidnight, startOfMonth } from '../usage/spend.ts';

export const ARM_PERIODS = ['month', 'last_month', '90d'] as const;
export type ArmPeriod = (typeof ARM_PERIODS)[number];

const MAX_WEEKS = 14;
const DAYS_BEFORE_TODAY = 89;

/** A span of time from `start` until before `end`, in ISO-8601. */
export interface TimeSpan {
  start: string;
  end: string;
}

/** Says whether a time lies in the span; a missing one never does. */
export const inWindow = (time: unknown, { start, end }: TimeSpan): boolean =>
  typeof time === 'string' && start <= time && time < end;

export interface ArmWindow extends TimeSpan {
  startDate: Date;
  endDate: Date;
  label: string;
  /** As long, and ending where this one starts. */
  previous: TimeSpan;
}

export interface WeekBucket {
  label: string;
  start: Date;
  end: Date;
}

const nameOfMonth = (date: Date) => date.toLocaleString('en-US', { month: 'long', year: 'numeric' });
const shortMonth = (date: Date) => date.toLocaleString('en-US', { month: 'short' });
const shortDay = (date: Date) => `${shortMonth(date)} ${date.getDate()}`;

/** The time that a report covers, in the owner's time zone. */
export function armWindow(period: ArmPeriod, now = new Date()): ArmWindow {
  const thisMonth = startOfMonth(now);
  if (period === 'last_month') {
    const start = new Date(now.getFullYear(), now.getMonth() - 1, 1);
    return windowBetween(start, thisMonth, nameOfMonth(start));
  }
  if (period === '90d') {
    const start = localMidnight(now, -DAYS_BEFORE_TODAY);
    return windowBetween(start, now, `${shortDay(start)} – ${shortDay(now)}`);
  }
  return windowBetween(thisMonth, now, nameOfMonth(now));
}

function windowBetween(startDate: Date, endDate: Date, label: string): ArmWindow {
  const start = timestamp(startDate);
  const length = endDate.getTime() - startDate.getTime();
  return {
    start,
    end: timestamp(endDate),
    startDate,
    endDate,
    label,
    previous: { start: timestamp(startDate.getTime() - length), end: start },
  };
}

/** Cuts a window into weeks from its start. */
export function weekBuckets({ startDate, endDate }: Pick<ArmWindow, 'startDate' | 'endDate'>): WeekBucket[] {
  return cut(startDate, endDate, 7)
    .slice(0, MAX_WEEKS)
    .map(({ start, end }) => ({ start, end, label: labelOfWeek(start, new Date(end.getTime() - 1)) }));
}

/** Cuts a window into the days of the owner's calendar. */
export const dayBuckets = ({ startDate, endDate }: Pick<ArmWindow, 'startDate' | 'endDate'>) =>
  cut(startDate, endDate, 1);

/** By calendar days: across a change of the clocks they are shorter or longer than 24 hours. */
function cut(from: Date, until: Date, days: number): { start: Date; end: Date }[] {
  const pieces = [];
  for (let start = from; start < until;) {
    const next = localMidnight(start, days);
    pieces.push({ start, end: next < until ? next : until });
    start = next;
  }
  return pieces;
}

function labelOfWeek(first: Date, last: Date): string {
  if (shortMonth(first) !== shortMonth(last)) return `${shortDay(first)} – ${shortDay(last)}`;
  return first.getDate() === last.getDate() ? shortDay(first) : `${shortDay(first)}–${last.getDate()}`;
}
