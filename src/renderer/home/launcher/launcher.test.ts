/*
 * Checks the pure functions behind the launcher's lists, without rendering anything. Small
 * builders make cards, to-dos and jobs with just the fields that a case needs, and casts stand in
 * for the rest. The rows that come back are reduced to a few fields, so a failure shows which
 * order, wording or address changed.
 */
import { expect, test } from 'vitest';
import { jobSubtitle, jobVariant } from './JobRow.tsx';
import { needsRows, type FeedCard } from './needsRows.ts';
import { resultRows } from './resultRows.ts';
import type { Todo } from '../widgets/openTodos.ts';

/**
 * There is no timestamp by default, so a card meant for resultRows has to bring its own.
 */
const card = (more: Partial<FeedCard>) =>
  ({
    id: 'card',
    type: 'decision_approval',
    headline: 'Pay the bill',
    body: '',
    href: null,
    actions: [],
    ...more,
  }) as FeedCard;
const todo = (id: string, priority: string, dueDate: string | null, status = 'pending') =>
  ({ id, title: id, priority, dueDate, status }) as Todo;

test('decisions come first, then to-dos by priority and due date', () => {
  // The artifact and the closed to-do must drop out. "today" is due soonest and still comes last,
  // because priority outranks the date; among the two of high priority, the dated one precedes the
  // undated.
  const rows = needsRows(
    [card({ body: 'For the acrylic\nmore', href: '/run' }), card({ type: 'artifact' }), card({ id: 'bare' })],
    [
      todo('today', 'medium', '2030-01-01'),
      todo('undated', 'high', null),
      todo('a b/c', 'high', '2030-01-02T10:00:00Z', 'awaiting_review'),
      todo('closed', 'high', null, 'done'),
    ],
  );
  // The second card has no body and no href, so it shows both fallbacks. The id "a b/c" proves
  // that ids are encoded before they go into an address.
  expect(rows.map(({ key, sub, href }) => [key, sub, href])).toEqual([
    ['card', 'For the acrylic', '/run'],
    ['bare', 'Waiting on your approval', '/operations'],
    ['todo-a b/c', 'Awaiting your review', '/operations?scope=todos&selected=a%20b%2Fc'],
    ['todo-undated', 'Your must-do · high priority', '/operations?scope=todos&selected=undated'],
    ['todo-today', 'Your must-do · medium priority', '/operations?scope=todos&selected=today'],
  ]);
});

test('documents and briefings stand together, the newest first', () => {
  // Noon on 15 May, built from local parts because the expected clock times are formatted in local
  // time too.
  const now = new Date(2030, 4, 15, 12).getTime();
  const at = (hours: number) => new Date(now + hours * 3_600_000).toISOString();
  const run = (id: string, endTime: string, more: object = {}) =>
    ({ id, status: 'completed', playbookId: 'p', playbookName: id, endTime, ...more }) as never;
  // Four of these must vanish: the card that is no artifact, the silent run, the one from a room's
  // conversation and the failed one.
  const rows = resultRows(
    [
      card({ id: 'quote', type: 'artifact', timestamp: at(-0.5) }),
      card({ type: 'context', timestamp: at(0) }),
    ],
    [
      run('numbers', at(-3)),
      run('silent', at(0), { runSummary: { silent: true } }),
      run('talk', at(0), { triggerKind: 'room_message' }),
      run('failed', at(0), { status: 'failed' }),
      run('old', at(-24 * 40), { status: 'completed_with_errors' }),
    ],
    now,
  );
  // Some runtimes put a narrow no-break space before AM and PM, so it is made a plain one. Half an
  // hour old is fresh and three hours is not; 40 days before 15 May is 5 April, beyond the week in
  // which a weekday is shown.
  expect(
    rows.map(({ key, isBriefing, fresh, meta }) => [key, isBriefing, fresh, meta.replace('\u202F', ' ')]),
  ).toEqual([
    ['quote', false, true, '11:30 AM'],
    ['numbers', true, false, '9:00 AM'],
    ['old', true, false, 'Apr 5'],
  ]);
  expect(rows.map(({ lack }) => lack)).toEqual([undefined, undefined, 'With errors']);
});

const job = (lastStatus: string | null, more: object = {}) =>
  ({
    lastRun: lastStatus && { status: lastStatus },
    trigger: null,
    usageCount: 0,
    description: null,
    ...more,
  }) as never;
/**
 * In cron terms this is minute 0 of hour 9 on weekday 1, hence "Mondays at 9:00 AM" below.
 */
const scheduled = { trigger: { type: 'schedule', enabled: true, schedule: '0 9 * * 1' } };

// The variant is worked out from the same job, as in the panel. The first case both waits and has
// a schedule, and the waiting has to win.
test.each([
  [job('awaiting_input', scheduled), 'Ran — needs your input to continue'],
  [job('awaiting_approval'), 'Ran — needs your sign-off'],
  [job('completed', scheduled), 'Mondays at 9:00 AM'],
  [job('completed', { usageCount: 5, description: 'Sums up' }), 'On demand · run 5×'],
  [job(null, { description: ' Sums up ' }), 'Sums up'],
  [job(null, { trigger: { type: 'schedule', enabled: false } }), 'On demand'],
])('job %#: %s', (listed, words) => {
  expect(jobSubtitle(listed, jobVariant(listed))).toBe(words);
});
