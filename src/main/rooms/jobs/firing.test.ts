/*
 * Runs room jobs from end to end against a test database, with scripted model replies and a clock
 * that the tests move by hand. A firing comes from the scheduler, a card event, an activation or a
 * direct start, becomes a claim, and ends as a run whose status the tests wait for. Replies are
 * queued before the step that uses them, so their order must match the order in which runs reach
 * the model. Between them the tests cover pauses, crashes, repeated firings, stopped schedules,
 * absent teammates and handovers.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, hooks, playbooks, programRoomResponsibilityRuns, upsertSetting } from '#main/db/index.ts';
import {
  dispatchPlaybookRun,
  hookScheduler,
  prepareRun,
  readRun,
  startHooks,
  startRun,
} from '#main/engine/index.ts';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { hookExecutor } from '#main/engine/triggers/hooks/HookExecutor.ts';
import { releaseEndedHolds } from '#main/lib/index.ts';
import { updateAgent } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { localDate } from '#shared/localDate.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { announceCard } from '../cards/store/records.ts';
import { setProgramPaused } from '../definitions/charter.ts';
import { removeProgramRoom } from '../definitions/removeRoom.ts';
import { addAgent, addRoom, WORKSPACE as workspaceId } from '../definitions/room.fixture.ts';
import { askRoom, requestReaches, useHoldingTool, useRoomRuns } from '../requests/roomRuns.fixture.ts';
import { findRoomBackgroundBlocker } from '../requests/roomQueue.ts';
import { listProgramRoomRequests } from '../requests/servedRequest.ts';
import { roomTools } from '../roomTools.ts';
import { finishRoomResponsibilityActivation } from '../setup/creation/activation.ts';
import { createCustomProgram } from '../setup/creation/createCustomProgram.ts';
import { addSetup, planOf, PROPOSAL } from '../setup/setup.fixture.ts';
import { setAddedCrewAgentIds } from '../workspace/extrasRecord.ts';
import { handOverRoomJob } from '../workspace/jobAdministration.ts';
import { activateProgramRoomResponsibilities } from './activateJobs.ts';
import { jobClaims } from './claims.ts';
import { roomJobRecord } from './jobRecord.ts';
import { listJobRows } from './jobRows.ts';
import { addRoomWithJobs, HEALTH_CHECK, HOURLY } from './jobs.fixture.ts';
import { keepRoomsGoing } from './keepRoomsGoing.ts';
import { listProgramRoomResponsibilities, setProgramRoomResponsibilityPaused } from './jobStatus.ts';
import { BUILTIN_WORK_TOOLS } from './jobTools.ts';
import { pauseRoom } from './pauseRoom.ts';
import { nextOpenWebAccessProposal } from './webAccessProposals.ts';

useTestDatabase();
const { models, restart } = useRoomRuns();

/**
 * Months count from zero, so this is 4 March 2031, a Tuesday, in local time. The weekday matters
 * to the test with a Monday schedule.
 */
const at = (hour: number, minute = 0) => new Date(2031, 2, 4, hour, minute);

beforeEach(() => {
  // Only Date is faked. Real timers keep running, so waiting with a timeout still works while the
  // clock stands at half past eight, thirty minutes before the first hourly firing.
  vi.useFakeTimers({ toFake: ['Date'], now: at(8, 30) });
  upsertSetting(workspaceId, 'default_model', 'claude-sonnet-4-6');
  // Uses the room's real tool where there is one, and otherwise a stub that returns an empty
  // object.
  for (const name of [...BUILTIN_WORK_TOOLS, 'web_search'])
    useTool(roomTools.find((tool) => tool.name === name) ?? { name, execute: async () => ({}) });
  // Both calls return a function that stops what they started; handing it over keeps hooks and
  // scheduler from living on into the next test.
  onTestFinished(startHooks());
  onTestFinished(hookScheduler.start());
});
afterEach(() => void vi.useRealTimers());

/** Sets the clock, lets the scheduler look at it, and waits for what its hooks make of that. */
async function turnClockTo(time: Date): Promise<void> {
  // The spy lets the real method run and is there only to collect its promises, which the
  // scheduler itself does not hand out.
  const firing = vi.spyOn(hookExecutor, 'triggerHook');
  vi.setSystemTime(time);
  hookScheduler.reload();
  // Settled rather than fulfilled: a firing that is refused, say because the room is paused, must
  // not fail the test here.
  await Promise.allSettled(firing.mock.results.map(({ value }) => value));
  firing.mockRestore();
}

const claims = () => getDb().select().from(programRoomResponsibilityRuns).all();
/**
 * Compares the whole list, so it checks the number of claims and their order as well as the
 * statuses. An extra firing makes it fail.
 */
const claimsReach = (...statuses: string[]) =>
  vi.waitFor(() => expect(claims().map(({ status }) => status)).toEqual(statuses), 15_000);

/**
 * Activation alone makes no claim here, so a test starts with active jobs and an empty claims
 * table.
 */
function activeRoom(...entries: Parameters<typeof addRoomWithJobs>) {
  const room = addRoomWithJobs(...entries);
  const activated = activateProgramRoomResponsibilities(workspaceId, room.programId);
  return { ...room, activated, job: activated[0]! };
}

it('runs the job of a created room at once and then once for each firing, not while paused, and after the owner', async () => {
  addAgent('penny', { tools: ['search_workspace'] });
  addRoom({ programId: 'bills' });
  const plan = planOf({ cadence: HOURLY });
  // The team's first member is replaced by the existing Penny, so the later checks can expect her
  // name on the run.
  const operationalPlan = {
    ...plan,
    team: [{ ...plan.team[0]!, kind: 'existing' as const, existingAgentId: 'penny' }],
  };
  const { setupId } = addSetup(operationalPlan);
  models.reply('No order is open.');
  const { programId } = await createCustomProgram({
    ...PROPOSAL,
    existingAgentIds: ['penny'],
    setupId,
    setupRevision: 1,
    operationalPlan,
  });
  const room = { workspaceId, programId };
  const job = () => listProgramRoomResponsibilities(workspaceId, programId)[0];
  // This claim comes from the activation at 8:30, before any scheduled time, so the next run is
  // still the one at 9:00.
  await claimsReach('completed');
  expect(job()).toMatchObject({
    nextEligibleAt: at(9).toISOString(),
    latestRun: { status: 'completed', triggerKind: 'activation' },
  });
  // The tools offered to the model are compared with the built-in work tools, sorted on both sides
  // because their order has no meaning.
  const { tools } = models.requests[0]!.body as { tools: { name: string }[] };
  expect(tools.map(({ name }) => name).toSorted()).toEqual(BUILTIN_WORK_TOOLS.toSorted());

  models.reply('Still none.');
  await turnClockTo(at(9));
  await claimsReach('completed', 'completed');
  expect(listProgramRoomRequests(workspaceId, programId)[0]).toMatchObject({
    requester: { kind: 'responsibility' },
    execution: { actor: { name: 'Penny' } },
  });

  // A scheduler that starts anew on a clock that was set back meets the same firing again.
  hookScheduler.start()();
  // Back at 8:59, the clock then passes 9:00 a second time and stops at 9:00:30. The count must
  // stay at two: the activation and one run for nine o'clock.
  vi.setSystemTime(at(8, 59));
  onTestFinished(hookScheduler.start());
  await turnClockTo(new Date(at(9).getTime() + 30_000));
  expect(claims()).toHaveLength(2);

  setProgramPaused(workspaceId, programId, true);
  await turnClockTo(at(10));
  // Sixteen characters keep the time down to the minute. It must still be nine o'clock, which
  // shows that the firing at ten did not count as triggered while the room was paused.
  expect(getDb().select().from(hooks).get()?.lastTriggeredAt).toContain(at(9).toISOString().slice(0, 16));
  const { playbookId } = listJobRows(workspaceId, programId)[0]!;
  // A start by hand meets the same refusal as the schedule, and as it is thrown before the insert,
  // the number of claims does not change.
  await expect(startRun({ workspaceId, playbookId })).rejects.toThrow('This room is paused.');
  expect(claims()).toHaveLength(2);
  expect(job()).toMatchObject({ status: 'active', nextEligibleAt: null });
  setProgramPaused(workspaceId, programId, false);

  // The tool blocks the owner's request until it is released, so the job that fires at eleven has
  // to queue behind it. The first two replies belong to the request, the third to the job.
  const holding = useHoldingTool();
  for (const reply of [holding.call, 'Order 17 is open.', 'Order 17 waits.']) models.reply(reply);
  const request = askRoom(room, 'Which orders are open?');
  await holding.reached;
  await turnClockTo(at(11));
  expect(job()?.latestRun).toMatchObject({ status: 'queued', triggerKind: 'schedule' });
  // A pause holds the firing that is queued by now, which must not hold up the checks of other rooms.
  setProgramPaused(workspaceId, programId, true);
  holding.release();
  expect(await requestReaches(room, request)).toMatchObject({ output: 'Order 17 is open.' });
  // Asks the queue for its next run while the room is paused. The run must stay queued, and must
  // not count as something that blocks background work either.
  executionEngine.dequeueNext(workspaceId);
  expect(job()?.latestRun).toMatchObject({ status: 'queued' });
  expect(findRoomBackgroundBlocker(workspaceId)).toBeUndefined();
  // Resuming is enough to let the queued run go: the third claim completes without another turn of
  // the clock.
  setProgramPaused(workspaceId, programId, false);
  await claimsReach('completed', 'completed', 'completed');
  // Three runs exist and two are asked for, so there are more to show. The newest comes first.
  expect(roomJobRecord(workspaceId, programId, job()!.id, 2)).toMatchObject({
    moreRuns: true,
    runs: [{ input: 'Answer orders', output: 'Order 17 waits.' }, { output: 'Still none.' }],
  });
});

it('makes up for the week that a pause has cost a job, but not for a day that the next run covers', async () => {
  const schedule = { mode: 'interval', description: 'Mondays', schedule: '0 9 * * 1' } as const;
  const daily = { ...schedule, description: 'Every day', schedule: '0 9 * * *' };
  const { programId } = activeRoom(
    { title: 'Weekly', cadence: schedule },
    { title: 'Daily', cadence: daily },
  );
  const weekly = listJobRows(workspaceId, programId).find(({ title }) => title === 'Weekly')!;
  // Leaves out claims with another trigger, so only scheduled firings are counted.
  const made = () => claims().filter(({ triggerKind }) => triggerKind === 'schedule');
  const pauseUntil = async (time: Date) => {
    pauseRoom(workspaceId, programId, true);
    await turnClockTo(time);
    pauseRoom(workspaceId, programId, false);
  };
  // From Tuesday to Friday at ten the daily job misses its runs, but Saturday's is less than a day
  // away. The weekly job has missed nothing, as its next run is on Monday, so no claim is made.
  await pauseUntil(new Date(2031, 2, 7, 10));
  expect(made()).toEqual([]);
  // This pause spans Monday at nine. Without a make-up run the weekly job would wait until the
  // 17th, while the daily one runs again the next morning, so only the weekly job gets a claim.
  await pauseUntil(new Date(2031, 2, 10, 10));
  await vi.waitFor(() => expect(made()).toMatchObject([{ responsibilityId: weekly.id }]));
});

it("holds a workflow's queued run while its room is paused, and drops it with the room", async () => {
  const { programId, agentId } = addRoom();
  const workflow = { workspaceId, name: 'Digest', createdAt: '', lastModified: '' };
  getDb()
    .insert(playbooks)
    .values({ ...workflow, id: 'digest', programId })
    .run();
  // Stores a queued run directly, as a hook would leave it. It belongs to a plain workflow of the
  // room, so no job and no claim are involved.
  const firing = () => storeQueuedRun({ workspaceId, agentId, playbookId: 'digest', triggeredBy: 'hook' });
  const held = firing();
  setProgramPaused(workspaceId, programId, true);
  // Even a direct start must leave the run in the queue while the room is paused.
  executionEngine.startRun(held);
  // A run that starts has no place in the queue.
  expect(readRun(held)?.queuedAt).toBeTruthy();
  models.reply('Two new orders.');
  setProgramPaused(workspaceId, programId, false);
  await vi.waitFor(() => expect(readRun(held)?.status).toBe('completed'), 15_000);

  setProgramPaused(workspaceId, programId, true);
  // Queued during the second pause, so it is still waiting when the room is removed and has to be
  // cancelled with it.
  const dropped = firing();
  removeProgramRoom(workspaceId, programId);
  expect(readRun(dropped)?.status).toBe('cancelled');
});

// The number says how many steps after the claim were done before the crash: none, the run
// prepared, or the request written as well. Without a run there is nothing to go on with, so only
// that claim fails.
it.each([
  ['its claim', 0, 'failed'],
  ['its run was prepared', 1, 'completed'],
  ['its request was written', 2, 'completed'],
])('survives a crash after %s', async (_step, steps, status) => {
  const {
    job: { playbookId },
    roomId,
    programId,
  } = activeRoom({ cadence: HOURLY });
  // The steps of a firing are made by hand from here on, so that the test can stop between any two
  // of them.
  const admission = jobClaims.claimProgramRoomResponsibilityRun({
    workspaceId,
    playbookId,
    triggerKey: 'once',
    triggerKind: 'schedule',
  });
  const { runId } = admission;
  const inputs = getDb().select().from(playbooks).get()?.taskConfig?.inputs;
  // The run must carry the id stored in the claim and be held for its room, or recovery would not
  // find it and the request could not be written.
  if (steps > 0)
    await prepareRun({
      workspaceId,
      playbookId,
      runId,
      inputs,
      mode: 'unattended',
      heldForRoom: true,
      runRowExtras: { roomId },
    });
  if (steps > 1) jobClaims.ensureProgramRoomResponsibilityRequest(admission);
  if (steps > 0) models.reply('Done.');
  await restart();
  await claimsReach(status);

  // Fires again with the same key. It gets the first run back as a duplicate, or the stored
  // failure if there never was a run, but not a second run.
  const repeat = await dispatchPlaybookRun(playbookId, { responsibilityTriggerKey: 'once' }).catch(
    (error: Error) => error.message,
  );
  expect(repeat).toEqual(
    steps > 0 ? { runId, deduplicated: true } : 'Tavrin was closed before this run could start.',
  );
  // Zero steps give zero, and one or two steps give one: wherever the crash fell, a prepared run
  // has exactly one request and reaches the model once.
  expect(listProgramRoomRequests(workspaceId, programId)).toHaveLength(Math.min(steps, 1));
  expect(models.requests).toHaveLength(Math.min(steps, 1));
});

it('reports each first run by itself, starts none twice, and tells the health check how the room stands', async () => {
  addAgent('penny', { tools: ['search_workspace'], permissions: ['read_artifacts'] });
  const { programId, activated, job, jobs } = activeRoom({}, { title: 'Chase bills' }, HEALTH_CHECK);
  // An empty plan carries no approval, so the first job is blocked when it is claimed while the
  // others go on.
  getDb().update(playbooks).set({ planData: {} }).where(eq(playbooks.id, job.playbookId)).run();
  const error = 'This responsibility has no approved current execution plan.';
  // The title comes in other letter case and in curly quotes, and must still be matched to the job
  // called Chase bills.
  models.reply({
    calls: [
      {
        name: 'propose_workflow_web_access',
        input: { workflow: '“chase BILLS”', reason: 'To look up rates.' },
      },
    ],
  });
  models.reply('Asked.');
  const finish = async () =>
    (await finishRoomResponsibilityActivation(workspaceId, programId, activated)).firstRuns;
  // Three jobs were activated but only two results come back: the health check gets no first run
  // here.
  expect(await finish()).toMatchObject([
    { runId: null, started: false, error },
    { started: true, error: null },
  ]);
  await claimsReach('completed');
  // The second round reports the same failure and starts nothing, as the other job has had its
  // first run.
  expect(await finish()).toMatchObject([{ error }, { started: false, error: null }]);
  expect(jobs()[0]).toMatchObject({ status: 'blocked', blockedReason: error });
  expect(nextOpenWebAccessProposal(workspaceId, programId)).toMatchObject({ title: 'Chase bills' });
  expect(JSON.stringify(models.requests)).not.toContain('Room as it is');

  models.reply('All is well.');
  const home = process.env.TZ;
  onTestFinished(() => void vi.stubEnv('TZ', home));
  // Where it is another day than in UTC.
  vi.stubEnv('TZ', new Date().getUTCHours() < 11 ? 'Pacific/Pago_Pago' : 'Pacific/Kiritimati');
  const { playbookId } = activated[2]!;
  // A job's run cannot be prepared from outside its room. The start that follows makes a claim
  // first and is let through.
  await expect(prepareRun({ workspaceId, playbookId, mode: 'unattended' })).rejects.toThrow(
    'Only that room can start it',
  );
  await startRun({ workspaceId, playbookId });
  await claimsReach('completed', 'completed');
  const told = JSON.stringify(models.requests.at(-1)?.body);
  expect(told).toContain(`- Answer orders (working job): owned by Penny; blocked: ${error}; not run yet`);
  // The day told must be the local one. If it is 8:30 in UTC, Pago Pago is eleven hours behind and
  // still has the day before, so a date taken from UTC would not match.
  const day = localDate(new Date());
  expect(told).toContain(`- Chase bills (working job): owned by Penny; active; last run completed ${day}`);
});

it('runs a job that waits for events when a card of its room changes', async () => {
  const { programId, jobs } = activeRoom({ cadence: { mode: 'event', description: '' } });
  models.reply('Seen.');
  // The changed card is the only trigger. An event cadence has no schedule, so the job shows no
  // next time.
  announceCard(workspaceId, programId, addCard(workspaceId, programId));
  await claimsReach('completed');
  expect(jobs()[0]).toMatchObject({ nextEligibleAt: null, latestRun: { triggerKind: 'event' } });
});

it('shows a schedule that failures have stopped, and switches it on again on resume', async () => {
  const { programId, job, jobs } = activeRoom({ cadence: HOURLY });
  // Two failures are already on the count, so the one at nine is enough to stop the schedule.
  getDb().update(playbooks).set({ consecutiveFailures: 2 }).run();
  // The model has no answer for this one.
  await turnClockTo(at(9));
  await claimsReach('failed');
  // Nothing may fire at ten. The final list of one failed and one completed claim confirms it,
  // since a firing here would add a third.
  await turnClockTo(at(10));
  expect(jobs()[0]).toMatchObject({ status: 'active', scheduleStopped: true, nextEligibleAt: null });

  // Resuming is also what restarts a stopped schedule, although the job itself was active all
  // along.
  expect(setProgramRoomResponsibilityPaused(workspaceId, programId, job.id, false)).toBe(true);
  models.reply('Back.');
  await turnClockTo(at(11));
  await claimsReach('failed', 'completed');
  expect(jobs()[0]).toMatchObject({
    scheduleStopped: false,
    blockedReason: null,
    nextEligibleAt: at(12).toISOString(),
  });
});

it('says that the teammate is inactive, and makes up for it once they are back', async () => {
  onTestFinished(keepRoomsGoing());
  const { jobs } = activeRoom({ cadence: HOURLY });
  updateAgent({ id: 'penny', status: 'inactive' });
  // Two firings are turned away. A held job refuses before its claim is inserted, so the table
  // stays empty and only the reason shows on the job.
  for (const hour of [9, 10]) await turnClockTo(at(hour));
  expect(claims()).toEqual([]);
  expect(jobs()[0]).toMatchObject({
    status: 'active',
    held: { reason: expect.stringMatching(/^Penny is inactive/) },
  });

  updateAgent({ id: 'penny', status: 'active' });
  models.reply('Nothing is open.');
  // Both missed hours together are made up for by a single run.
  releaseEndedHolds();
  await claimsReach('completed');
  expect(jobs()[0]?.held).toBeNull();
});

it('shows a cancelled run as cancelled, and gives the next one to the teammate who took the job over', async () => {
  const room = activeRoom({ cadence: HOURLY });
  const { programId, job, jobs } = room;
  const holding = useHoldingTool();
  models.reply(holding.call);
  // Returns while the run is still going, as the tool holds it, so there is something to cancel.
  const { runId } = await dispatchPlaybookRun(job.playbookId);
  await holding.reached;
  executionEngine.cancelRun(runId);
  expect(jobs()[0]?.latestRun?.status).toBe('cancelled');

  // Called twice: first to see the refusal while Otto is not in the crew, then again once he has
  // been added.
  const handOver = () =>
    handOverRoomJob({
      ...room,
      jobId: job.id,
      agentId: addAgent('otto'),
      actor: { kind: 'local_user', accountId: null },
    });
  expect(handOver).toThrow('Choose an active teammate from this room.');
  setAddedCrewAgentIds(workspaceId, programId, ['otto']);
  handOver();
  activateProgramRoomResponsibilities(workspaceId, programId);
  const change = { from: { name: 'Penny' }, to: { name: 'Otto' } };
  // The handover stays pending until a run of the new owner has taken place; only then does it
  // move to the list of past ones.
  expect(roomJobRecord(workspaceId, programId, job.id)).toMatchObject({
    handovers: [],
    pendingHandover: change,
  });
  models.reply('Mine now.');
  await turnClockTo(at(9));
  // Looks at the second claim, as the first belongs to the cancelled run. Until that claim exists
  // the lookup throws, and the wait simply tries again.
  await vi.waitFor(() => expect(readRun(claims()[1]!.runId!)?.status).toBe('completed'), 15_000);
  expect(roomJobRecord(workspaceId, programId, job.id)).toMatchObject({
    handovers: [change],
    pendingHandover: null,
  });
});
