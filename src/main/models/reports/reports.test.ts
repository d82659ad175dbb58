/*
 * Checks the reports against a test database, from the sorting of a single cost up to the whole
 * report and the summary lines. The clock is fixed at midday on 20 March 2026 in local time, and
 * records are dated relative to March, so zero and negative days fall before the month. Rooms are
 * reset before each test, and tests that need some provide them before building anything. Expected
 * sums are small enough to be added up by hand from the records above them.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { agents, artifacts, getDb, rfpOpportunities, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { agentIdentityResolver } from './agentIdentity.ts';
import { armWindow } from './armWindow.ts';
import { buildArmReport } from './buildArmReport.ts';
import { addCard, addCost, addRun, provideRooms } from './reports.fixture.ts';
import { roomOutcomes } from './roomOutcomes.ts';
import { loadRooms } from './rooms.ts';
import { loadRuns, resolveRunRooms } from './runs.ts';
import { sharedGroupFor } from './sharedGroups.ts';
import { buildAgentReport, buildAgentSummaryLine, buildRoomSummaryLine } from './summaryLines.ts';

useTestDatabase();
// Clears the rooms that the previous test provided.
beforeEach(() => provideRooms([]));

/**
 * Months count from zero, so 2 is March. The month's window then holds 20 days, the last of them
 * today.
 */
const now = new Date(2026, 2, 20, 12);
/** A day of March, or one before it, where the owner is. */
const on = (day: number) => timestamp(new Date(2026, 2, day, 9));
const march = armWindow('month', now);

function addAgent(id: string, fields: Partial<typeof agents.$inferInsert> = {}): void {
  getDb()
    .insert(agents)
    .values({ id, workspaceId: 'w', name: id, createdAt: on(1), ...fields })
    .run();
}

// An agent that is known to the system decides the group before the kind of use does: the
// assistant's plan critique is chat, while the same critique without an agent is building. An
// ordinary agent such as "ann" belongs to no shared group by itself, hence null. Judging without
// an agent depends on the session, and an empty agent id is treated like a missing one.
test.each([
  ['playbook-planner-w', 'run_agent', true, 'building'],
  ['__assistant__', 'plan_critique', false, 'documents_chat'],
  ['ann', 'plan_critique', true, null],
  [null, 'plan_critique', true, 'building'],
  [null, 'compile_agent', true, 'building'],
  [null, 'artifact_generate', false, 'documents_chat'],
  [null, 'judge', true, 'documents_chat'],
  [null, 'judge', false, 'upkeep'],
  ['', null, false, 'upkeep'],
])('a cost of "%s" for %s (chat: %s) belongs to %s', (agentId, usageType, hasSession, group) => {
  expect(sharedGroupFor(agentId, usageType, hasSession)).toBe(group);
});

test('a run works for the room that it names first, whatever else names one', () => {
  // Rooms named "no" are decoys that must lose to a better source or be ignored.
  provideRooms([], { requested: { b: 'no', c: 'asked', e: 'no' }, responsible: { job: 'duty' } });
  const startTime = on(2);
  // The room in the run's own column wins over the one in its inputs.
  addRun({ id: 'a', startTime, roomId: 'own', inputs: { roomId: 'no' } });
  // A room in the inputs wins over both the request and the responsibility.
  addRun({ id: 'b', startTime, inputs: { roomId: 'given', roomResponsibilityId: 'job' } });
  // The number 7 is not accepted as a room id, so the request decides, ahead of the
  // responsibility.
  addRun({ id: 'c', startTime, inputs: { roomId: 7, roomResponsibilityId: 'job' } });
  addRun({ id: 'd', startTime, inputs: { roomResponsibilityId: 'job' } });
  // A rehearsal does not appear in the result at all, even though a request gives it a room.
  addRun({ id: 'e', startTime, mode: 'rehearsal' });
  addRun({ id: 'f', startTime });
  const rooms = resolveRunRooms('w', loadRuns('w', march));
  // Run "f" names no room anywhere and is kept with null, unlike the rehearsal, which is missing.
  expect(Object.fromEntries(rooms)).toEqual({ a: 'own', b: 'given', c: 'asked', d: 'duty', f: null });
});

test('agents keep a name after they are gone', () => {
  // The coordinator is named after its room and not by its stored name, whereas "ann" keeps her
  // own name and description although she leads room "s".
  provideRooms([
    { id: 'r', name: 'Bids', executorAgentId: 'room-coordinator-bids-w' },
    { id: 's', executorAgentId: 'ann' },
  ]);
  addAgent('room-coordinator-bids-w', { name: 'Coordinator' });
  addAgent('ann', { name: 'Ann', description: 'Writes' });
  // The agent "old" has no row, so its name comes from its runs, and the later of the two wins.
  const runs = [
    { agentId: 'old', agentName: 'Earlier' },
    { agentId: 'old', agentName: 'Old Joe' },
  ];
  const identityOf = agentIdentityResolver('w', loadRooms('w'), runs);
  const named = ['__assistant__', 'room-coordinator-bids-w', 'ann', 'old', 'unknown'].map(identityOf);
  expect(named).toEqual([
    { name: 'Assistant', role: 'Home chat and documents' },
    { name: 'Bids lead', role: 'Runs the room' },
    { name: 'Ann', role: 'Writes' },
    { name: 'Old Joe', role: '' },
    { name: 'Deleted agent', role: '' },
  ]);
});

describe('what a room got done', () => {
  const outcome = (outcomeSources: string[] = []) => {
    // Cards are tied to a room through the program id in their payload, not through the room's id.
    provideRooms([{ id: 'r', programId: 'p', outcomeSources }]);
    return roomOutcomes('w', march)(loadRooms('w').get('r')!);
  };

  test('is nothing without results', () => {
    // Neither a card of another program nor an unknown outcome source yields a result, and the
    // outcome is null instead of a list of zeros.
    addCard({ programId: 'another' }, on(2));
    expect(outcome(['unheard_of'])).toBeNull();
  });

  test('counts replies, drafts and expenses by the time that matters', () => {
    // Of the three receipts only the first counts: the second was sent on 8 February and the third
    // failed. The card's own date, also in February, does not matter for replies.
    const reply = { action: 'send_source_reply', status: 'completed', at: on(3) };
    addCard(
      { programId: 'p', actionReceipts: [reply, { ...reply, at: on(-20) }, { ...reply, status: 'failed' }] },
      on(-20),
    );
    // Receipts that are not a list are tolerated. This is the only card created in March, so it is
    // the one draft prepared.
    addCard({ programId: 'p', actionReceipts: 'damaged' }, on(2));
    // An expense counts by the time it was confirmed, not by the date of its card.
    addCard(
      { programId: 'p', expenseCandidate: { action: { state: 'confirmed', resolvedAt: on(2) } } },
      on(-20),
    );
    // Something still waiting counts however old its card is.
    addCard({ programId: 'p', expenseCandidate: {}, status: 'needs_input' }, on(-20));
    // The used figure is the one reply plus the one expense.
    expect(outcome()).toEqual({
      used: 2,
      usedLabel: 'replies you sent, expenses filed',
      lines: [
        { label: 'Drafts prepared', count: 1 },
        { label: 'Replies you sent', count: 1 },
        { label: 'Expenses filed', count: 1 },
        { label: 'Waiting on you', count: 1 },
      ],
    });
  });

  test('counts bids by when they were decided', () => {
    const add = (id: string, fields: Partial<typeof rfpOpportunities.$inferInsert>) =>
      getDb()
        .insert(rfpOpportunities)
        .values({
          id,
          workspaceId: 'w',
          dedupKey: id,
          title: id,
          createdAt: on(-20),
          updatedAt: on(1),
          ...fields,
        })
        .run();
    // A step in an opportunity's history, which gives the time at which it reached a stage.
    const reached = (to: string, at: string) => ({ from: 'discovered', to, at });
    // Only this one was created in March; the others date from 8 February and are not among those
    // found.
    add('new', { createdAt: on(2) });
    // It was submitted twice in the month but is counted once, because the count is of
    // opportunities and not of steps.
    add('bid', {
      bidDecision: 'bid',
      bidDecidedAt: on(3),
      stageHistory: [reached('qualified', on(2)), reached('submitted', on(4)), reached('submitted', on(5))],
      outcome: 'won',
      outcomeAt: on(6),
    });
    // Both its qualification and its decision fall in February, so it adds to no line.
    add('earlier', {
      bidDecision: 'bid',
      bidDecidedAt: on(-2),
      stageHistory: [reached('qualified', on(-3))],
    });
    add('passed', { bidDecision: 'no_bid', bidDecidedAt: on(3) });
    const { used, usedLabel, lines } = outcome(['rfp_pipeline'])!;
    expect([used, usedLabel]).toEqual([1, 'bids decided, 1 submitted']);
    expect(lines.map(({ label, count }) => `${label}: ${count}`)).toEqual([
      'Found: 1',
      'Qualified: 1',
      'You decided to bid: 1',
      'You passed on: 1',
      'Submitted: 1',
      'Won: 1',
    ]);
  });
});

test('the whole report puts every dollar, job and question in one group', async () => {
  // The answered question belongs to a run from January. That run is outside the window and counts
  // as no job, yet its room still places the question in "r". The third question is from February
  // and is left out.
  provideRooms([{ id: 'r', programId: 'p', limitCredits: 500 }, { id: 'idle' }], {
    questions: [
      { agentId: 'ann', runId: 'old', kind: 'ask_answered', createdAt: on(2) },
      { agentId: 'bob', runId: null, kind: 'ask_unanswered', createdAt: on(2) },
      { agentId: 'bob', runId: null, kind: 'ask_unanswered', createdAt: on(-20) },
    ],
  });
  addAgent('ann', { name: 'Ann', role: 'Writer' });
  addCost({ agentId: 'ann', roomId: 'r', cost: 3, createdAt: on(1) });
  addCost({ agentId: 'ann', roomId: 'r', cost: 1.006, createdAt: on(20) });
  addCost({ agentId: 'ann', roomId: 'r', cost: 2, createdAt: on(-3) });
  // A room that no longer exists sends the cost to workflows.
  addCost({ agentId: 'ann', roomId: 'deleted', cost: 5, createdAt: on(4) });
  // The assistant's cost goes to documents and chat even though it names a room.
  addCost({ agentId: '__assistant__', roomId: 'r', cost: 7, createdAt: on(4) });
  addCost({ usageType: 'feed_rank', cost: 9, createdAt: on(4) });
  addRun({ id: 'old', startTime: on(-40), roomId: 'r' });
  addRun({ startTime: on(2), roomId: 'r', status: 'failed' });
  addRun({ id: 'made', startTime: on(2), agentId: 'bob' });
  // The planner's run shows under building but is missing from the total of jobs started.
  addRun({ startTime: on(2), agentId: 'playbook-planner-w' });
  getDb()
    .insert(artifacts)
    .values(
      ['x', 'y'].map((id) => ({
        id,
        workspaceId: 'w',
        name: id,
        type: 'report' as const,
        createdAt: on(2),
        lastModified: on(2),
        createdByRunId: 'made',
      })),
    )
    .run();

  const { groups, totals, range } = await buildArmReport('w', 'month', now);
  expect(range.label).toBe('March 2026');
  // The costs in March are 3, 1.006, 5, 7 and 9, which make 25.006. Against 2 in the previous
  // window that is 11.503 times as much again, or 1150 percent.
  expect(totals).toMatchObject({ costUsd: 25.01, changePct: 1150, jobsStarted: 2, jobsClean: 1, asked: 2 });
  // Rooms come first, the more expensive ahead, and the idle one is listed with zeros. The shared
  // groups follow in their fixed order, not by cost.
  expect(groups.map(({ id, costUsd, jobsStarted, asked }) => [id, costUsd, jobsStarted, asked])).toEqual([
    ['r', 4.01, 1, 1],
    ['idle', 0, 0, 0],
    ['workflows', 5, 1, 1],
    ['documents_chat', 7, 0, 0],
    ['building', 0, 1, 0],
    ['upkeep', 9, 0, 0],
  ]);
  // A limit of 500 credits is reported as a budget of 50 dollars.
  expect(groups[0]).toMatchObject({
    kind: 'room',
    name: 'Room r',
    programId: 'p',
    budgetUsd: 50,
    outcome: null,
  });
  const [ann] = groups[0]!.agents;
  // In this room she spent 4.006 after 2, a rise of 100.3 percent that is rounded to 100. Her 5
  // dollars for the deleted room are in another group's row.
  expect(ann).toMatchObject({
    name: 'Ann',
    role: 'Writer',
    costUsd: 4.01,
    changePct: 100,
    asked: 1,
    producedLabel: null,
  });
  // One value for each of the 20 days: the first, 18 days without costs, and today.
  expect(ann!.trend).toEqual([3, ...Array.from({ length: 18 }, () => 0), 1.01]);
  const bob = groups[2]!.agents.find(({ agentId }) => agentId === 'bob');
  // No agent row exists for "bob" and his run carries no name. Both documents are credited to him
  // through the run that created them.
  expect(bob).toMatchObject({ name: 'Deleted agent', producedLabel: '2 documents created', changePct: null });
});

// The pairs are clean runs and started runs, first for now and then for before. A fall from 90 to
// 85 percent is flagged and one from 92 to 88 is not. Two runs on either side are too few to
// judge, while four are enough.
test.each([
  ['4 runs, 2 clean, after 9 of 10', [2, 4], [9, 10], 'Finished cleanly 50%, down from 90%'],
  ['a drop of 5 points', [17, 20], [18, 20], 'Finished cleanly 85%, down from 90%'],
  ['a drop of 4 points', [22, 25], [23, 25], null],
  ['too few runs now', [0, 2], [9, 10], null],
  ['too few runs before', [1, 4], [2, 2], null],
])(
  'an agent that finishes less is flagged: %s',
  async (_what, [clean, started], [cleanBefore, before], flag) => {
    const add = (startTime: string, count: number, cleanCount: number) => {
      for (let run = 0; run < count; run++) {
        // Runs beyond the clean ones still finish, only with errors, so the flag reacts to clean
        // runs and not to failures.
        addRun({ startTime, status: run < cleanCount ? 'completed' : 'completed_with_errors' });
      }
    };
    add(on(2), started!, clean!);
    add(on(-3), before!, cleanBefore!);
    const { groups } = await buildArmReport('w', 'month', now);
    // There are no rooms, so the workflows group is the first and "ann" is its only agent.
    expect(groups[0]!.agents[0]!.flag).toBe(flag);
  },
);

test('one line, or one report, for an agent and for a room', () => {
  provideRooms([{ id: 'r', programId: 'p', limitCredits: 25 }]);
  // Her costs of 1.234 in the room and 4 outside it make 5.234 for the agent, while the room has
  // 1.234 and the 2 from "bob", which is 3.234.
  addCost({ agentId: 'ann', roomId: 'r', cost: 1.234, createdAt: on(2) });
  addCost({ agentId: 'bob', roomId: 'r', cost: 2, createdAt: on(9) });
  addCost({ agentId: 'ann', cost: 4, createdAt: on(9) });
  addRun({ startTime: on(2), roomId: 'r', status: 'completed_with_errors' });
  addRun({ startTime: on(2), status: 'failed' });
  // The rehearsal is not counted, which leaves two jobs started. Of these, the one with errors
  // counts as finished and the failed one does not.
  addRun({ startTime: on(2), mode: 'rehearsal' });

  const line = { label: 'March 2026', outcome: null };
  const ofAnn = { costUsd: 5.23, jobsStarted: 2, jobsFinished: 1 };
  expect(buildAgentSummaryLine('w', 'ann', now)).toEqual({ ...line, ...ofAnn, budgetUsd: null });
  // The room is looked up by its program id "p", and an unknown program gives null. A limit of 25
  // credits becomes 2.5 dollars.
  expect(buildRoomSummaryLine('w', 'p', now)).toEqual({
    ...line,
    costUsd: 3.23,
    jobsStarted: 1,
    jobsFinished: 1,
    budgetUsd: 2.5,
  });
  expect(buildRoomSummaryLine('w', 'gone', now)).toBeNull();
  // Only her own costs are in the weeks, so the second shows 4 without the 2 from "bob". The last
  // week ends early, at the current day.
  expect(buildAgentReport('w', 'ann', 'month', now)).toMatchObject({
    ...ofAnn,
    jobsClean: 0,
    weekly: [
      { label: 'Mar 1–7', costUsd: 1.23 },
      { label: 'Mar 8–14', costUsd: 4 },
      { label: 'Mar 15–20', costUsd: 0 },
    ],
  });
});
