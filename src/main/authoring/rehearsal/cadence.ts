/*
 * Translates between the cadence a user asked for, cron expressions and trigger settings. A
 * session's trigger is the one in its draft, or else one built from its requirements. In the other
 * direction, a trigger can be read back as a cadence. Cadences are also turned into a number of
 * runs per month and into a short text.
 */
import { Cron, CronPattern } from 'croner';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { type SessionCadence, type SessionRequirements } from '#shared/schemas/sessionRequirements.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { describeCron, USUAL_TIME } from '#shared/workflowSchedule.ts';

const TIME_OF_DAY = /^([01]?\d|2[0-3]):([0-5]\d)$/;
const DAY_MS = 86_400_000;
const DAYS_A_MONTH = 30;

function cronTime({ timeOfDay = '' }: { timeOfDay?: string | undefined }): string {
  // `09:05` becomes `5 9`, minute first as cron wants it. A missing or malformed time falls back
  // to the usual one. The untrimmed text can be split because Number ignores surrounding spaces.
  const [hour, minute] = (TIME_OF_DAY.test(timeOfDay.trim()) ? timeOfDay : USUAL_TIME).split(':');
  return `${Number(minute)} ${Number(hour)}`;
}

function cronOf(cadence: SessionCadence): string | undefined {
  switch (cadence.kind) {
    case 'cron':
      return cadence.expression;
    case 'daily':
      return `${cronTime(cadence)} * * *`;
    case 'weekly':
      return `${cronTime(cadence)} * * ${cadence.dayOfWeek}`;
    case 'monthly':
      return `${cronTime(cadence)} ${cadence.dayOfMonth} * *`;
    case 'manual':
    case 'skipped':
      return undefined;
  }
}

export function synthesizeTriggerFromRequirements(
  requirements: SessionRequirements | undefined,
): TriggerConfig | undefined {
  if (!requirements) return undefined;
  const { cadence, semanticContext } = requirements;
  // On demand is a choice and gets a trigger of its own, while a skipped cadence has none and ends
  // as undefined below.
  if (cadence.kind === 'manual') return { type: 'manual', enabled: true };
  const schedule = cronOf(cadence);
  if (schedule === undefined) return undefined;
  const timezone = semanticContext?.cadence.kind === 'schedule' && semanticContext.cadence.timezone;
  return { type: 'schedule', enabled: true, schedule, ...(timezone && { timezone }) };
}

/** The trigger that a draft asks for. */
export const triggerOf = ({ playbookDraft, requirements }: AuthoringSession): TriggerConfig | undefined =>
  playbookDraft?.trigger ?? synthesizeTriggerFromRequirements(requirements);

export const cadenceOfTrigger = ({ type, schedule }: TriggerConfig): SessionCadence =>
  type === 'schedule' && schedule ? { kind: 'cron', expression: schedule } : { kind: 'manual' };

/** Counted over a year, as the firings of one day times the days that have any. */
function cronRunsPerMonth(expression: string): number {
  try {
    const cron = new Cron(expression, { utcOffset: 0 });
    // nextRun looks strictly after the time it is given, so starting a second earlier lets a
    // firing exactly at `ms` count.
    const firstFrom = (ms: number) => cron.nextRun(new Date(ms - 1000))?.getTime() ?? Infinity;
    const today = Math.floor(Date.now() / DAY_MS) * DAY_MS;
    // Days are cut in UTC, matching the zero offset above. Infinity stays Infinity here, which is
    // what ends the loop once there are no more firings.
    const dayOf = (ms: number) => Math.floor(ms / DAY_MS) * DAY_MS;
    const firstDay = dayOf(firstFrom(today));
    if (firstDay === Infinity) return 0;
    // Every day that has a firing has the same ones, so a minute's schedule is not walked through a month.
    const { second, minute, hour } = new CronPattern(expression);
    const perDay = [second, minute, hour].reduce((product, set) => product * set.filter(Boolean).length, 1);
    let days = 0;
    // Jumps from one firing day to the next, so a sparse schedule takes few steps and a daily one
    // takes 360.
    for (let day = firstDay; day < today + 12 * DAYS_A_MONTH * DAY_MS; day = dayOf(firstFrom(day + DAY_MS))) {
      days++;
    }
    // A schedule that fires at all counts as at least one run: once a year would otherwise round
    // to 0.
    return Math.max(1, Math.round((perDay * days) / 12));
  } catch {
    // An expression that cannot be parsed counts as no runs, so callers need no error handling.
    return 0;
  }
}

export function cadenceToRunsPerMonth(cadence: SessionCadence | undefined): number {
  // Only cron is counted out. The other kinds have fixed figures, and a missing cadence counts as
  // manual, which is 0.
  if (cadence?.kind === 'cron') return cronRunsPerMonth(cadence.expression);
  return { daily: DAYS_A_MONTH, weekly: 4, monthly: 1, manual: 0, skipped: 0 }[cadence?.kind ?? 'manual'];
}

export function describeCadence(cadence: SessionCadence | undefined): string {
  switch (cadence?.kind) {
    case undefined:
      return 'No cadence set';
    case 'manual':
      return 'On demand';
    case 'daily':
      return cadence.timeOfDay ? `Daily at ${cadence.timeOfDay}` : 'Daily';
    case 'weekly':
      return 'Weekly';
    case 'monthly':
      return 'Monthly';
    case 'cron':
      return describeCron(cadence.expression);
    case 'skipped':
      return 'Cadence not yet chosen';
  }
}
