/*
 * Tests what the owner sees of a room's work: its entry in the list of rooms, the grouping of runs
 * into scans, the activity feed with its pages, and the upcoming work. Each test writes rows
 * through fixtures or directly, then reads them back through the public functions. Steps within a
 * test build on the rows before them, so their order matters.
 */
import { expect, it, onTestFinished } from 'vitest';
import {
  chatInputGates,
  getDb,
  hooks,
  programRoomRequests,
  programRoomResponsibilities,
  programRoomResponsibilityRuns,
} from '#main/db/index.ts';
import { startHooks } from '#main/engine/index.ts';
import {
  ROOM_BACKGROUND_QUIET,
  type RoomActivityCursor,
  type RoomActivityFilter,
} from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addCard } from '../../cards/store/cards.fixture.ts';
import { setProgramPaused } from '../../definitions/charter.ts';
import { listAllPrograms } from '../../definitions/programs.ts';
import { addRoom, WORKSPACE as workspaceId } from '../../definitions/room.fixture.ts';
import { addReviewingRoom } from '../../reviews/review.fixture.ts';
import { addRun, addWorkflow, minute } from './activity.fixture.ts';
import { activateProgramRoomResponsibilities } from '../../jobs/activateJobs.ts';
import { addRoomWithJobs, HOURLY } from '../../jobs/jobs.fixture.ts';
import { computeProgramIndex } from './programIndex.ts';
import { listRoomActivity, listUpcomingRoomActivity } from './roomActivity.ts';
import { computeHubStatus, computeRecentScans } from './scans.ts';

useTestDatabase();

/**
 * Computes the whole index afresh on each call and picks one program, so an entry reflects the
 * rows written just before.
 */
const entry = (id = 'orders') => computeProgramIndex(workspaceId, listAllPrograms(workspaceId))[id];
/**
 * A workflow override with an enabled trigger, by default every day at 08:00.
 */
const daily = (schedule = '0 8 * * *') => ({
  trigger: { type: 'schedule' as const, enabled: true, schedule },
});

it('follows a room from its set-up to its work, and names the first thing that waits', () => {
  const { sessionId } = addRoom();
  // The card goes to another room in the same workspace; the empty counts expected next show that
  // it does not leak into this one.
  addCard(workspaceId, addRoom({ programId: 'other' }).programId);
  expect(entry()).toMatchObject({ kind: 'room', state: 'setup', counts: [], attention: null });
  // A pipeline lists its three counts even at zero, whereas a room without cards has an empty
  // list.
  expect(entry('rfp')).toMatchObject({
    kind: 'pipeline',
    state: 'setup',
    counts: [{ value: 0 }, { value: 0 }, { value: 0 }],
  });

  addCard(workspaceId, 'orders');
  addCard(workspaceId, 'orders', { status: 'deferred' });
  addCard(workspaceId, 'orders', { sessionId: 'an earlier chat' });
  // Of the three cards, the one from an earlier chat is left out because cards are matched by the
  // room's current session. That leaves 2 results; the deferred one is settled, so 1 is left to
  // review.
  expect(entry()).toMatchObject({
    state: 'idle',
    counts: [
      { key: 'toReview', value: 1 },
      { key: 'results', value: 2 },
    ],
    attention: { kind: 'results', label: '1 to review' },
  });

  addWorkflow('sweep', 'orders', daily());
  expect(entry()?.state).toBe('watching');
  setProgramPaused(workspaceId, 'orders', true);
  // The schedule is reported as disabled rather than missing, and the state drops from watching to
  // idle, not back to setup.
  expect(entry()).toMatchObject({
    state: 'idle',
    nextSchedule: { enabled: false },
    held: { reason: 'Paused.' },
  });
  setProgramPaused(workspaceId, 'orders', false);
  // An unfinished run needs its end time cleared, since the fixture would otherwise set one.
  addRun('run', 'sweep', 0, { status: 'step_running', endTime: null });
  const gate = { sessionId, panelType: 'ask_user', props: {}, createdAt: minute(0), updatedAt: minute(0) };
  getDb()
    .insert(chatInputGates)
    .values([
      { ...gate, inputId: 'open' },
      { ...gate, inputId: 'done', status: 'answered' },
    ])
    .run();
  // Only the open question counts, not the answered one. It also displaces the card still to
  // review, as questions come first in the attention line.
  expect(entry()).toMatchObject({
    state: 'running',
    needsInput: 1,
    attention: { kind: 'gates', label: '1 needs you' },
  });
});

it('counts the standing jobs of a room among its schedules', () => {
  // Hooks are started for this test alone, and the function they return stops them when it
  // finishes.
  onTestFinished(startHooks());
  const { programId } = addRoomWithJobs({ cadence: HOURLY });
  // Jobs that are planned but not yet activated give the room no schedule, so it still reads as
  // being set up.
  expect(entry(programId)?.state).toBe('setup');
  activateProgramRoomResponsibilities(workspaceId, programId);
  expect(entry(programId)).toMatchObject({
    state: 'watching',
    nextSchedule: { enabled: true, nextRunEstimate: expect.any(String) },
  });
});

it('shows the newest review of a room that goes through a source', () => {
  const room = addReviewingRoom();
  const id = room.begin();
  // While the review is processing the room is running, even without any workflow run.
  expect(entry()?.state).toBe('running');
  room.finish(id, [room.needing('a', id)]);
  // The one reviewed item needs the owner, so it appears both as reviewed and as a card to review.
  expect(entry()).toMatchObject({
    kind: 'work',
    state: 'idle',
    lastReview: { reviewed: 1 },
    attention: { label: '1 card to review' },
  });
});

it('groups the runs of all workflows into scans, without rehearsals', () => {
  addRoom();
  for (const id of ['north', 'south']) addWorkflow(id, 'orders');
  // Three clusters around minutes 0, 10 and 20. The second and third each span both workflows,
  // which shows that grouping goes by time and not by workflow.
  addRun('a1', 'north', 0, { status: 'failed' });
  addRun('b1', 'north', 10);
  addRun('b2', 'south', 11, { status: 'failed' });
  addRun('c1', 'south', 20, { status: 'queued', endTime: null });
  addRun('c2', 'north', 21);
  // The latest run of all, yet it must appear nowhere below because it is a rehearsal.
  addRun('trial', 'north', 30, { mode: 'rehearsal' });
  // A scan takes the id of its first run. One success and one failure make b1 completed with
  // errors, ending with b2 at minute 12; the queued c1 keeps the third scan open, without an end,
  // although c2 has completed.
  expect(
    computeRecentScans(workspaceId, 'orders').map(({ runId, status, endTime }) => [runId, status, endTime]),
  ).toEqual([
    ['c1', 'queued', null],
    ['b1', 'completed_with_errors', minute(12)],
    ['a1', 'failed', minute(1)],
  ]);
  // The last run carries the id of the newest run, c2, but the start of its scan, minute 20, and
  // counts as running because of c1.
  expect(computeHubStatus(workspaceId, 'orders')?.lastRun).toMatchObject({
    id: 'c2',
    startTime: minute(20),
    running: true,
  });
  expect(computeHubStatus(workspaceId, 'gone')).toBeNull();
});

it('lists each piece of work once, and pages through equal times without loss', () => {
  const { roomId, programId } = addRoom();
  const db = getDb();
  // One shared time for the requests, the claims and most runs, so that paging has to break ties
  // by something other than time.
  const at = minute(5);
  // Ties a request to an existing run. The double space in the objective checks that titles are
  // brought onto one line.
  const ask = (runId: string) =>
    db
      .insert(programRoomRequests)
      .values({
        id: `q-${runId}`,
        roomId,
        workspaceId,
        clientRequestId: runId,
        kind: 'conversation',
        objective: 'Chase  them',
        requesterKind: 'local_user',
        runId,
        acceptedAt: at,
      })
      .run();
  const claim = (id: string, runId: string) =>
    db
      .insert(programRoomResponsibilityRuns)
      .values({
        id,
        workspaceId,
        responsibilityId: 'job',
        triggerKey: id,
        triggerKind: 'schedule',
        planRevision: 1,
        runId,
        status: 'queued',
        claimedAt: at,
      })
      .run();
  db.insert(programRoomResponsibilities)
    .values({
      id: 'job',
      workspaceId,
      programId,
      roomId,
      setupId: 's',
      setupRevision: 1,
      responsibilityKey: 'k',
      kind: 'operational',
      title: 'Morning sweep',
      accountableAgentId: 'penny',
      planJson: {},
      planHash: '',
      physicalPlanHash: '',
      playbookId: 'hidden',
      createdAt: at,
      updatedAt: at,
    })
    .run();
  ask(addRun('asked', '', 5, { outputs: ['Two\n\n  open'] }));
  // A background run with only the quiet marker as output: the feed must show the line for
  // reviewed priorities, not the marker itself.
  ask(
    addRun('check', '', 5, {
      outputs: [ROOM_BACKGROUND_QUIET],
      inputs: { roomBackground: { goalPhase: 'plan' } },
    }),
  );
  ask(addRun('fired', 'hidden', 5, { status: 'awaiting_approval' }));
  // This claim was admitted as a run that is listed itself, so the work may show only once, as
  // run:fired.
  claim('admitted', 'fired');
  // Names a run that does not exist, so the claim itself must stand in the feed as queued work.
  claim('early', 'not yet');
  // The workflow is created while the arguments are evaluated, so it exists before this run and
  // the next refer to it.
  addRun('old', addWorkflow('sweep', programId), 0, { status: 'failed', error: 'No answer' });
  // Belongs to the same workflow but to another room, and must stay out of the feed.
  addRun('foreign', 'sweep', 1, { roomId: 'another' });

  const page = (filter: RoomActivityFilter, limit: number, cursor?: RoomActivityCursor | null) =>
    listRoomActivity({ workspaceId, programId, filter, limit, cursor });
  // The cut after two items falls among the four entries of minute 5, so a cursor that held only
  // the time would lose or repeat some.
  const first = page('all', 2);
  const second = page('all', 3, first.nextCursor);
  expect(
    [...first.items, ...second.items].map(({ id, title, status, summary }) => [id, title, status, summary]),
  ).toEqual([
    ['run:fired', 'Morning sweep', 'Needs you', 'Waiting for your review in chat.'],
    [
      'run:check',
      'Review of the room’s priorities',
      'Done',
      'Reviewed room priorities — no new task was needed.',
    ],
    ['run:asked', 'Chase them', 'Done', 'Two open'],
    ['claim:early', 'Morning sweep', 'Queued', 'Waiting to start.'],
    ['run:old', 'sweep', 'Failed', 'No answer'],
  ]);
  // Pages of 2 and 3 take in all five entries, and the end is marked by a null cursor.
  expect(second.nextCursor).toBeNull();
  // History holds finished work only. The failed run appears both here and under needs attention.
  expect(page('history', 9).items.map(({ runId }) => runId)).toEqual(['check', 'asked', 'old']);
  expect(page('needs_attention', 9).items.map(({ runId }) => runId)).toEqual(['fired', 'old']);
  // A cursor is bound to the filter it was made with; reuse under another filter throws instead of
  // returning a wrong page.
  expect(() => page('history', 2, first.nextCursor)).toThrow('belongs to a different room or filter');
});

it('announces only the workflows that will really run', () => {
  addRoom();
  // Inserted as b before a, while the expected list has a first, so the result does not follow
  // insertion order.
  for (const id of ['b', 'a', 'stopped']) addWorkflow(id, 'orders', daily());
  addWorkflow('manual', 'orders');
  // The workflow's own trigger is enabled but its hook is inactive, which must keep it off the
  // list.
  getDb()
    .insert(hooks)
    .values({
      id: 'h',
      workspaceId,
      name: 'h',
      type: 'schedule',
      source: 'playbook_trigger',
      playbookId: 'stopped',
      active: false,
      createdAt: minute(0),
    })
    .run();
  expect(listUpcomingRoomActivity(workspaceId, 'orders').map(({ id }) => id)).toEqual([
    'workflow:a',
    'workflow:b',
  ]);
  setProgramPaused(workspaceId, 'orders', true);
  // Pausing the room empties the list, though the triggers themselves remain enabled.
  expect(listUpcomingRoomActivity(workspaceId, 'orders')).toEqual([]);
});
