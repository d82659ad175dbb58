export const LEARNED_CADENCES = ['hourly', 'daily', 'weekdays', 'weekly', 'monthly'] as const;
export type LearnedCadence = (typeof LEARNED_CADENCES)[number];

/** How often a workflow that was learned from a reply can run. Its schedule is in UTC. */
export const CADENCE_CRON: Readonly<Record<LearnedCadence, { cron: string; humanLabel: string }>> = {
  hourly: { cron: '0 * * * *', humanLabel: 'every hour' },
  daily: { cron: '0 8 * * *', humanLabel: 'every day at 08:00 UTC' },
  weekdays: { cron: '0 8 * * 1-5', humanLabel: 'every weekday at 08:00 UTC' },
  weekly: { cron: '0 8 * * 1', humanLabel: 'every Monday at 08:00 UTC' },
  monthly: { cron: '0 8 1 * *', humanLabel: 'on the 1st of every month at 08:00 UTC' },
};
