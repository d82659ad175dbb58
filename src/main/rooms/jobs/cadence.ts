import { parseSchedule } from '#main/lib/index.ts';
import type { ProgramRoomCadence, ProgramRoomResponsibility } from '#shared/rooms/index.ts';
import { parseCadence } from '#shared/schedules/parseCadence.ts';
import { scheduleInWords } from '#shared/workflowSchedule.ts';

/** For a description that names no time that a clock can keep. */
const USUAL_SCHEDULES: Readonly<Record<ProgramRoomResponsibility['kind'], string>> = {
  stewardship: '0 9 * * 1',
  operational: '0 9 * * 1-5',
};

/** An interval without a schedule gets one from its description, which from then on says what the schedule does. */
export function executableCadence(
  cadence: ProgramRoomCadence,
  kind: ProgramRoomResponsibility['kind'],
): ProgramRoomCadence {
  if (cadence.mode !== 'interval' || cadence.schedule) return cadence;
  const schedule = parseCadence(cadence.description)?.cron ?? USUAL_SCHEDULES[kind];
  const description = scheduleInWords(schedule);
  return { ...cadence, schedule, description };
}

const isScheduled = ({ mode, schedule }: ProgramRoomCadence): boolean =>
  mode !== 'manual' && Boolean(schedule);

/** Null for a cadence that no clock starts. */
export const nextRun = (cadence: ProgramRoomCadence): string | null =>
  (isScheduled(cadence) &&
    parseSchedule({ cron: cadence.schedule, timezone: cadence.timezone })?.nextRun()?.toISOString()) ||
  null;
