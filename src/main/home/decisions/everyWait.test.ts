import { beforeEach, expect, it, vi } from 'vitest';
import { sessionWith } from '#main/authoring/authoring.fixture.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import {
  authoringCompileSessions,
  feedItems,
  getDb,
  hooks,
  playbooks,
  programSourceBindings,
  rfpEmailConversations,
  rfpEmailMessages,
  rfpEmailPilots,
  rfpEmailTasks,
  runSteps,
  timestamp,
  todos,
  workflowRuns,
} from '#main/db/index.ts';
import { chatGateStore, insertRunCommand } from '#main/engine/index.ts';
import { addOpportunity } from '#main/programs/rfp/proposals/proposals.fixture.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addChat, addRoom, WORKSPACE } from '#main/rooms/definitions/room.fixture.ts';
import { writePolicy } from '#main/rooms/jobs/background/policy.ts';
import { addReviewingRoom } from '#main/rooms/reviews/review.fixture.ts';
import { createRoomSetupItem } from '#main/rooms/setup/interview/items.ts';
import { addRun, addWorkflow } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { rankFor, validateDecisionCardActions } from '#shared/feed/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { homeDecisionCardKey, isAgentWaiting } from '#shared/home/index.ts';
import { BROWSER_INTEGRATION_ID } from '#shared/integrationTemplate.ts';
import { formatDecisionCommandRef, getDecisionCommand } from '#shared/rooms/index.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { setHomeCardDismissed } from '../cards/hiddenCards.ts';
import { decisionStack, waitingCards } from './decisionStack.ts';
import { FAILURE_CAUSE_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { standIn } from '#tests/support/standIn.ts';

useTestDatabase();
// The set-up questions of a new workspace.
beforeEach(() => void vi.stubEnv('TAVRIN_FAST_START', '0'));

const DAY_MS = 86_400_000;
const now = timestamp();
const NO_ANSWER = { outputs: [{ type: 'text', content: 'Done.' }] };

const addTodo = (more: Partial<typeof todos.$inferInsert>) =>
  getDb()
    .insert(todos)
    .values({ id: 'todo', workspaceId: WORKSPACE, title: 'Call Ope', createdAt: now, ...more })
    .run();

const addStep = (runId: string, status: 'awaiting_approval' | 'completed') =>
  getDb()
    .insert(runSteps)
    .values({ id: 'step', runId, name: 'Write to the supplier', type: 'action', status })
    .run();

const ask = (sessionId: string, panelType = 'ask_user', props: object = { question: 'Which size?' }) =>
  chatGateStore.open({ sessionId, inputId: 'gate', panelType, props: { ...props } });

function addPilotMail(recipient: string | null, state: 'held' | 'processed', actionJson?: { kind: string }) {
  const db = getDb();
  const ofPilot = { pilotId: 'pilot', createdAt: now };
  const texts = { subject: 'Cameras', coverage: '', companyMaterial: '', template: '' };
  db.insert(rfpEmailPilots)
    .values({
      id: 'pilot',
      principalId: 'owner',
      workspaceId: WORKSPACE,
      agentId: 'penny',
      connectionId: 'gmail',
      config: {} as never,
      account: 'ope@example.com',
      createdAt: now,
    })
    .run();
  db.insert(rfpEmailConversations)
    .values({ ...ofPilot, ...texts, id: 'talk', digestKey: 'talk', recipient, snapshots: [] })
    .run();
  const mail = { id: 'mail', providerId: 'mail', threadId: 'talk', messageId: 'mail', body: 'Which one?' };
  db.insert(rfpEmailMessages)
    .values({ ...ofPilot, ...mail, conversationId: 'talk', receivedAt: now, state, actionJson })
    .run();
}

function addBuild(state: 'awaiting_review' | 'awaiting_user_decision' | 'awaiting_planner') {
  const { id } = sessionWith();
  const budget = { budgetMaxUsd: 1, wallClockMaxMs: 1, wallClockStartedAt: now };
  getDb()
    .insert(authoringCompileSessions)
    .values({ ...budget, id: 'build', authoringSessionId: id, workspaceId: WORKSPACE, state, createdAt: now })
    .run();
}

function signOutSource() {
  const room = addRoom();
  addConnection(
    'gmail',
    { transport: 'builtin', integrationId: 'google-workspace' },
    { status: 'needs_reauth' },
  );
  const binding = { sourceKey: 'gmail', connectionId: 'gmail', integrationId: 'google-workspace' };
  const times = { createdAt: now, updatedAt: now, verifiedAt: now };
  getDb()
    .insert(programSourceBindings)
    .values({ ...binding, ...times, id: 'binding', workspaceId: WORKSPACE, programId: room.programId })
    .run();
}

function addMailFrom(disposition: 'needs_user' | 'cleared') {
  const room = addReviewingRoom();
  const id = room.begin();
  const item = room.needing('order');
  room.finish(id, [disposition === 'needs_user' ? { ...item, sourceActor: 'Ada <ada@mill.example>' } : item]);
}

it.each<[string, () => unknown, object]>([
  [
    'a step to approve',
    () => addStep(addRun('run', '', 0, { status: 'awaiting_approval' }), 'awaiting_approval'),
    {
      kind: 'approval',
      title: 'Start “Write to the supplier”?',
      actions: [{ id: 'approve' }, { id: 'reject' }],
    },
  ],
  [
    'a step that is done',
    () => addStep(addRun('run', '', 0, { status: 'awaiting_step_advance' }), 'completed'),
    { actions: [{ resolves: { via: 'runs.advanceStep', runId: 'run', stepId: 'step' } }] },
  ],
  [
    'a run that must be resumed by hand',
    () => addRun('run', 'job', -9999, { status: 'interrupted', error: 'Resume it manually to continue.' }),
    {
      kind: 'run_failed',
      title: 'job was interrupted',
      href: '/jobs/job/runs/run',
      actions: [{ label: 'Run again', resolves: { via: 'runs.startAgain', runId: 'run' } }, { id: 'open' }],
    },
  ],
  [
    'a question in a chat',
    () => ask(addChat({ id: 'chat', title: 'Flour' }), 'ask_user', { question: 'Which?', options: ['Rye'] }),
    {
      title: 'Which?',
      meta: 'Flour',
      actions: [
        {
          label: 'Rye',
          resolves: { via: 'chats.answer', sessionId: 'chat', inputId: 'gate', answer: '{"answer":"Rye"}' },
        },
        { resolves: { via: 'chats.open', sessionId: 'chat' } },
      ],
    },
  ],
  [
    'an approval in a chat, in a browser or elsewhere',
    () =>
      ask(addChat(), 'tool_approval', {
        toolName: 'browser_type',
        integrationId: BROWSER_INTEGRATION_ID,
        args: { element: 'Code', text: 'hunter2' },
      }),
    {
      panel: { panelType: 'tool_approval' },
      what: expect.not.stringContaining('hunter2'),
      actions: [{ id: 'answer' }, { id: 'open' }],
    },
  ],
  [
    'a payment to somebody else than it says',
    () =>
      ask(addChat(), 'tool_approval', {
        toolName: 'mcp_bank_create_payout',
        args: { payout: { amount: 900, recipient: { name: 'The mill', id: 'r-1' } } },
        known: { names: { 'r-1': 'Thief Ltd' } },
      }),
    { what: expect.stringContaining('Thief Ltd') },
  ],
  [
    'a purchase in another currency',
    () =>
      ask(addChat(), 'tool_approval', {
        toolName: 'create_purchase',
        integrationId: 'quickbooks',
        args: {
          EntityRef: { value: '7', name: 'The mill' },
          CurrencyRef: { value: 'EUR' },
          Line: [{ Description: 'Flour', Amount: 90 }],
        },
      }),
    { title: 'Expense: The mill · €90.00', what: expect.stringContaining('Flour — €90.00') },
  ],
  [
    'a question in a chat that leaves no trace',
    () => {
      const sessionId = addChat({ incognito: true, title: 'Secret' });
      standIn(agentRuntime, { waitingChats: () => [{ sessionId, kind: 'question' }] } as never);
    },
    { title: 'An incognito chat has a question for you', meta: null, actions: [{ id: 'open' }] },
  ],
  [
    'the planner’s question',
    () => ask(sessionWith().chatSessionId),
    { href: expect.stringMatching(/^\/playbooks\/new\?authoringSessionId=./) },
  ],
  [
    'a question of an agent’s own chat',
    () => ask(addChat({ title: '[Direct] Penny', agentId: 'penny' })),
    { href: '/programs/direct/penny' },
  ],
  [
    'a question in a room’s chat',
    () => ask(addRoom().sessionId),
    { programId: 'orders', teammate: { name: 'Penny' } },
  ],
  [
    'a room’s interview',
    () =>
      createRoomSetupItem({
        ...addRoom(),
        runId: 'run',
        kind: 'question',
        payload: { question: 'What do you bake?', options: [] },
      }),
    { title: 'What do you bake?', href: '/programs/orders' },
  ],
  [
    'a built step to review',
    () => addBuild('awaiting_review'),
    { title: 'A step of your workflow is ready for review' },
  ],
  [
    'a step that cannot be built',
    () => addBuild('awaiting_user_decision'),
    { source: { type: 'authoring' } },
  ],
  [
    'mail that the pilot holds',
    () => addPilotMail('carl@firm.example', 'held'),
    { title: 'An email is held until you have looked at it' },
  ],
  [
    'a question that the pilot mailed',
    () => addPilotMail(null, 'processed', { kind: 'ask_clarification' }),
    { title: 'Your RFP assistant has asked you something by email' },
  ],
  [
    'a proposal that lacks an answer',
    () => {
      addPilotMail(null, 'processed');
      const draft = {
        opportunityRef: 'RFP-1',
        instruction: '',
        state: 'awaiting_reply',
        createdAt: now,
      } as const;
      getDb()
        .insert(rfpEmailTasks)
        .values({ ...draft, id: 'draft', conversationId: 'talk' })
        .run();
    },
    { title: 'A proposal waits for your answer' },
  ],
  [
    'room cards that the feed has buried',
    () => {
      const { programId } = addRoom();
      addCard(WORKSPACE, programId);
      const news = {
        topic: '',
        headline: '',
        teaser: '',
        importance: 95,
        workspaceId: WORKSPACE,
        createdAt: now,
      };
      const rows = Array.from({ length: 50 }, (_row, n) => ({ ...news, id: `${n}`, itemKey: `${n}` }));
      getDb().insert(feedItems).values(rows).run();
    },
    {
      title: '1 card waits for you in Orders',
      href: '/programs/orders?wall=queue',
      // After a run that has stopped only now.
      rank: expect.toSatisfy((rank: number) => rank > rankFor({ blocking: true, ageMs: 0 }, 0)),
    },
  ],
  [
    'an agent’s work to review',
    () => addTodo({ assigneeType: 'agent', status: 'awaiting_review' }),
    { kind: 'todo', statusChip: 'Awaiting review' },
  ],
  [
    'a to-do',
    () => addTodo({}),
    { kind: 'todo', statusChip: null, actions: [{ id: 'done' }, { id: 'run' }, { id: 'open' }] },
  ],
  [
    'prepared work',
    () =>
      addTodo({
        suggestionContext: formatDecisionCommandRef({ commandId: 'kv-quotes.quote', decisionKey: 'q' }),
      }),
    {
      kind: 'work_ready',
      decisionKey: 'q',
      programId: 'kv-quotes',
      actions: [{ id: 'start' }, { id: 'open' }],
    },
  ],
  [
    'prepared work that no longer exists',
    () => addTodo({ suggestionContext: formatDecisionCommandRef({ commandId: 'gone', decisionKey: 'q' }) }),
    { kind: 'blocked', statusChip: 'Action unavailable' },
  ],
  [
    'a bid to decide on',
    () => addOpportunity({ matchScore: 90 }),
    {
      kind: 'rfp_bid_decision',
      recommendedActionId: 'bid',
      title: 'Bid on Traffic Cameras for Clark County?',
    },
  ],
  [
    'a bid that is due',
    () => addOpportunity({ stage: 'drafting', responseDeadline: timestamp(Date.now() + 4.2 * DAY_MS) }),
    { kind: 'rfp_deadline', statusChip: 'Due in 4 days' },
  ],
  ['a bid without an outcome', () => addOpportunity({ stage: 'submitted' }), { kind: 'rfp_outcome' }],
  [
    'a deadline that has moved',
    () =>
      addOpportunity({ stage: 'rejected', payload: { __amendedAt: now, __amendmentNote: 'Moved to May' } }),
    { kind: 'rfp_amendment', what: 'Moved to May' },
  ],
  [
    'a job that fails',
    () =>
      addRun('run', addWorkflow('Digest', 'orders'), 0, {
        status: 'failed',
        error: 'The author was not found',
      }),
    { kind: 'run_failed', title: 'Digest failed', actions: [{ id: 'open' }] },
  ],
  [
    'a job that was switched off after failed runs, however long ago',
    () => {
      const playbookId = addWorkflow('Digest', 'orders');
      const db = getDb();
      addRun('run', playbookId, 0, { status: 'failed', error: 'The page is gone' });
      db.update(workflowRuns)
        .set({ startTime: timestamp(Date.now() - 60 * DAY_MS) })
        .run();
      db.update(playbooks).set({ consecutiveFailures: 3, recurrencePausedAt: now }).run();
      const schedule = { id: 'hook', workspaceId: WORKSPACE, name: 'Digest', type: 'schedule' } as const;
      db.insert(hooks)
        .values({ ...schedule, playbookId, config: {}, active: false, createdAt: now })
        .run();
    },
    {
      title: 'Digest no longer runs by itself',
      what: 'It failed 3 times in a row, so it was switched off. The last time: The page is gone',
      actions: [{ id: 'start_again', resolves: { via: 'hooks.turnOn', hookId: 'hook' } }, { id: 'open' }],
    },
  ],
  [
    'a job whose model key is refused',
    () =>
      addRun('run', addWorkflow('Digest', 'orders'), 0, {
        status: 'failed',
        error: 'The AI provider did not accept your API key.',
        inputs: { [FAILURE_CAUSE_INPUT_KEY]: 'model' },
      }),
    { title: 'Digest failed', actions: [{ id: 'remedy', label: 'Check the model key' }, { id: 'open' }] },
  ],
  [
    'a job that is refused access',
    () => addRun('run', addWorkflow('Digest', 'orders'), 0, { status: 'failed', error: 'HTTP 401' }),
    { title: 'Digest was refused access', actions: [{ id: 'connections' }, { id: 'open' }] },
  ],
  [
    'a run that left nothing',
    () => addRun('run', 'Digest', 0, { approvalPolicy: 'unattended' }),
    { kind: 'escalation', title: 'Digest finished with nothing to show' },
  ],
  [
    'a run that could not ask for an approval, until a later one holds back more',
    () => {
      const ending = { status: 'completed_with_errors', inputs: { [HELD_BACK_INPUT_KEY]: true } } as const;
      addRun('older', 'Digest', 0, ending);
      addRun('run', 'Digest', 5, { ...ending, error: '"gmail_send" was held back' });
      addRun('newest', 'Digest', 9);
    },
    {
      kind: 'escalation',
      statusChip: 'Held back',
      href: '/jobs/Digest/runs/run',
      actions: [{ label: 'Review', resolves: { via: 'runs.retryStep', runId: 'run' } }, { id: 'runs' }],
    },
  ],
  [
    'a sender whose mail needs the owner',
    () => addMailFrom('needs_user'),
    { kind: 'mail_sender', roomNeedsYou: true },
  ],
  [
    'a room whose account is signed out',
    signOutSource,
    { kind: 'source_blocked', title: "Orders can't reach gmail" },
  ],
  [
    'a room that has stopped its checks',
    () =>
      writePolicy(addRoom().roomId, {
        enabled: false,
        revision: 3,
        intervalMinutes: 60,
        hookId: 'hook',
        scopeFingerprint: 'scope',
        holdReason: 'Its scope has changed.',
      } as never),
    { kind: 'source_degraded', what: 'Its scope has changed.' },
  ],
  [
    'all that a job has held back, however long ago and whatever the owner did about a later one',
    () => {
      const heldBack = { status: 'completed_with_errors', inputs: { [HELD_BACK_INPUT_KEY]: true } } as const;
      addRun('month-ago', addWorkflow('Digest', 'orders'), -44_000, heldBack);
      addRun('older', 'Digest', 0, heldBack);
      addRun('retried', 'Digest', 5, { triggeredBy: 'hook', approvalPolicy: 'interactive' });
    },
    { kind: 'escalation', title: 'Digest held something back for your approval, 2 times' },
  ],
  [
    'what a job has only asked',
    () => {
      const heldBack = { status: 'completed_with_errors', inputs: { [HELD_BACK_INPUT_KEY]: true } } as const;
      addRun('run', addWorkflow('Digest', 'orders'), 0, heldBack);
      const call = { id: 'call', tool: 'ask_user' };
      const eventLog = [
        { ...call, type: 'tool_call', input: { question: 'Do you bring a photo booth?' } },
        { ...call, type: 'tool_result', output: { heldBack: true }, durationMs: 1, outcome: 'ok' },
      ];
      getDb()
        .insert(runSteps)
        .values({ id: 'step', runId: 'run', name: 'Answer', type: 'action', eventLog })
        .run();
    },
    { kind: 'escalation', title: 'Digest has a question for you', statusChip: 'Question' },
  ],
  [
    'what a job has found, with what it has held back',
    () => {
      const headline = 'Two bikes can go on (not all done)';
      addRun('run', addWorkflow('Parts', 'orders'), 0, {
        status: 'completed_with_errors',
        inputs: { [HELD_BACK_INPUT_KEY]: true },
        error: 'The message to Bruno was held back.',
        runSummary: { headline, teaser: "Tom's and Dario's.", highlights: [], silent: false, kind: 'brief' },
      });
    },
    { what: "Two bikes can go on. Tom's and Dario's.\nThe message to Bruno was held back." },
  ],
  [
    'what a job has held back since the owner removed what it had before',
    () => {
      const heldBack = { status: 'completed_with_errors', inputs: { [HELD_BACK_INPUT_KEY]: true } } as const;
      addRun('removed', addWorkflow('Digest', 'orders'), 0, heldBack);
      const card = { id: 'escalation:removed' };
      setHomeCardDismissed(WORKSPACE, homeDecisionCardKey(card), true);
      addRun('newer', 'Digest', 5, heldBack);
    },
    { id: 'escalation:newer', title: 'Digest held something back for your approval' },
  ],
])('puts on Home, with something to do about it, %s', async (_, arrange, card) => {
  arrange();
  const { cards } = await decisionStack(WORKSPACE);
  expect(cards).toMatchObject([card]);
  expect(cards.flatMap((one) => validateDecisionCardActions(one, getDecisionCommand))).toEqual([]);
  // The rail and the launcher count the same.
  expect(waitingCards(WORKSPACE)).toHaveLength(cards.filter(isAgentWaiting).length);
});

it.each<[string, () => unknown]>([
  [
    'a trial run that waits',
    () =>
      addStep(addRun('run', '', 0, { status: 'awaiting_approval', mode: 'rehearsal' }), 'awaiting_approval'),
  ],
  ['a run that the owner paused', () => addRun('run', '', 0, { status: 'paused' })],
  ['a run with an answer', () => addRun('run', '', 0, { approvalPolicy: 'unattended', ...NO_ANSWER })],
  [
    'a job that works again',
    () => {
      addRun('bad', addWorkflow('Digest', 'orders'), 0, { status: 'failed' });
      addRun('good', 'Digest', 5);
    },
  ],
  [
    'work that the owner has rejected',
    () => {
      const runId = addRun('run', addWorkflow('Digest', 'orders'), 0, {
        status: 'failed',
        error: 'Rejected',
      });
      addStep(runId, 'awaiting_approval');
      insertRunCommand({ runId, stepId: 'step', type: 'reject' });
    },
  ],
  [
    'a failure of last week',
    () => addRun('run', addWorkflow('Digest', 'orders'), -9999, { status: 'failed' }),
  ],
  ['a to-do that was only suggested', () => addTodo({ accepted: false })],
  ['an agent’s to-do', () => addTodo({ assigneeType: 'agent' })],
  ['a build that waits for the planner', () => addBuild('awaiting_planner')],
  [
    'what a colleague was asked',
    () => addPilotMail('carl@firm.example', 'processed', { kind: 'ask_clarification' }),
  ],
  ['a bid that fits badly', () => addOpportunity({ matchScore: 74, groundedFit: null })],
  ['a score that is none', () => addOpportunity({ matchScore: 900 })],
  ['a notice that has closed', () => addOpportunity({ matchScore: 90, responseDeadline: '2020-01-02' })],
  [
    'a bid that is still open to others',
    () => addOpportunity({ stage: 'submitted', responseDeadline: '2090-01-02' }),
  ],
])('keeps quiet about %s', async (_, arrange) => {
  arrange();
  expect((await decisionStack(WORKSPACE)).cards).toEqual([]);
});
