import { expect, test } from 'vitest';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { describeCadenceForBanner, describeTrigger } from './describeTrigger.ts';
import {
  buildCronExpression,
  buildScheduleEditorState,
  buildScheduleUpdate,
  deriveCadenceFromTrigger,
  type ScheduleEditorState,
} from './scheduleState.ts';

const on = (schedule: string): TriggerConfig => ({
  type: 'schedule',
  enabled: true,
  schedule,
  timezone: 'UTC',
});
const open = (trigger: TriggerConfig | null) =>
  buildScheduleEditorState({ cadence: deriveCadenceFromTrigger(trigger) });

test.each([
  ['5 7 * * *', 'Daily at 07:05'],
  ['30 0 * * *', 'Daily at 00:30'],
  ['0 9 * * 0', 'Weekly on Sun'],
  ['0 9 22 * *', 'Monthly on the 22nd'],
  ['0 9 11 * *', 'Monthly on the 11th'],
  ['0 8 * * 1', 'Weekly on Mon at 08:00'],
  ['30 14 15 * *', 'Monthly on the 15th at 14:30'],
  ['*/10 * * * *', 'heartbeat'],
  ['0 * * * *', 'heartbeat'],
  ...['0 9 * * 7', '0 9 01 * *', '0 9 1 6 *', '*/15 * * * *', 'nonsense'].map((cron) => [cron, cron]),
])('%j opens as %j and is written back as it was', (cron, banner) => {
  const state = open(on(cron));
  expect([describeCadenceForBanner(state), buildCronExpression(state)]).toEqual([banner, cron]);
});

const paused = { ...on('30 14 * * 2'), enabled: false };
const policy = { approvalPolicy: 'unattended' } as const;

test.each<[string, TriggerConfig | null, Partial<ScheduleEditorState>, TriggerConfig | undefined]>([
  ['another policy leaves a schedule alone', on('30 14 * * 2'), policy, undefined],
  ['another policy leaves a paused schedule alone', paused, policy, undefined],
  ['another policy leaves a webhook alone', { type: 'webhook', enabled: true }, policy, undefined],
  ['another time keeps the zone', on('0 9 * * *'), { timeOfDay: '07:15' }, on('15 7 * * *')],
  ['an empty time is nine', paused, { kind: 'daily', timeOfDay: '' }, on('0 9 * * *')],
  ['manual pauses a schedule', on('30 14 * * 2'), { kind: 'manual' }, paused],
  [
    'a blank expression is no schedule',
    null,
    { kind: 'cron', cronExpr: ' ' },
    { type: 'manual', enabled: false },
  ],
])('%s', (_name, stored, change, trigger) => {
  expect(buildScheduleUpdate({ ...open(stored), ...change }, stored).trigger).toEqual(trigger);
});

test.each([
  ['feed', '#sales', { kind: 'feed' }],
  ['email_recipient', '  ', { kind: 'email_recipient' }],
  ['slack_channel', ' #sales ', { kind: 'slack_channel', target: '#sales' }],
] as const)('the destination %s with %j', (destinationKind, destinationTarget, saved) => {
  expect(
    buildScheduleUpdate({ ...open(null), destinationKind, destinationTarget }).outputDestination,
  ).toEqual(saved);
});

test('a list names a trigger in words where it can', () => {
  expect([on('0 9 * * 1'), on('nonsense'), paused].map(describeTrigger)).toEqual([
    { label: 'Mondays at 9:00 (UTC)', active: true },
    { label: 'nonsense', active: true },
    { label: 'Manual', active: false },
  ]);
});
