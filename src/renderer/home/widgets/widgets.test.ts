import { expect, test } from 'vitest';
import type { AgendaEvent } from '#shared/home/index.ts';
import { localDate } from '#shared/localDate.ts';
import { agendaGlance, restOfToday } from './agenda.ts';
import { summarizeTodos } from './openTodos.ts';

const NOON = new Date(2030, 4, 15, 12).getTime();
const inHours = (hours: number) => new Date(NOON + hours * 3_600_000).toISOString();

const todo = (id: string, dueDate: string | null, more: object = {}) => ({
  id,
  status: 'pending' as const,
  priority: 'medium' as const,
  dueDate,
  createdAt: inHours(-1),
  completedAt: null,
  ...more,
});

test('the open to-dos are counted and stand by urgency', () => {
  const done = { status: 'done' as const };
  const todos = summarizeTodos(
    [
      todo('c', null),
      todo('b', null),
      todo('urgent', null, { priority: 'high', status: 'in_progress' }),
      todo('tomorrow', inHours(30)),
      todo('soon', inHours(3)),
      todo('this day', localDate(new Date(NOON))),
      todo('late', inHours(-1)),
      todo('review', null, { status: 'awaiting_review' }),
      todo('done', null, { ...done, completedAt: inHours(-2) }),
      todo('done before', null, { ...done, completedAt: inHours(-20) }),
    ],
    NOON,
  );
  expect(todos.openSorted.map(({ todo: { id }, chip }) => [id, chip])).toEqual([
    ['late', 'Overdue'],
    ['this day', 'Due today'],
    ['soon', 'Due today'],
    ['tomorrow', 'Due tomorrow'],
    ['urgent', null],
    ['b', null],
    ['c', null],
  ]);
  expect(todos).toMatchObject({ openCount: 7, overdueCount: 1, dueTodayCount: 2, doneTodayCount: 1 });
});

const event = (startIso: string, endIso: string, allDay = false) =>
  ({ startIso, endIso, allDay }) as AgendaEvent;
const fair = event('2030-05-15T00:00:00', '2030-05-16T00:00:00', true);
const over = event(inHours(-2), inHours(0));

test.each([
  ['an event that has just begun', [over, event(inHours(0), inHours(1))], 'Now'],
  [
    'the next event, whatever the zone it is written in',
    [
      fair,
      event(inHours(5), inHours(6)),
      event(`${new Date(NOON + 3_600_000 + 9 * 3_600_000).toISOString().slice(0, 19)}+09:00`, inHours(2)),
    ],
    '1:00 PM',
  ],
  ['nothing on a day with only a fair and what is over', [fair, over], undefined],
])('the calendar shows %s', (_, today, label) => {
  expect(agendaGlance({ today }, NOON)?.label).toBe(label);
});

test('what is over leaves the list of today', () => {
  expect(restOfToday({ today: [fair, over] }, NOON)).toEqual([fair]);
});
