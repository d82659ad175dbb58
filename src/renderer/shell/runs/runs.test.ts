/*
 * Covers, without rendering, the steps from a run list to a toast: the watcher that decides what
 * is news, the notices for a single run and for a group of searches, and the address a notice
 * leads to. The notice tests are tables in which each row changes a few fields of a plain finished
 * run or search. The watcher tests feed whole lists in turn, since its answer depends on the list
 * before.
 */
import { expect, test } from 'vitest';
import { RETRY_AT_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { HELD_BACK_INPUT_KEY, type RunStatus } from '#shared/schemas/runStatus.ts';
import { createRunWatcher } from './createRunWatcher.ts';
import { runNotice } from './runNotice.ts';
import { scanGroupNotification, type ScanGroup } from './scanGroupNotification.ts';
import { runNotificationUrl, type WatchedRun } from './watchedRun.ts';

/**
 * Already completed and without any texts, so a row of the table names only what makes its case.
 */
const run = (change: Partial<WatchedRun> = {}): WatchedRun => ({
  id: 'r1',
  status: 'completed',
  error: null,
  triggeredBy: null,
  runSummary: null,
  inputs: null,
  outputSnippet: null,
  taskTitle: null,
  playbookId: 'p1',
  playbookName: 'Weekly cash report',
  startTime: '2026-01-05T09:00:00.000Z',
  endTime: null,
  ...change,
});

// Each row holds the name, the changes, the expected title and, where it matters, the description.
// A null title means no notice at all. A headline of a space and a zero-width character counts as
// empty, so the title falls back to the playbook's name, and an error of one space likewise gives
// way to the stock sentence.
test.each<[string, Partial<WatchedRun>, string | null, string?]>([
  [
    'a summary',
    { runSummary: { headline: 'Cash is fine', teaser: 'Until May' } },
    'Cash is fine',
    'Until May',
  ],
  [
    'an output',
    { runSummary: { headline: ' \u200b' }, outputSnippet: '**All** [paid](https://bank.example)' },
    'Weekly cash report finished',
    'All paid',
  ],
  [
    'a table',
    { outputSnippet: '| Bread | Price |\n|---|--:|\n| Rye | **5.80** |' },
    'Weekly cash report finished',
    'Bread, Price\nRye, 5.80',
  ],
  [
    'nothing to say',
    {},
    'Weekly cash report finished',
    'No result summary is available. Open the run to review its log.',
  ],
  ['a schedule', { triggeredBy: 'hook' }, null],
  ['a silent summary', { runSummary: { headline: 'Cash', silent: true } }, null],
  ['a place in the briefing', { inputs: { notifyOnBrief: true } }, null],
  ['failed checks', { status: 'completed_with_errors' }, 'Weekly cash report finished with issues'],
  [
    'a message that it has held back',
    { status: 'completed_with_errors', inputs: { [HELD_BACK_INPUT_KEY]: true }, error: 'It was held back.' },
    'Weekly cash report finished with issues',
    'It was held back.',
  ],
  [
    'a blank error',
    { status: 'failed', error: ' ' },
    'Weekly cash report ran into a problem',
    'Open the run to see what happened.',
  ],
  ['an interruption', { status: 'interrupted', taskTitle: 'Call Ines' }, 'Call Ines needs your attention'],
  [
    'a pause before it tries again by itself',
    { status: 'interrupted', inputs: { [RETRY_AT_INPUT_KEY]: '2999-01-01T09:00:00.000Z' } },
    null,
  ],
  ['a cancellation', { status: 'cancelled' }, null],
  ['the owner’s refusal', { status: 'failed', error: 'Rejected', rejectedByOwner: true }, null],
])('a run with %s', (_, change, title, description) => {
  const notice = runNotice(run(change));
  expect(notice?.title ?? null).toBe(title);
  // Rows without a description leave it unchecked.
  if (description) expect(notice?.description).toBe(description);
});

/** What each list in turn has to tell: ids of runs, or of their group. */
const newsOf = (...lists: WatchedRun[][]) => {
  // One watcher for all lists, because it compares each with the one before.
  const watcher = createRunWatcher();
  return lists.map((runs) =>
    watcher.next(runs).map((news) => (news.kind === 'run' ? news.run.id : `group ${news.groupId}`)),
  );
};

test('only a run that was seen at work is announced, and once', () => {
  // Has failed in the first list already and is never seen active, so it stays unmentioned
  // throughout.
  const seenLate = run({ id: 'r2', status: 'failed' });
  const lists = (['running', 'awaiting_approval', 'completed', 'completed'] as const).map((status) => [
    run({ status }),
    seenLate,
  ]);
  // Waiting for approval still counts as active, so the second list is silent. The third ends r1.
  // In the fourth it was already completed the time before.
  expect(newsOf(...lists)).toEqual([[], [], ['r1'], []]);
});

/**
 * Ids follow the position, s0, s1 and so on, so the same place in the next list is the same run.
 * All belong to group g.
 */
const scouts = (...statuses: RunStatus[]) =>
  statuses.map((status, index) => run({ id: `s${index}`, status, inputs: { rfpScanGroupId: 'g' } }));

// The second list tells of s1 alone, since an interruption does not wait for the group. In the
// third s2 is done but s1 works again, so the group is held back. The fourth ends s1, and with it
// the group, whose failed member counts as done. In the fifth nothing was active before.
test('runs of one search are announced together, but an interrupted one by itself', () => {
  expect(
    newsOf(
      scouts('running', 'running', 'running'),
      scouts('completed', 'interrupted', 'running'),
      scouts('completed', 'running', 'completed'),
      scouts('completed', 'failed', 'completed'),
      scouts('completed', 'failed', 'completed'),
    ),
  ).toEqual([[], ['s1'], [], ['group g'], []]);
});

test('a search that had nothing to tell may be announced later', () => {
  const watcher = createRunWatcher();
  watcher.next(scouts('running', 'completed'));
  expect(watcher.next(scouts('completed', 'completed'))).toHaveLength(1);
  // Without the release the group would stay marked as announced, and the last list would bring
  // nothing.
  watcher.release('g');
  // The group has to be seen at work again first, because two finished lists in a row hold no
  // news.
  watcher.next(scouts('running', 'completed'));
  expect(watcher.next(scouts('completed', 'completed'))).toHaveLength(1);
});

/**
 * One source's outcome within a finished search, unlike `scouts`, which makes the watched runs
 * themselves.
 */
const scout = (label: string | null, status: RunStatus = 'completed', error: string | null = null) => ({
  label,
  status,
  error,
});
/**
 * Three of them, so that the two left after the first read 'were skipped too'. The row that takes
 * only two checks the singular.
 */
const problems = ['A', 'B', 'C'].map((label) => ({ label, reason: 'no login' }));

// The expected part names just the fields that a row is about. Among the cases, a blank error is
// passed over for the next run's, which is trimmed, and a label that occurs twice is named once.
test.each<[string, Partial<ScanGroup>, Partial<ReturnType<typeof scanGroupNotification>>]>([
  ['is under way', { finished: false }, null],
  ['has no runs', { runs: [] }, null],
  [
    'missed every source',
    { runs: [scout('SAM', 'failed', ' '), scout(null, 'cancelled', ' Out of credits ')] },
    { kind: 'error', title: 'The RFP search couldn’t finish', description: 'Out of credits' },
  ],
  [
    'missed some',
    { found: 1, runs: [scout('state portals', 'failed'), scout('SAM')] },
    {
      title: 'RFP search finished: 1 RFP fits you',
      description: 'State portals couldn’t be searched this time.',
    },
  ],
  [
    'skipped three',
    { found: 3, sourceProblems: problems },
    {
      kind: 'warning',
      title: 'RFP search finished: 3 RFPs fit you',
      description: 'A wasn’t searched: no login. B, C were skipped too.',
    },
  ],
  [
    'skipped two',
    { sourceProblems: problems.slice(0, 2) },
    { description: 'A wasn’t searched: no login. B was skipped too.' },
  ],
  [
    'found nothing',
    { runs: [scout(null)] },
    {
      kind: 'success',
      title: 'RFP search finished: nothing fit yet',
      description: 'Searched every source. Broadening what you sell usually helps.',
    },
  ],
  [
    'found some',
    { found: 2, runs: [scout('SAM'), scout('SAM'), scout('Bidnet')] },
    { description: 'Searched SAM and Bidnet.' },
  ],
  [
    'was managed',
    { managedReport: { lifecycle: 'completed', headline: 'Two new' } },
    { kind: 'warning', title: 'Two new' },
  ],
  ['was managed and failed', { managedReport: { lifecycle: 'failed', headline: 'None' } }, { kind: 'error' }],
])('a search that %s', (_, change, expected) => {
  // The starting point is a finished search that found nothing and whose single source went well.
  // A row's changes come last and so win over it.
  const notice = scanGroupNotification({ finished: true, found: 0, runs: [scout('SAM')], ...change });
  if (expected) expect(notice).toMatchObject(expected);
  else expect(notice).toBeNull();
});

test('a run leads to its page, also without a playbook', () => {
  // The space in the id must be escaped to stay within its part of the path.
  expect(runNotificationUrl(run({ id: 'a b' }))).toBe('/jobs/p1/runs/a%20b');
  expect(runNotificationUrl(run({ playbookId: '' }))).toBe('/playbooks/run?runId=r1');
});
