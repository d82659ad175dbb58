import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { agents, getDb, timestamp, todos, workflowRuns } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getOnboardingCard, relativeDate, relativeTime } from './aggregateCards.ts';
import { generateFeed } from './generateFeed.ts';

useTestDatabase();
/**
 * Months count from 0, so this is 15 June, at 21:30 local time. West of Greenwich it can already
 * be the 16th in UTC, which would show up a day taken from UTC.
 */
const now = new Date(2026, 5, 15, 21, 30).getTime();
beforeEach(() => void vi.useFakeTimers({ now, toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

const HOUR = 3_600_000;
const addTodo = (title: string, dueDate: string | null = null, hoursAgo = 0) =>
  getDb()
    .insert(todos)
    .values({
      id: generateId(),
      workspaceId: 'w',
      title,
      dueDate,
      createdAt: timestamp(now - hoursAgo * HOUR),
    })
    .run();

/** A run that waits for an answer. */
function addQuestion(question: string, hoursAgo: number): void {
  const id = generateId();
  // Several questions share the agent 'a', so a second insert must be ignored instead of failing.
  getDb()
    .insert(agents)
    .values({ id: 'a', name: 'Ada', workspaceId: 'w', createdAt: timestamp() })
    .onConflictDoNothing()
    .run();
  getDb()
    .insert(workflowRuns)
    .values({
      id,
      workspaceId: 'w',
      agentId: 'a',
      status: 'awaiting_input',
      startTime: timestamp(now - hoursAgo * HOUR),
      pendingInput: { inputId: id, panelType: 'ask_user', props: { question } },
    })
    .run();
}

const headlines = (...args: Parameters<typeof generateFeed>) =>
  generateFeed(...args).cards.map(({ headline }) => headline);

it('puts the longest waiting question first, then what is due, then the newest', () => {
  addTodo('Older', null, 2);
  addTodo('Newer', '2026-06-20', 1);
  // The oldest of the three tasks, yet expected first: being due today gives it priority 1 and the
  // others 3. "Newer" leads "Older" by its creation time, not by its later due date.
  addTodo('Due', '2026-06-15', 9);
  addQuestion('Which date?', 1);
  addQuestion('Which colour?', 5);
  // Questions run the other way from tasks: the one asked five hours ago stands before the one
  // asked an hour ago.
  expect(headlines('w', 'decisions')).toEqual(['Which colour?', 'Which date?']);
  expect(headlines('w', 'tasks')).toEqual(['Due', 'Newer', 'Older']);
  // The limit applies after sorting, so the single card left is the one that has waited longest.
  expect(headlines('w', 'all', 1)).toEqual(['Which colour?']);
  expect(headlines('w', 'all')).toContain(getOnboardingCard('w')?.headline);
  expect(generateFeed('w', 'tasks').cards.map(({ body }) => body)).toEqual([
    'Due today',
    'Due in 5 days',
    '',
  ]);
});

it('answers from memory for three seconds, and no longer counts a question that was just answered', () => {
  addQuestion('Which date?', 1);
  const first = generateFeed('w', 'decisions');
  vi.advanceTimersByTime(2000);
  // toBe compares identity: the very same object comes back, not an equal one built again.
  expect(generateFeed('w', 'decisions')).toBe(first);
  // 2000 and 1001 ms make 3001, just past the three seconds.
  vi.advanceTimersByTime(1001);
  expect(generateFeed('w', 'decisions')).not.toBe(first);
  expect(headlines('w', 'decisions')).toEqual(['Which date?']);
  // The clock does not move after this, so the previous answer is still fresh. The question must
  // vanish all the same.
  getDb().update(workflowRuns).set({ status: 'running', pendingInput: null }).run();
  expect(headlines('w', 'decisions')).toEqual([]);
});

it('tells days and times as people do', () => {
  // Covers both sides of the seven-day limit: the 8th and the 22nd are put in words, the 7th and
  // the 23rd stay dates.
  const days = ['06-07', '06-08', '06-14', '06-15', '06-16', '06-17', '06-22', '06-23'];
  expect(days.map((day) => relativeDate(`2026-${day}`))).toEqual([
    '2026-06-07',
    '7 days ago',
    'yesterday',
    'today',
    'tomorrow',
    'in 2 days',
    'in 7 days',
    '2026-06-23',
  ]);
  // In minutes: one in the future, 59 seconds, an hour and a half, and 50 hours, which are two
  // full days.
  const ago = [-1, 59 / 60, 90, 50 * 60].map((minutes) => relativeTime(timestamp(now - minutes * 60_000)));
  expect(ago).toEqual(['just now', 'just now', '1h ago', '2d ago']);
});
