/*
 * Checks the list of recurring jobs against rows written to a test database: how past runs add up
 * to trust, when a schedule is overdue, and in which order jobs are listed. Small helpers insert
 * playbooks, runs and hooks at a number of hours before one fixed noon, and `jobs` computes the
 * list as of that same moment. The outcome therefore doesn't depend on the day the tests run.
 */
import { expect, it } from 'vitest';
import {
  getDb,
  getSqlite,
  hooks,
  playbooks,
  repairEvents,
  runSteps,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { insertRunCommand } from '#main/engine/index.ts';
import { generateId } from '#shared/ids.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { computeJobs } from './computeJobs.ts';

useTestDatabase();

const NOON = Date.parse('2026-03-10T12:00:00Z');
const hoursAgo = (hours: number) => timestamp(NOON - hours * 3_600_000);
const jobs = () => computeJobs('w', NOON);

function addPlaybook(id: string, status: 'active' | 'archived' = 'active') {
  const times = { createdAt: hoursAgo(999), lastModified: hoursAgo(999) };
  getDb()
    .insert(playbooks)
    .values({ id, workspaceId: 'w', name: id, status, ...times })
    .run();
}

type Run = Partial<typeof workflowRuns.$inferInsert> & { isRepaired?: boolean };

/**
 * `age` is in hours, so a higher number is an older run. Unless `fields` says otherwise, it is a
 * completed run without an end, which is then dated by its start.
 */
function addRun(age: number, { isRepaired, ...fields }: Run = {}) {
  const [id, startTime] = [generateId(), hoursAgo(age)];
  const run = {
    id,
    workspaceId: 'w',
    playbookId: 'bills',
    agentId: 'a',
    status: 'completed',
    startTime,
  } as const;
  getDb()
    .insert(workflowRuns)
    .values({ ...run, ...fields })
    .run();
  if (!isRepaired) return;
  const failure = {
    failureClass: 'api',
    failureReason: '',
    mode: 'auto',
    strategy: '',
    strategySource: 'tool_contract',
  } as const;
  const repair = {
    ...failure,
    runId: id,
    workspaceId: 'w',
    stepId: 's',
    attemptNumber: 1,
    startedAt: startTime,
  };
  // Two repairs of the same run. It must still count once, both among the runs and among the
  // repaired ones.
  getDb()
    .insert(repairEvents)
    .values([1, 2].map(() => ({ ...repair, eventId: generateId() })))
    .run();
}

/**
 * Due daily at 07:00 UTC, which is five hours before `NOON`, and set up long before that.
 */
function addHook(fields: Partial<typeof hooks.$inferInsert> = {}) {
  const config = { cron: '0 7 * * *', timezone: 'UTC' };
  const hook = { workspaceId: 'w', name: '', playbookId: 'bills', config, createdAt: hoursAgo(99) };
  getDb()
    .insert(hooks)
    .values({ id: generateId(), type: 'schedule', ...hook, ...fields })
    .run();
}

it('tells how the runs of a job have gone', async () => {
  addPlaybook('bills');
  const newestFirst: Run[] = [
    { mode: 'rehearsal', status: 'failed' },
    { status: 'step_running' },
    {},
    { status: 'interrupted', isRepaired: true },
    { error: '' },
    { isRepaired: true },
    { status: 'failed', isRepaired: true },
    { error: 'Cut short' },
    { status: 'cancelled' },
    { status: 'completed_with_errors' },
    {},
    { status: 'failed' },
  ];
  newestFirst.forEach((run, age) => addRun(age, run));
  // The rehearsal is left out; the others read `ocOcRFfffcf` from the newest on. That makes 11
  // runs and 3 capitals for repairs. Without the open ones `ccRFfffcf` remains: two clean runs
  // before the first other letter, and the newest eight, turned round, as `recent`. The oldest
  // failure no longer fits in. An empty error counts as none, but a completed run with an error
  // text counts as failed.
  expect((await jobs())[0]).toMatchObject({
    latestRun: { status: 'step_running', at: hoursAgo(1) },
    trust: {
      runCount: 11,
      repairCount: 3,
      lastCleanStreak: 2,
      recent: ['clean', 'failed', 'failed', 'failed', 'failed', 'repaired', 'clean', 'clean'],
    },
  });
});

it('tells a run that waits for a yes from one with errors', async () => {
  // Only a true mark makes the run wait. It then counts as open, so `recent` stays empty; the
  // other two count as failed.
  const held = [{ _heldBack: true }, { _heldBack: false }, {}];
  held.forEach((inputs, place) => {
    addPlaybook(`p${place}`);
    addRun(place, { playbookId: `p${place}`, status: 'completed_with_errors', inputs });
  });
  const listed = await jobs();
  expect(listed.map(({ latestRun }) => latestRun?.hasHeldBack)).toEqual([true, undefined, undefined]);
  expect(listed.map(({ trust }) => trust.recent)).toEqual([[], ['failed'], ['failed']]);
});

it('joins the parts in which a long history is read', async () => {
  addPlaybook('bills');
  // Beyond the first 10,000 runs, so the clean streak has to carry on from one part into the next.
  const failedAt = 11_000;
  // Pairs of runs start at the same moment, also where one part ends.
  getSqlite().exec(`
    WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 24999)
    INSERT INTO workflow_runs (id, workspace_id, playbook_id, agent_id, status, start_time)
    SELECT 'run-' || i, 'w', 'bills', 'a', iif(i = ${failedAt}, 'failed', 'completed'),
      strftime('%Y-%m-%dT%H:%M:%fZ', '2026-03-10', '-' || ((i + 1) / 2) || ' minutes') FROM n`);
  // Runs 9,999 and 10,000 share the minute at which the first part ends. Both must fall into it,
  // or the count would miss one or take one twice. The failed run shares its minute with a clean
  // one, and either may come first, so the streak is 10,999 or 11,000; a precision of -1 allows
  // for less than 5 either way.
  expect((await jobs())[0]).toMatchObject({
    latestRun: { id: 'run-0' },
    trust: { runCount: 25_000, lastCleanStreak: expect.closeTo(failedAt, -1) as number },
  });
  addRun(1);
  // The parts were kept from the first call. A new run must make them be read again.
  expect((await jobs())[0]?.trust.runCount).toBe(25_001);
});

// Berlin is an hour ahead of UTC in early March, so 12:50 there is 11:50 UTC, ten minutes before
// `NOON` and within the half hour of grace. A trigger five hours ago falls exactly on 07:00 and
// still counts as having happened.
it.each<[string, Parameters<typeof addHook>[0], Run | null, boolean]>([
  ['nothing has happened since it was due', {}, null, true],
  ['it was only rehearsed', {}, { mode: 'rehearsal' }, true],
  ['it has run', {}, {}, false],
  ['it was triggered', { lastTriggeredAt: hoursAgo(5) }, null, false],
  ['it was set up later', { createdAt: hoursAgo(4) }, null, false],
  [
    'it was due a moment ago in its zone',
    { config: { cron: '50 12 * * *', timezone: 'Europe/Berlin' } },
    null,
    false,
  ],
  ['it comes again within the hour', { config: { cron: '0 7,13 * * *', timezone: 'UTC' } }, null, false],
  ['it is a heartbeat', { config: { cron: '0 7 * * *', heartbeatIntervalMinutes: 30 } }, null, false],
  ['it cannot be read', { config: { cron: 'sometimes' } }, null, false],
  ['it is off', { active: false }, null, false],
])('knows whether a schedule is overdue when %s', async (_, hook, run, overdue) => {
  addPlaybook('bills');
  // The event hook comes first, yet the schedule must be chosen over it. When the schedule is off,
  // the event hook is left, and that is never overdue.
  addHook({ type: 'event' });
  addHook(hook);
  if (run) addRun(1, run);
  expect((await jobs())[0]?.overdue).toBe(overdue);
});

it('lists what has failed first, then by the last run, and last what has never run', async () => {
  for (const id of ['new b', 'old', 'new a', 'recent', 'broken']) addPlaybook(id);
  addPlaybook('archived', 'archived');
  addRun(9, { playbookId: 'broken', status: 'failed' });
  addRun(3, { playbookId: 'old' });
  addRun(4, { playbookId: 'recent', endTime: hoursAgo(1) });
  // 'broken' leads although its run is the oldest. 'recent' started before 'old' but ended later,
  // and the end counts where there is one. The two without runs go by name, and the archived one
  // is missing.
  expect((await jobs()).map(({ id }) => id)).toEqual(['broken', 'recent', 'old', 'new a', 'new b']);
});

it('calls no job failed whose last run the owner has refused', async () => {
  addPlaybook('bills');
  addRun(1, { id: 'refused', status: 'failed' });
  getDb().insert(runSteps).values({ id: 'step', runId: 'refused', name: '', type: 'action' }).run();
  insertRunCommand({ runId: 'refused', stepId: 'step', type: 'reject' });
  // The refusal turns the failure into 'cancelled' in the list, which moves the job from
  // 'attention' to 'done'.
  expect(await jobs()).toMatchObject([{ latestRun: { status: 'cancelled' }, group: 'done' }]);
});
