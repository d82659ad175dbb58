import { expect, test } from 'vitest';
import { automationOf, faultOf, formOf, type Automation, type AutomationForm } from './automationForm.ts';
import { cronFromState, stateFromCron } from './scheduleBuilder.ts';

test.each([
  ['* * * * *', 'every_minute', '* * * * *'],
  ['*/15 * * * *', 'every_n_minutes', '*/15 * * * *'],
  ['20 * * * *', 'hourly', '20 * * * *'],
  ['00 08 * * *', 'daily', '0 8 * * *'],
  ['0 9 * * 1-5', 'weekdays', '0 9 * * 1-5'],
  [' 0  9 * * 3 ', 'weekly', '0 9 * * 3'],
  ['5 8 15 * *', 'monthly', '5 8 15 * *'],
  ...['5 8 15 6 *', '0 9 * * 1,3', '0 9 1 * 1', '0 */4 * * *', '0 9 * *', '0 0 9 * * *'].map((cron) => [
    cron,
    'custom',
    '',
  ]),
])('%j reads as %s', (cron, frequency, written) => {
  const state = stateFromCron(cron);
  expect([state.frequency, cronFromState(state)]).toEqual([frequency, written]);
});

test.each<[Partial<AutomationForm>, string | null]>([
  [{ name: ' ' }, 'Name is required'],
  [{}, 'A workflow must be selected'],
  [{ actionType: 'create_task', title: ' ' }, 'Task title is required'],
  [{ playbookId: 'p' }, 'Select a trigger event'],
  [{ playbookId: 'p', type: 'schedule', cron: ' ' }, 'Cron expression is required'],
  [{ playbookId: 'p', type: 'webhook' }, null],
])('%j: %s', (fields, fault) => {
  expect(faultOf({ ...formOf(), name: 'Chase', ...fields })).toBe(fault);
});

test('what was chosen and then given up is not sent', () => {
  const given = { playbookId: 'p', assignedAgentId: 'a', taskPlaybookId: 'p', triggerEvent: 'run.failed' };
  expect(
    automationOf({ ...formOf(), ...given, type: 'schedule', actionType: 'create_task', title: 'Call' }),
  ).toEqual({
    name: '',
    type: 'schedule',
    active: true,
    playbookId: '',
    config: { cron: '0 9 * * *' },
    action: { type: 'create_task', title: 'Call', priority: 'medium', assigneeType: 'human' },
  });
});

test('what the form does not show outlives an edit', () => {
  const kept = { config: { cron: '0 9 1 6 *', timezone: 'UTC' }, action: { type: 'run_task', todoId: 't' } };
  const stored = { ...kept, name: 'Old', type: 'schedule', active: true } as unknown as Automation;
  expect(automationOf({ ...formOf(stored), name: 'New' }, stored)).toMatchObject({ ...kept, name: 'New' });
});
