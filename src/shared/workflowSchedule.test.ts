import { expect, test } from 'vitest';
import type { TriggerConfig } from './schemas/triggerConfig.ts';
import { describeCron, describeWorkflow, scheduleLine } from './workflowSchedule.ts';

test.each([
  ['0 9 * * 1-5', 'weekdays at 9:00'],
  [' 5 07 * * * ', 'every day at 07:05'],
  ['0 9 * * 2-4', '0 9 * * 2-4'],
  ['0 9 1 * *', '0 9 1 * *'],
  ['0  9 * * 0', '0  9 * * 0'],
])('%j reads %j', (cron, words) => {
  expect(describeCron(cron)).toBe(words);
});

test.each<[Partial<TriggerConfig>, 'add' | 'share', string | null]>([
  [{ type: 'schedule', schedule: '0 8 * * 1' }, 'share', 'Schedule: Mondays at 8:00, currently off'],
  [
    { type: 'schedule', schedule: '0 8 * * 0', timezone: 'UTC', enabled: true },
    'add',
    'Schedule: Sundays at 8:00 (UTC), off until you turn it on',
  ],
  [{ type: 'webhook', enabled: true }, 'share', 'Webhook trigger'],
  [{ type: 'schedule', enabled: true }, 'share', null],
])('a package tells of the trigger %j on the side %s', (trigger, side, line) => {
  expect(scheduleLine(describeWorkflow({ slug: 's', name: 'n', trigger }, []).schedule, side)).toBe(line);
});
