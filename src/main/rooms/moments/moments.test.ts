/*
 * Checks the room's timeline end to end: fixtures write runs, findings, events and reviews to a
 * test database, and composeRoomMoments reads them back. Most of the cases compare ids, texts or
 * doors, and the order in the expected lists is part of what is checked. The numbers sit right at
 * the limits set in the modules, so a changed limit shows up here. The last table needs no
 * database rows of its own, since it calls backgroundCompletionText directly with a made-up trace.
 */
import { beforeEach, expect, it } from 'vitest';
import {
  chatMessages,
  companyStateEvents,
  feedItems,
  getDb,
  stagedRecords,
  timestamp,
  upsertSetting,
} from '#main/db/index.ts';
import { ROOM_BACKGROUND_QUIET } from '#shared/rooms/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { raiseRoomAppProblem } from '../cards/rules/appProblems.ts';
import { listRoomArtifacts } from '../artifacts/roomArtifacts.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { resetAtKey } from '../definitions/resetRoom.ts';
import { addRoom, WORKSPACE as workspaceId } from '../definitions/room.fixture.ts';
import { addReviewingRoom, itemOf } from '../reviews/review.fixture.ts';
import { provideRooms } from '../startRooms.ts';
import { addFinding, addRun, addWorkflow, minute } from '../workspace/activity/activity.fixture.ts';
import { addDocument } from '../workspace/workspace.fixture.ts';
import { backgroundCompletionText } from './backgroundReply.ts';
import { composeRoomMoments, MAX_MOMENTS } from './composeRoomMoments.ts';

useTestDatabase();
beforeEach(() => provideRooms());

const moments = (programId = 'orders') => composeRoomMoments(workspaceId, programId);
const ids = (programId?: string) => moments(programId).map(({ id }) => id);

it('tells of a scan while it runs, and of its best find and its failures only once it is over', () => {
  addRoom({ programId: 'rfp' });
  addWorkflow('sweep', 'rfp');
  addRun('done', 'sweep', 0);
  addRun('broken', 'sweep', 1, { status: 'failed', error: 'x'.repeat(300) });
  // Failed and followed at once by a running scan: the room tells of one search still going on.
  // The progress moment keeps the id of this run, while its count comes from the records of the
  // running one.
  addRun('lost', 'sweep', 60, { status: 'failed' });
  addRun('busy', 'sweep', 61, { status: 'running', endTime: null });
  for (const [title, matchScore] of [
    ['Roof', 72],
    ['Bridge', 91],
  ] as const) {
    // The better match is added second, so the expected "Start with" proves that the score decides
    // and not the order.
    addFinding('done', title, { matchScore, agency: 'City' });
  }
  // The scope ties a record to its run. Only those still staged count: record 1 is the "1 more"
  // left out of the finished scan, record 2 is finalized and ignored, and record 3 feeds the
  // progress text.
  const stage = (id: string, scopeId: string, status: 'staged' | 'finalized') => ({
    id,
    workspaceId,
    scopeKind: 'run' as const,
    scopeId,
    collection: 'opportunities',
    keyHash: id,
    keyOriginal: id,
    fields: { sourceId: 'Portal' },
    status,
    createdAt: minute(0),
    updatedAt: minute(0),
  });
  getDb()
    .insert(stagedRecords)
    .values([stage('1', 'done', 'staged'), stage('2', 'done', 'finalized'), stage('3', 'busy', 'staged')])
    .run();

  // The 300 characters of the error are cut to 160, and the runs appear oldest first.
  expect(moments('rfp').map(({ id, text }) => [id, text])).toEqual([
    [
      'scan:done',
      'I have 2 new opportunities. Start with "Bridge" (City, fit 91). I left out 1 more that fell short of 70.',
    ],
    ['exception:broken', `"sweep" didn't finish: ${'x'.repeat(160)}.`],
    ['scanprog:lost', "I'm still searching: 1 opportunity to weigh so far (1 from Portal)."],
  ]);
  // The reset falls between the runs at 0 and 1 and those at 60 and 61, so only the search under
  // way is left to tell.
  upsertSetting(workspaceId, resetAtKey('rfp'), minute(30));
  expect(ids('rfp')).toEqual(['scanprog:lost']);
});

it('calls nothing new that an earlier search had found, and leaves it to that search', () => {
  addRoom({ programId: 'rfp' });
  addWorkflow('sweep', 'rfp');
  addRun('first', 'sweep', 0);
  addRun('second', 'sweep', 60);
  // Neither has a search that the owner stopped finished, nor is an answered mail one.
  addRun('collected', 'sweep', 90);
  addRun('stopped', 'sweep', 91, { status: 'cancelled' });
  addRun('mail', 'sweep', 120, { inputs: { rfpConversationTurn: { channel: 'email' } } });
  // Stored under the second run but dated minute 1, before that run began. It is therefore told by
  // the first search, and each of the two texts counts one find.
  addFinding('second', 'Known', {}, minute(1));
  addFinding('second', 'Fresh', {}, minute(61));
  expect(moments('rfp').map(({ text }) => text)).toEqual([
    'I have 1 new opportunity: "Known".',
    'I have 1 new opportunity: "Fresh".',
  ]);
});

it('leads to the room only where a scan has brought cards, since all else stands on Home', () => {
  addRoom();
  addWorkflow('sweep', 'orders');
  // Reads the first door of the first moment anew at each call, so the same run can be checked
  // after every addition.
  const door = () => moments()[0]?.doors[0];
  addRun('done', 'sweep', 0);
  expect(door()).toMatchObject({ label: 'See recent work', href: '/programs/orders' });
  // From here on the steps build on each other: a finding moves the door to Home, a stock position
  // leaves it there, and only a room_result brings it back to the room.
  addFinding('done', 'Late orders', {});
  expect(door()?.href).toBe('/');
  const file = (recordType: string) =>
    getDb()
      .insert(feedItems)
      .values({
        id: recordType,
        itemKey: recordType,
        topic: '',
        headline: 'Order 7',
        teaser: '',
        workspaceId,
        runId: 'done',
        recordType,
        createdAt: timestamp(),
      })
      .run();
  file('stock_position');
  expect(door()?.href).toBe('/');
  file('room_result');
  expect(door()?.href).toBe('/programs/orders');
});

it('opens what a workflow has written, and lists it among the documents of its room alone', () => {
  // Two rooms in one workspace, so that the last expectation can show the document does not leak
  // into the neighbour's list.
  const [room, other] = [addRoom(), addRoom({ programId: 'bills' })];
  addWorkflow('brief', 'orders');
  addRun('done', 'brief', 0);
  addDocument('Morning brief', { createdByRunId: 'done' });
  // The id contains a space, which has to be encoded in the address.
  expect(moments()[0]?.doors[0]).toMatchObject({ href: '/artifacts/Morning%20brief' });
  expect(listRoomArtifacts(room).artifacts).toMatchObject([{ id: 'Morning brief' }]);
  expect(listRoomArtifacts(other).artifacts).toEqual([]);
});

// The same two runs, one empty and one failed, are told only if the owner started them; on a
// schedule even the failure stays silent.
it.each([
  ['schedule', []],
  ['manual', ['scan:empty', 'exception:broken']],
] as const)(
  'in a room that keeps quiet about empty scans, one started by %s gives %j',
  (triggerKind, told) => {
    addRoom({ programId: 'inbox' });
    addWorkflow('sweep', 'inbox');
    addRun('empty', 'sweep', 0, { triggerKind });
    addRun('broken', 'sweep', 1, { triggerKind, status: 'failed' });
    expect(ids('inbox')).toEqual(told);
  },
);

it('gives receipts for what followed the owner’s words, and for changes of fit that matter', () => {
  const { sessionId } = addRoom({ definition: { usesCompanyState: true } });
  // Set a little ahead of now, so that the events are later than a room created at this moment;
  // receipts older than its installation would be dropped.
  const start = Date.now() + 1000;
  getDb()
    .insert(chatMessages)
    .values({ id: 'said', sessionId, role: 'user', createdAt: timestamp(start) })
    .run();
  // Times are given in milliseconds after the owner's message, which makes them easy to compare
  // with the capture window of 120,000.
  const event = (id: string, ms: number, eventType: 'created' | 'impact', value: object = {}) =>
    getDb()
      .insert(companyStateEvents)
      .values({
        id,
        workspaceId,
        entityId: 'fact',
        eventType,
        newValueJson: JSON.stringify(value),
        occurredAt: timestamp(start + ms),
      })
      .run();
  // The first and the last event lie within the window and 20 seconds apart, so they form one
  // receipt. The confirmed one is skipped, and the late one misses the window by a single
  // millisecond.
  event('first', 100_000, 'created');
  event('confirmed', 110_000, 'created', { authority: 'user_confirmed' });
  event('last', 120_000, 'created');
  event('late', 120_001, 'created');
  // From 74 to 76 is a small move but crosses the good fit of 75, so it is told. From 80 to 82 is
  // neither large nor a crossing and stays silent. From 80 to 83 just reaches the least move of 3,
  // and a fit without an earlier value is told as new.
  const moves = [
    [74, 76],
    [80, 82],
    [80, 83],
    [null, 80],
  ];
  moves.forEach(([before, after], place) =>
    event(`${before}-${after}`, 200_000 + place, 'impact', {
      opportunities: [{ title: 'Roof', before, after }],
    }),
  );
  expect(ids()).toEqual(['receipt:first', 'receipt:74-76', 'receipt:80-83', 'receipt:null-80']);
  // A burst takes its id from the first event but its time from the last.
  expect(moments()[0]).toMatchObject({ at: timestamp(start + 120_000), payload: { candidateCount: 2 } });
});

it('digests a finished review, and says nothing of one under way', () => {
  const room = addReviewingRoom();
  const id = room.begin();
  // The session has begun and is still processing, which yields no moment.
  expect(moments()).toEqual([]);
  room.finish(id, [room.needing('a', id), itemOf('b'), itemOf('c')]);
  const [review] = moments();
  expect(review).toMatchObject({
    id: `review:${id}`,
    persona: 'Penny',
    doors: [{ label: 'Open Work' }],
    payload: { reviewed: 3, needsYou: [{ title: 'Subject a' }] },
  });
  // Two items were cleared for the same reason and add up under one label; only the values are
  // compared, so the wording of the label may change.
  expect(Object.values(review?.payload.clearedByReason ?? {})).toEqual([2]);
});

it('keeps an open problem on the timeline however much has happened since, but not one whose card went on', () => {
  addRoom();
  const problem = { aboutTheApp: true, problemKey: 'auth:gmail', reason: 'auth', subject: 'Gmail' } as const;
  // Raising the same problem key twice must give one moment that counts both times, not two
  // moments.
  for (const at of [minute(0), minute(1)]) raiseRoomAppProblem(workspaceId, 'orders', problem, {}, at);
  // This problem is tied to an existing card, so the timeline leaves it out.
  raiseRoomAppProblem(
    workspaceId,
    'orders',
    { ...problem, problemKey: 'settled' },
    { cardId: addCard(workspaceId, 'orders') },
  );
  addWorkflow('sweep', 'orders');
  // Thirty scans and the open problem make 31 moments, one too many. The oldest scan, run-1, has
  // to give way although the problem is about as old.
  for (let count = 1; count <= MAX_MOMENTS; count++) addRun(`run-${count}`, 'sweep', count * 10);

  const told = moments();
  expect(told).toHaveLength(MAX_MOMENTS);
  expect(told.slice(0, 2).map(({ id }) => id)).toEqual(['status:orders:auth:gmail', 'scan:run-2']);
  // Month and day are left open in the pattern, while the count of 2 is fixed.
  expect(told[0]?.text).toMatch(
    /^Gmail needs you to sign in again\. .* I kept it off Work\. This came up 2 times since \w+ \d+\.$/,
  );
  expect(told[0]?.doors.map(({ label }) => label)).toEqual(['Reconnect', 'Dismiss']);
  expect(told.at(-1)?.type).toBe('scan_result');
});

/**
 * The cast allows an event with just the fields that the reply code reads; the outcome ok is
 * needed, since a success is not assumed.
 */
const result = (tool: string, output: object = {}) =>
  ({ type: 'tool_result', tool, output, outcome: 'ok' }) as AgentEvent;
const EMPTY_REVIEW = result('complete_program_work_session', { needsUser: 0 });

// The rows in turn: an empty review silences an answer whose words are not quiet; a published
// result outweighs the empty review; a manual check keeps its words; and a bare quiet mark in the
// plan phase is replaced by a sentence about the saved task.
it.each([
  ['I looked at nine newsletters.', [EMPTY_REVIEW], {}, ROOM_BACKGROUND_QUIET],
  ['A card waits.', [result('publish_room_result'), EMPTY_REVIEW], {}, 'A card waits.'],
  ['Only newsletters.', [EMPTY_REVIEW], { manualCheck: true }, 'Only newsletters.'],
  [
    ROOM_BACKGROUND_QUIET,
    [result('propose_room_goal_task')],
    { manualCheck: true, goalPhase: 'plan' },
    'I saved a new task in Activity for a later check.',
  ],
])('ends a background check that said %j', (said, trace, admission, stored) => {
  expect(backgroundCompletionText(said, trace, admission)).toBe(stored);
});
