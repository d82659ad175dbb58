/** How often a room checks its source: as the owner chooses it, and as a schedule. */

export const DEFAULT_ROOM_BACKGROUND_DAILY_AT = '08:00';
const DAILY = 1440;

export function cronForRoomBackgroundInterval(
  minutes: number,
  dailyAt = DEFAULT_ROOM_BACKGROUND_DAILY_AT,
): string {
  if (minutes === DAILY) return `${dailyAt.split(':').map(Number).toReversed().join(' ')} * * *`;
  if (minutes === 240) return '0 */4 * * *';
  return minutes === 60 ? '0 * * * *' : `*/${minutes} * * * *`;
}

/** Undefined for a schedule that the owner could not have chosen. */
export function intervalForRoomBackgroundCron(
  cron: string | null | undefined,
): { intervalMinutes: 15 | 30 | 60 | 240 | 1440; dailyAt?: string } | undefined {
  const fixed = ([15, 30, 60, 240] as const).find(
    (minutes) => cronForRoomBackgroundInterval(minutes) === cron,
  );
  if (fixed) return { intervalMinutes: fixed };
  const [, minute, hour] = /^(\d{1,2}) (\d{1,2}) \* \* \*$/.exec(cron ?? '') ?? [];
  if (!minute || !hour || Number(minute) > 59 || Number(hour) > 23) return undefined;
  return { intervalMinutes: DAILY, dailyAt: `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}` };
}
