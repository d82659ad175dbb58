import { describeCron } from '../workflowSchedule.ts';

export const LEARNED_CADENCES = ['hourly', 'daily', 'weekdays', 'weekly', 'monthly'] as const;
export type LearnedCadence = (typeof LEARNED_CADENCES)[number];

const cadence = (cron: string) => ({ cron, humanLabel: describeCron(cron) });

/** How often a workflow that was learned from a reply can run, by the owner's clock. */
export const CADENCE_CRON: Readonly<Record<LearnedCadence, { cron: string; humanLabel: string }>> = {
  hourly: cadence('0 * * * *'),
  daily: cadence('0 9 * * *'),
  weekdays: cadence('0 9 * * 1-5'),
  weekly: cadence('0 9 * * 1'),
  monthly: cadence('0 9 1 * *'),
};
