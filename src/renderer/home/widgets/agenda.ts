import type { AgendaEvent, HomeAgenda } from '#shared/home/index.ts';

/** "2:30 PM". */
export function clockTime(iso: string): string {
  const time = new Date(iso);
  const hour = time.getHours();
  return `${hour % 12 || 12}:${String(time.getMinutes()).padStart(2, '0')} ${hour < 12 ? 'AM' : 'PM'}`;
}

/** It has begun and is not over. What lasts all day is no appointment. */
export const isHappening = ({ startIso, endIso, allDay }: AgendaEvent, now: number): boolean =>
  !allDay && Date.parse(startIso) <= now && now < Date.parse(endIso);

const isOver = ({ endIso, allDay }: AgendaEvent, now: number): boolean =>
  !allDay && Date.parse(endIso) <= now;

/** What is still to come today, with what is going on now. */
export const restOfToday = ({ today }: Pick<HomeAgenda, 'today'>, now: number): AgendaEvent[] =>
  today.filter((event) => !isOver(event, now));

/** The one appointment to know of: the one that is going on, else the next today. */
export function agendaGlance(
  agenda: Pick<HomeAgenda, 'today'>,
  now: number,
): { label: string; happeningNow: boolean } | null {
  if (agenda.today.some((event) => isHappening(event, now))) return { label: 'Now', happeningNow: true };
  const next = Math.min(
    ...agenda.today
      .filter(({ allDay }) => !allDay)
      .map(({ startIso }) => Date.parse(startIso))
      .filter((start) => start > now),
  );
  return Number.isFinite(next)
    ? { label: clockTime(new Date(next).toISOString()), happeningNow: false }
    : null;
}
