import { expect, test } from 'vitest';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { describeCadenceLabel, describeTrigger } from './describeTrigger.ts';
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
  ['5 7 * * *', 'daily'],
  ['30 0 * * *', 'daily'],
  ['0 9 * * 0', 'weekly'],
  ['0 9 22 * *', 'monthly'],
  ['0 9 11 * *', 'monthly'],
  ['0 8 * * 1', 'weekly'],
  ['30 14 15 * *', 'monthly'],
  ['*/10 * * * *', 'heartbeat'],
  ['0 * * * *', 'heartbeat'],
  ...['0 9 * * 7', '0 9 01 * *', '0 9 1 6 *', '*/15 * * * *', 'nonsense'].map((cron) => [cron, 'cron']),
])('%j opens as %j and is written back as it was', (cron, kind) => {
  const state = open(on(cron));
  expect([state.kind, buildCronExpression(state)]).toEqual([kind, cron]);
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
    { label: 'Mondays at 9:00 AM (UTC)', active: true },
    { label: 'nonsense', active: true },
    { label: 'Manual', active: false },
  ]);
});

test.each([
  [{ kind: 'daily', timeOfDay: '17:30' }, 'Every day at 5:30 PM'],
  [{ kind: 'weekly', dayOfWeek: 1 }, 'Mondays at 9:00 AM'],
  [{ kind: 'monthly', dayOfMonth: 22, timeOfDay: '08:00' }, 'The 22nd of every month at 8:00 AM'],
  [{ kind: 'cron', expression: '5 0 1-5 * *' }, 'At 12:05 AM, between day 1 and 5 of the month'],
] as const)('the rhythm %j reads %j, as its schedule does', (cadence, words) => {
  expect(describeCadenceLabel(cadence)).toBe(words);
});
