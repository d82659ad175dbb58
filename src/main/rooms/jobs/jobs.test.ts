/*
 * Takes jobs through their life against a test database: activation, claims, pausing, blocking,
 * holds for lost accounts, web access, added services and handing over. Most tests build a room
 * from plan entries, activate it, change one condition and then compare job states with the
 * switches of the hooks. Those two are checked side by side because a job that looks paused must
 * not keep a hook that fires. The helpers share one workspace and the room called orders, and the
 * order of the steps matters, since later expectations build on earlier changes.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import {
  connections,
  feedItems,
  getDb,
  hooks,
  playbooks,
  programRoomSetups,
  programs,
} from '#main/db/index.ts';
import { startHooks } from '#main/engine/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { getPlaybook, updatePlaybook } from '#main/runtime/index.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { changeGmailConnection } from '../cards/replies/replyRoom.fixture.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { addAgent, addRoom, WORKSPACE as workspaceId } from '../definitions/room.fixture.ts';
import {
  invalidateProgramRoomSetupBindingsForConnection,
  selectProgramRoomSetupConnection,
  verifyProgramRoomSetupConnection,
} from '../setup/bindings.ts';
import { addReviewingRoom, itemOf } from '../reviews/review.fixture.ts';
import { afterActivatedSetupBindingChange } from '../setup/creation/activation.ts';
import { listSetupBindings, type SetupRevisionRef } from '../setup/drafts.ts';
import { markRoomSetupInterview } from '../setup/firstUse.ts';
import { addAccount, addSetup, planOf, sourceOf } from '../setup/setup.fixture.ts';
import { provideRooms } from '../startRooms.ts';
import { setAddedCrewAgentIds } from '../workspace/extrasRecord.ts';
import { removeAgentFromProgramCrew } from '../workspace/crew/crewChanges.ts';
import { addRoomService, handOverRoomJob } from '../workspace/jobAdministration.ts';
import { attachRoomDoc, detachRoomDoc, listRoomDocs, roomDocCandidates } from '../workspace/roomDocs.ts';
import { addStandingRule } from '../workspace/standingRules.ts';
import { activateProgramRoomResponsibilities } from './activateJobs.ts';
import { executableCadence } from './cadence.ts';
import { jobClaims } from './claims.ts';
import { blockJob, showPausedJobs, unblockJobsOfEarlierVersions } from './jobHooks.ts';
import { acceptedSetupOf, listJobRows } from './jobRows.ts';
import { addRoomWithJobs, HEALTH_CHECK, HOURLY } from './jobs.fixture.ts';
import { listProgramRoomResponsibilities, setProgramRoomResponsibilityPaused } from './jobStatus.ts';
import { answerWorkflowWebAccess, proposeWorkflowWebAccess } from './webAccess.ts';
import { listRoomWorkflows } from './webAccessProposals.ts';

useTestDatabase();
useGmail();
// Both starters return their own stop function, which runs when the test ends, so listeners do not
// pile up from one test to the next.
beforeEach(() => {
  onTestFinished(provideRooms());
  onTestFinished(startHooks());
});

const programId = 'orders';
const integrationId = 'google-workspace';
const actor = { kind: 'local_user', accountId: null } as const;
const GMAIL_SEARCH = `mcp_${GMAIL_CONNECTION}_gmail_search`;

const activate = () => activateProgramRoomResponsibilities(workspaceId, programId);
/**
 * The place follows the order of the plan and counts health checks too.
 */
const toolsOfJob = (place: number) => listRoomWorkflows(workspaceId, programId)[place]?.tools;
/**
 * Gives the switches of all hooks in the table, including those that are off. A job can own two
 * hooks or none, so the places are not those of the jobs.
 */
const hooksOn = () =>
  getDb()
    .select()
    .from(hooks)
    .all()
    .map(({ active }) => active);
const pause = (id: string, paused = true) =>
  setProgramRoomResponsibilityPaused(workspaceId, programId, id, paused);
/**
 * The key stays the same unless a test gives another, as the test of reviews does to start a
 * second run of one job.
 */
const claim = ({ playbookId }: { playbookId: string }, triggerKey = 'key') =>
  jobClaims.claimProgramRoomResponsibilityRun({
    workspaceId,
    playbookId,
    triggerKey,
    triggerKind: 'manual',
  });

/**
 * The account is chosen first and checked second. The same two steps also make a binding ready
 * again after it was invalidated.
 */
async function connectGmail(setup: SetupRevisionRef) {
  selectProgramRoomSetupConnection({ ...setup, integrationId, connectionId: GMAIL_CONNECTION });
  await verifyProgramRoomSetupConnection({ ...setup, integrationId });
}

it.each([
  ['Every day at 7 AM', 'operational', '0 7 * * *', 'Every day at 7:00 AM'],
  ['Every 30 minutes, all hours', 'operational', '*/30 * * * *', 'Every 30 minutes'],
  ['Daily', 'stewardship', '0 9 * * *', 'Every day at 9:00 AM'],
  ['When there is time', 'operational', '0 9 * * 1-5', 'Weekdays at 9:00 AM'],
  ['When there is time', 'stewardship', '0 9 * * 1', 'Mondays at 9:00 AM'],
] as const)('reads "%s" of a job of kind %s as %s, and says so', (words, kind, schedule, description) => {
  // Words that name no hour get nine o'clock, as "Daily" does. Words that name no rhythm fall back
  // on the kind of job: weekdays for operational work, Mondays for stewardship. The description is
  // written from the schedule, so "7 AM" comes back as "7:00 AM".
  expect(executableCadence({ mode: 'interval', description: words }, kind)).toEqual({
    mode: 'interval',
    schedule,
    description,
  });
});

it('activates again without a second row or hook', () => {
  const { jobs } = addRoomWithJobs(
    { cadence: { mode: 'event', description: '', schedule: '0 9 * * 1' } },
    { cadence: HOURLY },
    {},
  );
  const first = activate();
  pause(first[0]!.id);
  // The first job has two hooks, one for events and one for its schedule, and pausing it switches
  // both off. The hourly job keeps its one hook, and the entry without a cadence has none.
  expect(hooksOn()).toEqual([false, false, true]);
  expect(() => claim(first[0]!)).toThrow('This responsibility is paused.');
  // Activating again also resumes the job that was just paused, which the switches below confirm.
  expect(activate()).toEqual(first);
  // The lengths have to match as well, so a hook that was added twice would fail here.
  expect(getDb().select().from(hooks).all()).toMatchObject([
    { type: 'event', active: true, config: { programId, responsibilityId: first[0]!.id } },
    { type: 'schedule', active: true, config: { catchUpMissed: true } },
    { type: 'schedule', active: true, config: { cron: '0 * * * *' } },
  ]);
  expect(jobs().map(({ nextEligibleAt }) => nextEligibleAt !== null)).toEqual([true, true, false]);
});

// Resuming must not bring back the hourly times of the plan once the workflow was given its own.
it('runs at the times that its workflow was given, also once it was paused and resumed', () => {
  const { jobs } = addRoomWithJobs({ cadence: HOURLY });
  const [job] = activate();
  const cron = () => getDb().select().from(hooks).get()?.config;
  updatePlaybook({
    id: job!.playbookId,
    trigger: { type: 'schedule', enabled: true, schedule: '0 9 * * 2' },
  });
  expect(cron()).toMatchObject({ cron: '0 9 * * 2', catchUpMissed: true });
  pause(job!.id);
  pause(job!.id, false);
  expect(cron()).toMatchObject({ cron: '0 9 * * 2' });
  // The listing takes its words from the new schedule too: minute 0, hour 9, weekday 2 reads as
  // Tuesdays at nine.
  expect(jobs()[0]?.cadence.description).toBe('Tuesdays at 9:00 AM');
});

it('follows the page of its workflow: another time or name starts nothing that is paused, its switch does', () => {
  const { jobs } = addRoomWithJobs({ cadence: HOURLY });
  const id = activate()[0]!.playbookId;
  const trigger = (enabled: boolean) => ({ type: 'schedule' as const, enabled, schedule: '0 9 * * 2' });
  // Four views of one state: the job's status, its times, the switch of its hook and the switch on
  // the workflow's page. They have to agree after each step.
  const now = () => [
    jobs()[0]?.status,
    jobs()[0]?.cadence.schedule,
    hooksOn(),
    getPlaybook(id)?.trigger?.enabled,
  ];
  pause(jobs()[0]!.id);
  // As an earlier version has left it.
  getDb()
    .update(playbooks)
    .set({ trigger: { type: 'schedule', enabled: true, schedule: '0 * * * *' } })
    .run();
  showPausedJobs();
  // A new name carries no trigger, so it must not wake the paused job.
  updatePlaybook({ id, name: 'Orders' });
  expect(now()).toEqual(['paused', '0 * * * *', [false], false]);
  // The new time is kept although the job stays paused.
  updatePlaybook({ id, trigger: trigger(false) });
  expect(now()).toEqual(['paused', '0 9 * * 2', [false], false]);
  // Here the switch alone differs from the step before, and it resumes the job itself, not just
  // its hook.
  updatePlaybook({ id, trigger: trigger(true) });
  expect(now()).toEqual(['active', '0 9 * * 2', [true], true]);
  updatePlaybook({ id, trigger: trigger(false) });
  expect(now()).toEqual(['paused', '0 9 * * 2', [false], false]);
});

it('blocks a job at its next firing once the accepted setup has changed', () => {
  const { jobs } = addRoomWithJobs({ cadence: HOURLY });
  const [job] = activate();
  // The job was activated from revision 1, so moving the setup to 2 makes it outdated without
  // touching the job row.
  getDb().update(programRoomSetups).set({ currentRevision: 2 }).run();
  const reason = 'The accepted setup revision is no longer current.';
  // The claim fails, yet the block it has written must outlast the error, or the hook would go on
  // firing.
  expect(() => claim(job!)).toThrow(reason);
  // Resuming is refused with the reason stored on the job, which is why both messages are the
  // same.
  expect(() => pause(job!.id, false)).toThrow(reason);
  expect([jobs()[0]?.status, hooksOn()]).toEqual(['blocked', [false]]);
});

it('holds only the job that needs an account, for as long as that is out of order', async () => {
  // The first job needs Gmail and can do without the second source. That one is never connected
  // here and must not cause a hold.
  const { setup, jobs } = addRoomWithJobs(
    {
      cadence: HOURLY,
      sourceRequirements: [
        sourceOf(integrationId, { label: 'Gmail' }),
        sourceOf('notion', { required: false }),
      ],
    },
    { title: 'Chase bills', cadence: HOURLY },
  );
  await connectGmail(setup);
  const [reader, other] = activate();
  const held = () => jobs().map((job) => job.held && [job.held.cause, job.held.reason]);

  changeGmailConnection({ status: 'needs_reauth' });
  expect(() => claim(reader!)).toThrow('Google Workspace is signed out.');
  // The job that needs no account still gets a new run while the mailbox is signed out.
  expect(claim(other!).existingRun).toBe(false);
  expect(held()).toEqual([['connection', 'Google Workspace is signed out.'], null]);
  changeGmailConnection({ status: 'connected' });

  // The owner has put in something else, which has to be checked.
  invalidateProgramRoomSetupBindingsForConnection(GMAIL_CONNECTION);
  expect(() => claim(reader!)).toThrow('Check it again');
  // The cause is now a missing check and no longer the sign-in. The reason opens with the label
  // that the plan gives this source.
  expect(held()).toMatchObject([['missing', expect.stringMatching(/^Gmail: /)], null]);
  // A hold is not a block: both jobs stay active and their hooks stay on, so work can go on as
  // soon as the account is back.
  expect([jobs().map(({ status }) => status), hooksOn()]).toEqual([
    ['active', 'active'],
    [true, true],
  ]);
  await connectGmail(setup);
  await afterActivatedSetupBindingChange(workspaceId, setup.setupId);
  expect(held()).toEqual([null, null]);
});

it('takes up the jobs that an earlier version has blocked for an account', () => {
  const { jobs } = addRoomWithJobs({ cadence: HOURLY }, { title: 'Chase bills', cadence: HOURLY });
  activate();
  const [one, other] = listJobRows(workspaceId, programId);
  blockJob(one!, 'Responsibility readiness changed: Gmail.');
  blockJob(other!, 'The accepted setup revision is no longer current.');
  // The reason decides. A block for readiness is lifted and its hook switched on, while one for an
  // outdated setup stays.
  unblockJobsOfEarlierVersions();
  expect([jobs().map(({ status }) => status), hooksOn()]).toEqual([
    ['active', 'blocked'],
    [true, false],
  ]);
});

it('lets a repaired account revive blocked jobs and reach optional ones, but not restart a paused one', async () => {
  const optional = [sourceOf(integrationId, { required: false })];
  const { setup, jobs } = addRoomWithJobs(
    { cadence: HOURLY, sourceRequirements: optional },
    { ...HEALTH_CHECK, cadence: HOURLY },
  );
  const [paused, blocked] = activate();
  // A job whose sole account is optional can be activated without it; it just lacks the tools.
  expect(toolsOfJob(0)).not.toContain(GMAIL_SEARCH);
  pause(paused!.id);
  // The revision is moved on for one claim, to get the health check blocked, and then put back.
  // Otherwise the last claim of this test would be refused again.
  getDb().update(programRoomSetups).set({ currentRevision: 2 }).run();
  expect(() => claim(blocked!)).toThrow('no longer current');
  getDb().update(programRoomSetups).set({ currentRevision: 1 }).run();

  await connectGmail(setup);
  await afterActivatedSetupBindingChange(workspaceId, setup.setupId);
  // The change of binding revives what was blocked, but a pause is the owner's decision and stays.
  expect([jobs().map(({ status }) => status), hooksOn()]).toEqual([
    ['paused', 'active'],
    [false, true],
  ]);
  expect(toolsOfJob(0)).toContain(GMAIL_SEARCH);
  // Connecting the mailbox brings tools for reading, none that answer, send or put away mail.
  expect(toolsOfJob(0)?.join()).not.toMatch(/reply|send|archive/);
  // The refused claim used the same key, so a new run here shows that the refusal left none
  // behind.
  expect(claim(blocked!).existingRun).toBe(false);
});

it('starts no job for an account that is connected in the middle of the interview', async () => {
  const { setup, jobs } = addRoomWithJobs(HEALTH_CHECK);
  markRoomSetupInterview(workspaceId, programId, 'startedAt');
  await afterActivatedSetupBindingChange(workspaceId, setup.setupId);
  // The plan holds a health check, but rows for jobs appear with activation, which has to wait
  // while the interview is under way.
  expect(jobs()).toEqual([]);
});

it('gives web access only on the owner’s answer, to that one job', () => {
  const { jobs } = addRoomWithJobs(
    { cadence: HOURLY },
    { title: 'Chase bills', cadence: HOURLY },
    HEALTH_CHECK,
  );
  const [job, other, health] = activate();
  pause(other!.id);
  const propose = (workflow = 'Answer orders') =>
    proposeWorkflowWebAccess({ workspaceId, programId, workflow, reason: 'Prices' }).status;
  const answer = (decision: 'grant' | 'decline', responsibilityId = job!.id) =>
    answerWorkflowWebAccess({ workspaceId, programId, responsibilityId, decision });
  // An unknown name is answered with the workflows that can be chosen. The health check is not
  // among them.
  expect(() => propose('Other')).toThrow('Workflows: "Answer orders", "Chase bills".');
  expect(() => answer('grant', health!.id)).toThrow('works from room data only');
  // The entries run from left to right, each on the state that the one before has left. Once the
  // owner has declined, asking again does not open the question anew.
  expect([propose(), propose(), answer('decline').status, propose()]).toEqual([
    'proposed',
    'already_proposed',
    'declined',
    'owner_declined',
  ]);
  expect(toolsOfJob(0)).not.toContain('fetch_web');

  // The owner can still grant what was declined before.
  expect(answer('grant')).toEqual({ status: 'granted', playbookId: job!.playbookId });
  expect([propose(), propose('Chase bills')]).toEqual(['already_has_web_access', 'proposed']);
  // Answering for one job leaves the pause of the other alone. There are two switches for three
  // jobs because the health check has no cadence and so no hook.
  expect([jobs()[1]?.status, hooksOn()]).toEqual(['paused', [true, false]]);
  expect(claim(job!).existingRun).toBe(false);

  const { definitionJson } = getDb().select().from(programs).get()!;
  // Changing the plan in the room's definition alone sets it apart from the accepted setup, and a
  // grant is then refused.
  definitionJson.operationalPlan = planOf({});
  getDb().update(programs).set({ definitionJson }).run();
  expect(() => answer('grant', other!.id)).toThrow('The accepted room plan is stale.');
});

it('adds a service to a working job, and leaves all as it was when an account fails its check', async () => {
  const { setup } = addRoomWithJobs(HEALTH_CHECK, {});
  const [health, job] = activate();
  // The health check is the default here on purpose: a service asked for there has to end up with
  // the working job.
  const add = (connectionId: string, jobId = health!.id) =>
    addRoomService({ workspaceId, programId, jobId, integrationId, connectionId, actor });
  // Takes the accepted setup, the bindings and the tools together, so that a half-finished change
  // shows in at least one of them.
  const state = () => [
    acceptedSetupOf(workspaceId, programId),
    listSetupBindings(workspaceId, setup.setupId, 1),
    toolsOfJob(1),
  ];
  addAccount('dead', integrationId);
  await expect(add(GMAIL_CONNECTION, 'unknown')).rejects.toThrow('This job is not in this room.');

  const without = state();
  expect(await add('dead')).toMatchObject({
    added: false,
    ready: false,
    detail: expect.stringContaining('Enable gmail_search'),
  });
  // The failed check comes back as an answer and not as an error, and nothing of the attempt may
  // remain.
  expect(state()).toEqual(without);

  expect(await add(GMAIL_CONNECTION)).toEqual({ added: true, ready: true, jobId: job!.id });
  expect(toolsOfJob(1)).toContain(GMAIL_SEARCH);
  expect(toolsOfJob(0)).not.toContain(GMAIL_SEARCH);
  const withGmail = state();
  await add('dead');
  // The account that works must also survive a failed attempt to put another in its place.
  expect(state()).toEqual(withGmail);
  expect(claim(job!).existingRun).toBe(false);

  // A revoked account is refused outright, where the one that failed its check got an answer with
  // details.
  getDb().update(connections).set({ revoked: 1 }).where(eq(connections.id, 'dead')).run();
  await expect(add('dead')).rejects.toThrow('Choose a connected');
});

it('keeps how far the last review came over a run that reviews nothing', () => {
  const { begin, finish, needing } = addReviewingRoom();
  // The room for reviews comes without this plan, so it is put into both the setup and the
  // definition before activation.
  addSetup(planOf({}), programId);
  const { definitionJson } = getDb().select().from(programs).get()!;
  getDb()
    .update(programs)
    .set({ definitionJson: { ...definitionJson, operationalPlan: planOf({}) } })
    .run();
  const [job] = activate();
  const end = (runId: string, completedAt: string) =>
    jobClaims.settleProgramRoomResponsibilityRun(workspaceId, runId, {
      status: 'completed',
      error: null,
      completedAt,
    });
  const { runId } = claim(job!);
  // Two items are reviewed and one of them needs the owner, which makes 2 reviewed and 1 staged.
  finish(begin({ runId }), [needing('a'), itemOf('b')]);
  end(runId, '2031-01-01T09:00:00.000Z');
  // The second run ends without a review. It moves the time of the last check to January 2 but
  // must not set the counts to zero.
  end(claim(job!, 'next').runId, '2031-01-02T09:00:00.000Z');
  expect(listProgramRoomResponsibilities(workspaceId, programId)).toMatchObject([
    { coverage: { reviewed: 2, staged: 1 }, lastCheckedAt: '2031-01-02T09:00:00.000Z' },
  ]);
});

it('hands over the open cards of a job that no third teammate has', () => {
  const { agentId } = addRoomWithJobs({});
  const [job] = activate();
  setAddedCrewAgentIds(workspaceId, programId, [addAgent('otto')]);
  // The first two are open and belong to nobody or to the job's teammate, so they move. The third
  // has another owner and the fourth is completed.
  const cards = [
    {},
    { ownerAgentId: agentId },
    { ownerAgentId: 'third' },
    { status: 'completed' as const },
  ].map((card) => addCard(workspaceId, programId, card));
  // Without a condition this ties every card made so far to the job's run. The card added
  // afterwards has no such run and must stay where it is.
  getDb()
    .update(feedItems)
    .set({ runId: claim(job!).runId })
    .run();
  addCard(workspaceId, programId);
  const { from, movedCards } = handOverRoomJob({
    workspaceId,
    programId,
    jobId: job!.id,
    agentId: 'otto',
    actor,
  });
  expect([from, movedCards.toSorted()]).toEqual([agentId, cards.slice(0, 2).toSorted()]);
  // Every later firing of the job would fail.
  expect(() => removeAgentFromProgramCrew(workspaceId, programId, 'otto')).toThrow(
    /^Otto answers for ".*first\.$/,
  );
});

it('keeps a document with one room at a time', () => {
  addRoom();
  addRoom({ programId: 'bills' });
  addStandingRule(workspaceId, programId, 'Copy Dana on every quote.');
  const { id } = addKnowledgeDoc({ workspaceId, title: 'Price list', content: 'Bread 4' });
  attachRoomDoc(workspaceId, programId, id, 'context', 'upload');
  // The standing rule appears as a document of its own that cannot be detached, unlike the
  // uploaded one.
  expect(listRoomDocs(workspaceId, programId)).toMatchObject({
    instructions: [{ source: 'rules', detachable: false }],
    context: [{ docId: id, source: 'uploaded', detachable: true }],
  });
  // Another role does not help: a document is in a room once or not at all.
  expect(() => attachRoomDoc(workspaceId, programId, id, 'instruction')).toThrow(
    'already in this room’s Knowledge',
  );
  expect(() => attachRoomDoc(workspaceId, 'bills', id, 'context')).toThrow('already used by another room');
  // The search ignores outer spaces and capitals, and it shows a taken document with the room that
  // has it.
  expect(roomDocCandidates(workspaceId, 'bills', ' PRICE ')).toMatchObject([
    { status: 'other_room', otherProgramId: programId },
  ]);
  // Detaching from a room that does not have the document changes nothing and raises no error.
  expect(detachRoomDoc(workspaceId, 'bills', id)).toEqual({ detached: false });
  expect(detachRoomDoc(workspaceId, programId, id)).toEqual({ detached: true });
  expect(roomDocCandidates(workspaceId, 'bills', 'price')).toMatchObject([{ status: 'free' }]);
});
