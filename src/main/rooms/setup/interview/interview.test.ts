/*
 * Runs the setup interview of a room from its first question to its accepted settings, against a
 * test database and a model whose replies are scripted. A test queues replies, starts a turn, and
 * the tools those replies call post cards that the test then accepts, declines, completes or
 * dismisses. Replies are taken from one shared queue, so they have to be queued before the step
 * that starts a turn. Checks look at three places: the cards and requests, the saved records of
 * the room, and the last prompt the model received.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getDb, timestamp, workflowRuns, writeInstalledMap } from '#main/db/index.ts';
import {
  captureStateEntity,
  listOrganizationFacts,
  getUserProfile,
  listStateByCategory,
} from '#main/knowledge/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { generateId } from '#shared/ids.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { getProgramCharter, setProgramPaused } from '../../definitions/charter.ts';
import {
  registerProgramModule,
  type ProgramModule,
  type ProgramSearch,
  programSearch,
} from '../../definitions/programModules.ts';
import { listAllPrograms } from '../../definitions/programs.ts';
import { addAgent, addRoom, WORKSPACE } from '../../definitions/room.fixture.ts';
import { listProgramRoomAgentIds } from '../../definitions/roomAgents.ts';
import { getRoomBackground } from '../../jobs/background/view.ts';
import { listJobRows } from '../../jobs/jobRows.ts';
import { askRoom, requestReaches, useRoomRuns } from '../../requests/roomRuns.fixture.ts';
import { listProgramRoomRequests } from '../../requests/servedRequest.ts';
import { computeProgramIndex } from '../../workspace/activity/programIndex.ts';
import { readExtras } from '../../workspace/extrasRecord.ts';
import { addDocument } from '../../workspace/workspace.fixture.ts';
import { addStandingRule } from '../../workspace/standingRules.ts';
import { afterActivatedSetupBindingChange } from '../creation/activation.ts';
import { getRoomFirstUse } from '../firstUse.ts';
import { selectProgramRoomSetupConnection } from '../bindings.ts';
import { addAccount, addSetup, GMAIL_CONTRACT, planOf, sourceOf } from '../setup.fixture.ts';
import { upsertProgramSourceBinding } from '../sources.ts';
import {
  acceptRoomSetupSettings,
  listDraftedRoomJobs,
  startDraftedRoomJobs,
  startFirstSourceReview,
} from './acceptSettings.ts';
import { companyFactsWaiting, confirmCompanyFactsCard, offerCompanyFacts } from './companySetup.ts';
import {
  completeRoomSetupConnection,
  declineRoomSetupConnection,
  dismissRoomSetupItem,
  isRoomSetupAhead,
  keepRoomMaterial,
  startRoomSetup,
  submitOwnerRequest,
} from './flow.ts';
import { createRoomSetupItem, listRoomSetupItems } from './items.ts';
import { setupTools } from './setupTools.ts';
import { roomSetupInterviewState } from './state.ts';

useTestDatabase();

/**
 * Lays the given search functions over the defaults, so a test states just what matters to it. The
 * result goes to onTestFinished, which keeps one test's search from reaching the next.
 */
const registerSearch = (search: Partial<ProgramSearch>) =>
  registerProgramModule({ programId: 'rfp', search: { ...programSearch(), ...search } });
const { models } = useRoomRuns();
// The scripted replies call these tools by name, so they must be in place before each test begins.
beforeEach(() => setupTools.forEach((tool: ToolDefinition) => useTool(tool)));

/**
 * One reply with one tool call. Spreading the `calls` of two such replies into one gives a reply
 * that makes both calls at once, as the first test does.
 */
const call = (name: string, input: Record<string, unknown> = {}) => ({ calls: [{ name, input }] });
/**
 * A closing text after a tool call makes the model be asked once more, and that later request
 * carries what the tool answered.
 */
const WORDS = 'Over to you.';
/**
 * Requests without tools are passed over, so a side job such as summing up a profile doesn't hide
 * the turn under test. The body is JSON text, so quotes and line breaks from the prompt appear
 * escaped in it.
 */
const sent = (): string => JSON.stringify(models.requests.findLast(({ tools }) => tools.length > 0)?.body);

/**
 * Options that are passed replace the default as a whole: `interview({})` gives a room without the
 * Gmail contract. The returned helpers are all bound to the one room made here.
 */
function interview(
  options: Parameters<typeof addRoom>[0] = { definition: { workContract: GMAIL_CONTRACT } },
) {
  const room = addRoom(options);
  // Workspace first, then program: spread, it fills the first two arguments of most room
  // functions.
  const key = [room.workspaceId, room.programId] as const;
  /** The lead answers so in the turn that `begin` starts. Answers the turn's newest card. */
  async function turn(begin: () => string | null, ...replies: (ReturnType<typeof call> | string)[]) {
    // Queued before `begin()` runs below, because that call may already set the model to work.
    for (const reply of replies) models.reply(reply);
    const { setupItems = [] } = await requestReaches(room, { id: begin() ?? '' });
    // A turn that ends in plain words posts no card, so this is undefined at runtime despite the
    // `!`. Tests with such turns ignore the result.
    return setupItems.at(-1)!;
  }
  // Submits as a conversation, yet the request that comes back can be of kind 'setup' while the
  // interview runs. Each call gets a fresh id unless the test passes one to repeat an earlier
  // submission.
  const write = (objective: string, clientRequestId = generateId()) =>
    submitOwnerRequest({
      workspaceId: key[0],
      programId: key[1],
      kind: 'conversation',
      objective,
      clientRequestId,
    }).request;
  // Adds the account and also binds it as the verified primary inbox. Before this, completing the
  // Gmail card throws, and so does accepting checks.
  function connect() {
    addAccount('mail', 'google-workspace', { name: 'Shop mail' });
    upsertProgramSourceBinding({
      ...room,
      sourceKey: 'primary-inbox',
      connectionId: 'mail',
      integrationId: 'google-workspace',
      verifiedAt: timestamp(),
    });
  }
  const open = (...replies: (ReturnType<typeof call> | string)[]) =>
    turn(() => startRoomSetup(...key).requestId, ...replies);
  return { room, key, turn, write, connect, open };
}

it('asks, connects, saves what the owner accepts and starts the first review', async () => {
  const { room, key, turn, write, connect, open } = interview();
  addAgent('otto');
  addStandingRule(...key, 'Copy Dana.');
  const question = await open(
    {
      calls: [
        ...call('ask_setup_question', { question: 'What first?', options: ['Orders'], multiple: true }).calls,
        ...call('ask_setup_question', { question: 'And then?' }).calls,
      ],
    },
    WORDS,
  );
  // The first of the two questions is the newest card, so the second posted none; its refusal is
  // looked for in the prompt below. toEqual also shows that `multiple` is not kept in this
  // payload.
  expect(question.payload).toEqual({ question: 'What first?', options: ['Orders'] });
  expect(sent()).toContain('- source: open (Gmail) — no account is connected yet');
  expect(sent()).toContain('You already asked a question this turn.');
  // Starting again while the interview is open must not add a second request or run.
  startRoomSetup(...key);
  expect(listProgramRoomRequests(...key)).toHaveLength(1);
  expect(getDb().select().from(workflowRuns).all()).toMatchObject([{ taskTitle: 'Setup of Orders' }]);

  // Kept so that the same answer can be submitted again at the end of the test.
  const answerId = generateId();
  const connection = await turn(
    () => write('Orders', answerId).id,
    call('request_room_connection', { reason: 'Orders come by mail.' }),
  );
  // Writing an answer in the room closes the open question; the second entry is the connection
  // card this turn posted.
  expect(listRoomSetupItems(room.workspaceId, room.roomId).map(({ state }) => state)).toEqual([
    'answered',
    'open',
  ]);
  // The failed attempt must leave the card open, since the same card is completed after
  // `connect()`.
  expect(() => completeRoomSetupConnection(...key, connection.id)).toThrow('Gmail is not connected yet.');
  connect();
  // Called twice on purpose: first to begin the next turn, later to show that a repeat returns the
  // same request.
  const complete = () => completeRoomSetupConnection(...key, connection.id).continued;
  // 'copy dana. ' differs from the standing rule just in case and a trailing space, and 'nobody'
  // is no agent. After acceptance there are therefore two rules, not three, and otto is the one
  // newcomer to the crew.
  const proposal = {
    goal: 'Answer every order.',
    rules: ['copy dana. ', 'Be brief.'],
    crewAdd: ['otto', 'nobody'],
    firstPass: true,
  };
  const settings = await turn(
    complete,
    call('propose_room_settings', { ...proposal, checks: { mode: 'off', dailyAt: null } }),
    WORDS,
  );
  const event = listProgramRoomRequests(...key).at(-1);
  expect(event).toMatchObject({ id: complete(), objective: 'Gmail connected: Shop mail.' });
  // Declining a completed card must fail without marking the source as declined. The goal checked
  // below is still unsaved too, because a proposal changes nothing until the owner accepts it.
  expect(() => declineRoomSetupConnection(...key, connection.id)).toThrow('This card was already answered.');
  expect(getRoomFirstUse(...key).sourceDeclined).toBe(false);
  expect(getProgramCharter(...key).goalText).toBe('');

  // Meant for the first review, which the acceptance itself starts.
  models.reply('Nothing to review.');
  const accepted = await acceptRoomSetupSettings(...key, settings.id);
  expect(accepted).toMatchObject({
    completed: true,
    closingRequestId: null,
    firstReviewRequestId: expect.any(String),
  });
  // Asking for the first review again gives back the one already begun instead of a second.
  expect(startFirstSourceReview(...key)).toBe(accepted.firstReviewRequestId);
  await requestReaches(room, { id: accepted.firstReviewRequestId ?? '' });
  expect(getProgramCharter(...key).goalText).toBe('Answer every order.');
  expect(readExtras(...key).standingRules.map(({ text }) => text)).toEqual(['Copy Dana.', 'Be brief.']);
  expect(listProgramRoomAgentIds(...key)).toEqual(['penny', 'otto']);
  await expect(acceptRoomSetupSettings(...key, settings.id)).rejects.toThrow(
    'This card was already answered.',
  );
  // A repeated client id leads back to the setup request it first made, although the interview is
  // over by now. The new message below gets a fresh id and is an ordinary conversation.
  expect(write('Orders', answerId).kind).toBe('setup');
  models.reply('You are welcome.');
  expect((await requestReaches(room, write('Thanks'))).kind).toBe('conversation');
});

it('leaves the first check to a program that checks its source itself', async () => {
  const { key, connect, open } = interview();
  connect();
  // Stands for a program with its own way of checking: it reports a run without a note or an
  // error.
  const runCycle = vi.fn<ProgramModule['runCycle']>(async () => ({ ran: true, note: null, counts: {} }));
  const roomContext = () => ({ block: 'Reading 12 emails.', addTools: [], removeTools: [] });
  const module: Partial<ProgramModule> = { programId: key[1], tools: [], roomContext, runCycle };
  onTestFinished(registerProgramModule(module as ProgramModule));
  const settings = await open(call('propose_room_settings', { goal: 'Answer every order.' }));
  // Acceptance opens a closing turn here, and this is the model's answer in it.
  models.reply('I am reading your mail.');
  const { closingRequestId } = await acceptRoomSetupSettings(...key, settings.id);
  // The check is started by the acceptance, once, and counts as a manual run.
  expect(runCycle).toHaveBeenCalledExactlyOnceWith({ workspaceId: key[0], trigger: 'manual' });
  const told = await requestReaches(
    { workspaceId: key[0], programId: key[1] },
    { id: closingRequestId ?? '' },
  );
  expect(told.objective).toBe('Setup saved. First check started.');
  // The two requests are the opening and the closing turn, so no separate first review was
  // requested beside the program's own check.
  expect(listProgramRoomRequests(...key).map(({ kind }) => kind)).toEqual(['setup', 'setup']);
});

it('finishes without a declined source, and posts no card in its closing turn', async () => {
  const { key, turn, open } = interview();
  const connection = await open(call('request_room_connection', { reason: 'For the orders.' }));
  const settings = await turn(
    () => declineRoomSetupConnection(...key, connection.id).continued,
    call('propose_room_settings', {
      goal: 'Answer.',
      firstPass: true,
      checks: { mode: 'interval', intervalMinutes: '30' },
    }),
    WORDS,
  );
  expect(sent()).toContain('declined for now (Gmail)');
  // The proposal asked for a first pass and for checks every 30 minutes, but both depend on the
  // source that was just declined. The card keeps the goal alone.
  expect(settings.payload).toEqual({ purpose: 'initial', goal: 'Answer.' });
  // The closing turn first tries to post another question, then ends in words. The try must leave
  // no card and no error on the request.
  for (const reply of [call('ask_setup_question', { question: 'More?' }), 'All set.']) models.reply(reply);
  // Asking for the first pass at acceptance doesn't bring it back: the objective below is the
  // plain 'Setup saved.', with no check started.
  const { closingRequestId } = await acceptRoomSetupSettings(...key, settings.id, { firstPass: true });
  const closing = await requestReaches(
    { workspaceId: key[0], programId: key[1] },
    { id: closingRequestId ?? '' },
  );
  expect([closing.objective, closing.setupItems]).toEqual(['Setup saved.', undefined]);
  expect(closing.error).toBeNull();
  expect(sent()).toContain('Setup is finished: post no more setup cards.');
});

it('still proposes what the owner wrote before he accepted the older card', async () => {
  const { room, key, write, connect, open } = interview();
  connect();
  const settings = await open(
    call('propose_room_settings', { goal: 'Late orders first.', firstPass: false }),
  );
  // Holds back the model's reply until the older card is accepted, so the new proposal is made
  // from a turn that began before the acceptance.
  const accepted = Promise.withResolvers<void>();
  models.reply({ pause: accepted.promise }, call('propose_room_settings', { goal: 'Broken orders first.' }));
  models.reply('All set.');
  const request = write('No, broken ones first');
  // Waits until the model has been asked with the owner's words. Accepting sooner could come
  // before the turn and would not test the overlap.
  await vi.waitFor(() => expect(sent()).toContain('No, broken ones first'));
  await acceptRoomSetupSettings(...key, settings.id);
  accepted.resolve();
  const { setupItems = [] } = await requestReaches(room, request);
  // The proposal is measured against what is saved when the tool runs, not when the turn began. So
  // it is a change, and its previous goal is the one accepted a moment ago.
  expect(setupItems).toMatchObject([
    {
      state: 'open',
      payload: {
        purpose: 'change',
        goal: 'Broken orders first.',
        previous: { goal: 'Late orders first.' },
      },
    },
  ]);
});

it('saves nothing from a card that is replaced, belongs to another room or needs a missing source', async () => {
  const { room, key, connect } = interview();
  // Writes the card straight to the store, without a model turn, so that two cards of the same
  // kind can follow each other at once.
  const post = () =>
    createRoomSetupItem({
      ...room,
      runId: 'run',
      kind: 'settings',
      payload: { purpose: 'change', goal: 'Answer.', checks: { mode: 'daily', dailyAt: '07:30' } },
    }).id;
  const [first, second] = [post(), post()];
  const other = addRoom({ programId: 'bills' });
  // Each of the three refusals has to leave the second card open and the settings untouched,
  // because that card is accepted further down once Gmail is connected.
  await expect(acceptRoomSetupSettings(...key, first)).rejects.toThrow(
    'A newer proposal replaced this card.',
  );
  await expect(acceptRoomSetupSettings(other.workspaceId, other.programId, second)).rejects.toThrow(
    'no longer available',
  );
  await expect(acceptRoomSetupSettings(...key, second)).rejects.toThrow('Checks need Gmail connected first.');
  expect(getProgramCharter(...key).goalText).toBe('');
  connect();
  expect(await acceptRoomSetupSettings(...key, second)).toMatchObject({
    completed: false,
    closingRequestId: null,
  });
  // A daily check is kept as an interval of 24 × 60 = 1440 minutes together with its time of day.
  expect(getRoomBackground(...key)).toMatchObject({
    enabled: true,
    intervalMinutes: 1440,
    dailyAt: '07:30',
    scopeChanged: false,
  });
});

it('does not interview a paused room yet, and a room in use never', async () => {
  // Whoever looks for mail there may ask before the room is made.
  expect(isRoomSetupAhead(WORKSPACE, INBOX_PROGRAM_ID)).toBe(true);
  const { room, key } = interview({});
  expect(isRoomSetupAhead(...key)).toBe(true);
  // A pause just postpones the interview: starting is refused while it lasts, and the room isn't
  // counted as set up.
  setProgramPaused(...key, true);
  expect(startRoomSetup(...key).active).toBe(false);
  setProgramPaused(...key, false);
  models.reply('Two.');
  // An ordinary request answered in the room is what puts it in use. From then on the interview
  // counts as completed although it was never started.
  await requestReaches(room, askRoom(room, 'How many orders?'));
  expect(isRoomSetupAhead(...key)).toBe(false);
  expect(startRoomSetup(...key)).toEqual({ active: false, requestId: null });
  expect(roomSetupInterviewState(...key)).toMatchObject({ started: false, completed: true });
});

it('leaves the drafted jobs to the owner when they end it early', async () => {
  const operationalPlan = planOf({ title: 'Chase orders' });
  const { key, turn, write, open } = interview({ definition: { operationalPlan } });
  const { setupId } = addSetup(operationalPlan, key[1]);
  await open(WORDS);
  expect(listJobRows(...key)).toEqual([]);
  expect(computeProgramIndex(key[0], listAllPrograms(key[0]))[key[1]]?.state).toBe('setup');
  // While the interview runs, the drafted jobs are not offered for starting; they appear in this
  // list once it has ended.
  expect(listDraftedRoomJobs(...key)).toEqual([]);
  // The owner's words alone end nothing here; the interview ends through the tool the lead calls
  // in reply.
  await turn(() => write('Stop this').id, call('end_room_setup'), WORDS);
  // An account that comes up later is no acceptance either.
  await afterActivatedSetupBindingChange(key[0], setupId);
  expect(listJobRows(...key)).toEqual([]);
  expect(listDraftedRoomJobs(...key)).toMatchObject([{ title: 'Chase orders' }]);

  // This is the owner's explicit start: the draft becomes an active job and leaves the list of
  // drafts.
  await startDraftedRoomJobs(...key);
  expect(listJobRows(...key)).toMatchObject([{ title: 'Chase orders', status: 'active' }]);
  expect(listDraftedRoomJobs(...key)).toEqual([]);
  // The first check runs in the background after the start has returned, so the test waits for it
  // before it ends.
  await vi.waitFor(() => expect(listJobRows(...key)[0]?.lastCheckedAt).not.toBeNull());
});

it('lets the owner move a job to other days, before it has begun and after', async () => {
  // Cron order is minute, hour, day of month, month, weekday: '0 8 * * 1' is 8:00 on Mondays.
  const monday = { mode: 'interval' as const, description: 'Mondays at 8:00 AM', schedule: '0 8 * * 1' };
  const operationalPlan = planOf({ title: 'Chase orders', cadence: monday });
  const { key, turn, write, open } = interview({ definition: { operationalPlan } });
  addSetup(operationalPlan, key[1]);
  // The job is named in lower case on purpose; it must still be matched to 'Chase orders'.
  const move = (when: string) => call('propose_room_settings', { jobTimes: [{ job: 'chase orders', when }] });
  const times = () => listJobRows(...key).map(({ planJson }) => planJson);

  const settings = await open(move('Tuesdays at 9'));
  // The owner's loose wording is turned into a full description, and the card shows the old time
  // next to it.
  expect(settings.payload).toMatchObject({
    responsibilities: [{ cadence: 'Tuesdays at 9:00 AM', before: 'Mondays at 8:00 AM' }],
  });
  await acceptRoomSetupSettings(...key, settings.id);
  // 'Tuesdays at 9' has become minute 0, hour 9, weekday 2 in the plan of the job that acceptance
  // created.
  expect(times()).toMatchObject([{ cadence: { schedule: '0 9 * * 2' } }]);
  await vi.waitFor(() => expect(listJobRows(...key)[0]?.lastCheckedAt).not.toBeNull());

  // By now the job exists, so the same kind of card has to alter its stored plan. Friday noon
  // gives '0 12 * * 5', still on a single job.
  const change = await turn(() => write('Make it Friday noon').id, move('Fridays at 12:00'));
  expect(sent()).toContain('- Chase orders — Tuesdays at 9:00 AM');
  await acceptRoomSetupSettings(...key, change.id);
  expect(times()).toMatchObject([{ cadence: { schedule: '0 12 * * 5' } }]);
});

it('keeps accepted jobs in sight while an account is missing, and starts all of them or none', async () => {
  // Notion is asked for by the second job alone, yet its absence holds back both.
  const operationalPlan = planOf(
    { title: 'Chase orders' },
    { title: 'Note prices', sourceRequirements: [sourceOf('notion', { label: 'Notion' })] },
  );
  const { key, turn, open } = interview({ definition: { operationalPlan } });
  const setup = addSetup(operationalPlan, key[1]);
  const connection = await open(call('request_room_connection', { reason: 'For the prices.' }));
  const settings = await turn(
    () => declineRoomSetupConnection(...key, connection.id).continued,
    call('propose_room_settings', { goal: 'Answer.' }),
  );
  const missing = 'Notion is not ready yet. Connect Notion first.';
  // Acceptance still resolves and reports the missing account as `activationError`, while starting
  // the drafts directly rejects with the same words. Either way no job row is left behind.
  expect(await acceptRoomSetupSettings(...key, settings.id)).toMatchObject({ activationError: missing });
  await expect(startDraftedRoomJobs(...key)).rejects.toThrow(missing);
  expect(listJobRows(...key)).toEqual([]);
  expect(listDraftedRoomJobs(...key)).toMatchObject([{ title: 'Chase orders' }, { title: 'Note prices' }]);

  const connectionId = addAccount('notes', 'notion');
  // Adding the account is followed by choosing it for this setup; after that both jobs start
  // together.
  selectProgramRoomSetupConnection({ ...setup, integrationId: 'notion', connectionId });
  await startDraftedRoomJobs(...key);
  expect(listJobRows(...key).map(({ status }) => status)).toEqual(['active', 'active']);
  expect(listDraftedRoomJobs(...key)).toEqual([]);
  await vi.waitFor(() => expect(listJobRows(...key).every((job) => job.lastCheckedAt)).toBe(true), 15_000);
});

it('asks for the file that accepted jobs wait for, and starts them with it', async () => {
  // Material kept in the room instead of an account, hence no integration id: there is nothing to
  // connect, just a file to add.
  const file = {
    ...sourceOf('files', { label: 'Price lists' }),
    kind: 'room_material' as const,
    integrationId: null,
  };
  const operationalPlan = planOf({ title: 'Compare prices', sourceRequirements: [file] });
  const { room, key, open } = interview({ definition: { operationalPlan } });
  addSetup(operationalPlan, key[1]);
  const settings = await open(call('propose_room_settings', { goal: 'Pay less.' }));
  // Acceptance finds the work waiting for its file and opens a turn in which the lead asks for it.
  // This is that turn's reply.
  models.reply('Please add the price lists to a message here.');
  await acceptRoomSetupSettings(...key, settings.id);
  const asked = listProgramRoomRequests(...key).at(-1);
  expect(asked?.objective).toBe('Settings saved. The work waits for the source.');
  await requestReaches(room, { id: asked?.id ?? '' });
  expect(sent()).toContain('open (Price lists) — Price lists: no account but a file.');
  expect(listJobRows(...key)).toEqual([]);

  models.reply('Thanks, I begin.');
  // Keeping the document is enough to start the accepted jobs; the owner doesn't accept anything a
  // second time.
  keepRoomMaterial(...key, addDocument('prices').id);
  await vi.waitFor(() => expect(listJobRows(...key)[0]?.lastCheckedAt).toBeTruthy(), 15_000);
});

it('ends when the owner stops it, and later takes changes on a card', async () => {
  const { key, turn, write, open } = interview({});
  await open(call('propose_room_settings', { goal: 'Answer.' }));
  // Ending the interview also withdraws the settings card that was still open, which is why the
  // state shows no open settings item.
  await turn(() => write('Stop this').id, call('end_room_setup'), WORDS);
  expect(roomSetupInterviewState(...key)).toMatchObject({
    active: false,
    skipped: true,
    openSettingsItemId: null,
  });
  // A skipped interview doesn't close the way to settings: a later message can still lead to a
  // card, and accepting it saves the goal.
  const first = await turn(
    () => write('Aim at answers').id,
    call('propose_room_settings', { goal: 'Answer fast.' }),
  );
  await acceptRoomSetupSettings(...key, first.id);
  const second = await turn(
    () => write('Faster').id,
    call('propose_room_settings', { goal: 'Answer today.' }),
  );
  expect(second.payload).toEqual({
    purpose: 'change',
    goal: 'Answer today.',
    previous: { goal: 'Answer fast.' },
  });
  // A dismissed card changes nothing, so the goal accepted before it stays.
  dismissRoomSetupItem(...key, second.id);
  expect(getProgramCharter(...key).goalText).toBe('Answer fast.');
});

it('makes official in the room for bids only what the owner confirms', async () => {
  const { room, key, turn, write, open } = interview({ programId: 'rfp' });
  const { workspaceId } = room;
  // Both products are captured as unconfirmed candidates, but just the first id is kept.
  // 'Tombstones' is thus a fact the owner never confirms.
  const [signs] = ['Street signs', 'Tombstones'].map(
    (name) =>
      captureStateEntity({
        workspaceId,
        type: 'product',
        name,
        authority: 'observed',
        asCandidate: true,
      }).entityId,
  );
  const facts = await open(call('propose_company_facts', { readKnowledge: false }));
  // The list holds one real id twice and one unknown id, which must count as a single
  // confirmation. The second call finds the fact confirmed and the profile unchanged, so it
  // reports 0 and false.
  const confirm = () =>
    confirmCompanyFactsCard({
      ...room,
      itemId: facts.id,
      entityIds: [signs!, signs!, 'unknown'],
      profile: 'We make signs.',
    });
  expect([confirm(), confirm()]).toEqual([
    { confirmed: 1, profileSaved: true },
    { confirmed: 0, profileSaved: false },
  ]);
  expect(getUserProfile(workspaceId)?.profileText).toBe('We make signs.');
  // A saved profile is summed up by a model, which must not take the next turn's reply.
  await vi.waitFor(() => expect(models.requests.at(-1)?.prompt).toContain('We make signs.'), 15_000);

  // 'huge' is no accepted deal band. The model is told to use the listed values, while the
  // certification beside it still reaches the card.
  const company = { certifications: ['HUBZone'], dealBands: ['huge'] };
  const settings = await turn(() => write('HUBZone').id, call('propose_room_settings', { company }), WORDS);
  expect(sent()).toContain('The card is shown with 2 facts waiting. No knowledge documents to read.');
  // Just the confirmed product stands on this line: the line break follows it directly. The
  // backslashes are doubled because the body is searched as JSON text.
  expect(sent()).toContain('- what you sell: \\"Street signs\\"\\n');
  expect(sent()).toContain('company.dealBands. Use the values');
  await acceptRoomSetupSettings(...key, settings.id);
  expect(listStateByCategory(workspaceId, 'certifications').state).toMatchObject([
    { name: 'Holds the HUBZone certification', authority: 'user_confirmed' },
  ]);

  // One search of two has begun, so the first work is under way.
  writeInstalledMap(key[0], {
    'sled-rfp': {
      packId: 'sled-rfp',
      installedAt: timestamp(),
      landingPlaybookId: null,
      createdEntityIds: { agentIds: [], playbookIds: [], guidelineIds: [], connectionIds: [], sourceIds: [] },
    },
  });
  // Start reports one run and one error together. Since a run did begin, the acceptance passes on
  // its id and gives no error.
  onTestFinished(registerSearch({ start: async () => ({ runIds: ['scan'], error: 'A source is down.' }) }));
  const payload = { purpose: 'change', firstPass: true } as const;
  const scan = createRoomSetupItem({ ...room, runId: 'run', kind: 'settings', payload });
  expect(await acceptRoomSetupSettings(...key, scan.id)).toMatchObject({
    firstScanRunIds: ['scan'],
    firstScanError: null,
  });
});

it('offers what the owner says of the company where they have said it', async () => {
  const { room } = interview({ programId: 'rfp' });
  const { workspaceId } = room;
  const quote = 'our license is TX-77';
  // This reply is the facts found in the owner's message, as JSON text rather than a tool call.
  // Its quote is a literal part of that message.
  models.reply(JSON.stringify({ facts: [{ category: 'other', label: 'License', value: 'TX-77', quote }] }));
  await offerCompanyFacts({ ...room, runId: 'run' }, `Draft it, ${quote}`);
  // The run id given above ties the card to its run and is used here to find it.
  const card = listRoomSetupItems(workspaceId, room.roomId, ['run'])[0]!;
  const { candidates } = companyFactsWaiting(workspaceId);
  expect(candidates).toMatchObject([{ name: 'License: TX-77' }]);
  confirmCompanyFactsCard({ ...room, itemId: card.id, entityIds: candidates.map(({ id }) => id) });
  // The label 'License' becomes the key 'license', and the value is stored without the label that
  // stood before it in the candidate's name.
  expect(listOrganizationFacts(workspaceId)).toMatchObject([{ factKey: 'license', value: 'TX-77' }]);
});

it('promises a first search for bids only once it is known what the company sells', async () => {
  // The search itself is reported as ready, so the one thing that can hold back the first search
  // here is not knowing what the company sells.
  onTestFinished(registerSearch({ health: () => ({ searchable: true, blockedReason: null }) }));
  const { turn, write, open } = interview({ programId: 'rfp' });
  const early = await open(call('propose_room_settings', { goal: 'Win bids.', firstPass: true }), WORDS);
  expect(early.payload).toEqual({ purpose: 'initial', goal: 'Win bids.' });
  expect(sent()).toContain('it needs to know what they sell');
  const company = { products: 'Signs for towns and parks' };
  const settings = await turn(
    () => write('We make signs').id,
    call('propose_room_settings', { company, firstPass: true }),
  );
  // Naming the products in the same proposal is enough: the first pass stays on the card although
  // the products aren't saved yet.
  expect(settings.payload).toMatchObject({ company, firstPass: true });
});

it('finishes with the source when the settings were accepted first', async () => {
  const { key, turn, write, connect, open } = interview();
  const connection = await open(call('request_room_connection', { reason: 'For the orders.' }));
  const settings = await turn(() => write('Later').id, call('propose_room_settings', { goal: 'Answer.' }));
  // The connection card is still open, so accepting the settings saves them without finishing the
  // interview or opening a closing turn.
  expect(await acceptRoomSetupSettings(...key, settings.id)).toMatchObject({
    completed: false,
    closingRequestId: null,
  });
  connect();
  // With the settings already accepted, completing the connection is the last step, and the turn
  // it starts tells the lead that setup is over.
  await turn(() => completeRoomSetupConnection(...key, connection.id).continued, WORDS);
  expect(roomSetupInterviewState(...key).completed).toBe(true);
  expect(sent()).toContain('Setup is over');
});
