import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { type AgentRuntime } from '#main/contracts/agents.ts';
import type { LifecycleEvent } from '#main/runtime/index.ts';
import { credentialVault, type CredentialVault } from '#main/contracts/credentials.ts';
import { provide } from '#main/contracts/service.ts';
import {
  agents,
  authoringSessions,
  chatInputGates,
  chatMessages,
  chatSessions,
  getDb,
  timestamp,
  unfinishedAnswers,
  upsertSetting,
} from '#main/db/index.ts';
import { recordedEvents } from '#main/oversight/oversight.fixture.ts';
import { sendChatMessage, agentRuntime } from '#main/runtime/index.ts';
import { MAY_HAVE_RUN, NEVER_RAN } from '#shared/schemas/agentEvent.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { observeDenialsAsContractEvents } from './observeDenials.ts';
import { getAuthoringResumeWindowMs, recoverDeadChatTurns } from './recoverDeadChatTurns.ts';

useTestDatabase();

const MINUTE = 60_000;
/**
 * A fixed moment that is handed to recovery, so ages in minutes are exact and the real clock plays
 * no part.
 */
const now = Date.UTC(2026, 5, 1);
const sendMessage = vi.fn<AgentRuntime['sendMessage']>();
/**
 * No chat counts as being answered at the moment, as is the case after a restart.
 */
const isChatSessionActive = () => false;

beforeEach(() => {
  // Resets the calls and any answer that an earlier test had set, so counts start from zero.
  sendMessage.mockReset().mockResolvedValue('answer');
  onTestFinished(
    standIn(agentRuntime, { sendMessage, isChatSessionActive } as Partial<AgentRuntime> as AgentRuntime),
  );
  // The planner's permissions, tools and skills differ from one another, so a mix-up between them
  // would show in the start request checked further down.
  const planner = { permissions: ['read'], tools: ['draft'], enabledSkills: ['mail'] };
  getDb()
    .insert(agents)
    .values({ ...planner, id: 'planner', workspaceId: 'w', name: 'Planner', createdAt: timestamp(now) })
    .run();
});
afterEach(() => vi.unstubAllEnvs());

interface Chat {
  /** Role and age in minutes, the oldest first. */
  messages: ['user' | 'assistant' | 'system', number][];
  incognito?: boolean;
  drafting?: 'drafting' | 'ready';
}

/**
 * Messages go in as listed, oldest first. That order matters because the last message of a chat is
 * found by its highest rowid, not by its date.
 */
function addChat(id: string, { messages, incognito = false, drafting }: Chat): void {
  const row = { workspaceId: 'w', createdAt: timestamp(now), updatedAt: timestamp(now) };
  getDb()
    .insert(chatSessions)
    .values({ ...row, id, incognito, agentId: 'planner' })
    .run();
  getDb()
    .insert(chatMessages)
    .values(
      messages.map(([role, age], i) => ({
        id: `${id}${i}`,
        sessionId: id,
        role,
        content: `${role} ${age}`,
        createdAt: timestamp(now - age * MINUTE),
      })),
    )
    .run();
  // Without an authoring session the chat is an ordinary one, and no planner can be started for
  // it.
  if (!drafting) return;
  const session = { createdBy: 'user', lastActivityAt: timestamp(now), intentJson: {}, chatSessionId: id };
  getDb()
    .insert(authoringSessions)
    .values({ ...row, ...session, id: `authoring-${id}`, state: drafting })
    .run();
}

/**
 * Relies on the rows coming back in the order in which they were inserted.
 */
const newestOf = (id: string) =>
  getDb()
    .select()
    .from(chatMessages)
    .all()
    .findLast((message) => message.sessionId === id);

// The limits are tested from both sides. A drafting turn of 60 minutes is still started again, one
// of 61 gets a note. A message of 24 hours and one minute is too old even for a note.
it.each<[string, Chat, 'again' | 'note' | 'nothing']>([
  [
    'an unanswered message',
    {
      messages: [
        ['assistant', 90],
        ['user', 60],
      ],
    },
    'note',
  ],
  [
    'an answered one',
    {
      messages: [
        ['user', 60],
        ['assistant', 59],
      ],
    },
    'nothing',
  ],
  ['one of the day before', { messages: [['user', 24 * 60 + 1]] }, 'nothing'],
  ['one in an incognito chat', { messages: [['user', 1]], incognito: true }, 'nothing'],
  ['a drafting one after an hour', { messages: [['user', 60]], drafting: 'drafting' }, 'again'],
  ['a drafting one after more', { messages: [['user', 61]], drafting: 'drafting' }, 'note'],
  ['one of a finished draft', { messages: [['user', 1]], drafting: 'ready' }, 'note'],
])('recovers %s', async (_case, chat, expected) => {
  addChat('c', chat);
  expect(await recoverDeadChatTurns(now)).toEqual({
    rekicked: expected === 'again' ? 1 : 0,
    noted: expected === 'note' ? 1 : 0,
  });
  // The model name marks the note. In the other cases the newest message is still the one from the
  // setup, which has no model.
  expect(newestOf('c')?.model).toBe(expected === 'note' ? 'system-recovery' : null);
  expect(await recoverDeadChatTurns(now)).toMatchObject({ noted: 0 });
});

const SEND = 'mcp_mail_send';
/**
 * A call and its result share an id. Without an error the output is plain text; with one it is an
 * object, and that is where recovery looks for NEVER_RAN or MAY_HAVE_RUN.
 */
const ran = (id: string, tool: string, error?: string) => [
  { type: 'tool_call', tool, id },
  { type: 'tool_result', tool, id, output: error === undefined ? 'Sent' : { error } },
];

interface Question {
  status?: 'answered' | 'cancelled';
  isDeclined?: true;
  toolName?: string;
  props?: object;
  /**
   * In minutes. The cut-off answer is stored at 9, so a question of age 9 counts as asked by it,
   * while an older one needs a sign in the trace that it belongs there.
   */
  age?: number;
  /** What had been done before the last call. */
  trace?: object[];
  /** How that one ended. */
  last?: object[];
}

// The bodies say which arguments are used: Twenty bags as first asked, Thirty bags as the owner
// changed them, Salt for the call after the approved one, Sugar for a call that was requested but
// not begun. For example, a declined question drops its own call and goes on with Sugar alone. A
// call that may have been made is asked about again only if its tool belongs to a connection, so
// the one named output gives an empty list.
it.each<[string, Question, string[]]>([
  ['waited for a yes', {}, ['Twenty bags', 'Sugar']],
  [
    'had its yes, and may have been made',
    { status: 'answered', last: ran('1', SEND, MAY_HAVE_RUN) },
    ['Thirty bags', 'Sugar'],
  ],
  [
    'had its yes, may have been made, and leaves no record',
    { toolName: 'output', status: 'answered', last: ran('1', 'output', MAY_HAVE_RUN) },
    [],
  ],
  ['had its yes, and was not made', { status: 'answered' }, ['Thirty bags', 'Sugar']],
  ['was declined', { status: 'answered', isDeclined: true }, ['Sugar']],
  [
    'was made, while the next one was being looked at',
    {
      status: 'answered',
      age: 10,
      trace: [{ type: 'ui_panel', inputId: 'q' }, ...ran('0', SEND).slice(1)],
      last: [
        { type: 'tool_call', tool: SEND, id: '1', input: { body: 'Salt' } },
        ...ran('1', SEND, NEVER_RAN).slice(1),
      ],
    },
    ['Salt', 'Sugar'],
  ],
  [
    'was about to be asked again',
    { age: 20, last: [{ ...ran('1', SEND)[0], repeats: 'q' }, ...ran('1', SEND, NEVER_RAN).slice(1)] },
    ['Twenty bags', 'Sugar'],
  ],
  ['was stopped before Tavrin closed', { status: 'cancelled' }, []],
  ['belonged to an earlier answer', { age: 20 }, []],
  ['was about a page that is gone', { props: { integrationId: 'browser' } }, []],
  ['held a secret', { props: { args: { body: '[REDACTED:bank]' } } }, []],
])(
  'after a crash asks again about what is left of the calls from one on that %s',
  async (_case, question, asked) => {
    addChat('c', { messages: [['user', 10]] });
    const { status = 'expired', toolName = SEND, props, age = 9, trace = [], isDeclined } = question;
    const at = timestamp(now - age * MINUTE);
    // An approval with edited arguments, which take the place of those first asked.
    const changed = { action: 'approve', editedArgs: { body: 'Thirty bags' } };
    getDb()
      .insert(chatInputGates)
      .values({
        inputId: 'q',
        sessionId: 'c',
        panelType: 'tool_approval',
        props: { toolName, args: { body: 'Twenty bags' }, ...props },
        status,
        answer: status === 'answered' ? JSON.stringify(isDeclined ? { _cancelled: true } : changed) : null,
        createdAt: at,
        updatedAt: at,
      })
      .run();
    // The request for Sugar comes last in every trace, as the call that had not had its turn.
    const executionTrace = [
      ...trace,
      ...(question.last ?? ran('1', toolName, NEVER_RAN)),
      { type: 'tool_requested', tool: SEND, id: '2', input: { body: 'Sugar' } },
    ] as Record<string, unknown>[];
    getDb()
      .insert(unfinishedAnswers)
      .values({
        id: 'a',
        sessionId: 'c',
        executionTrace,
        unreadIds: [],
        private: false,
        createdAt: timestamp(now - 9 * MINUTE),
      })
      .run();
    // The owner's message is ten minutes old and would get a note if it still stood unanswered.
    // The cut-off answer now follows it, so neither count rises, even where nothing is asked
    // again.
    expect(await recoverDeadChatTurns(now)).toEqual({ rekicked: 0, noted: 0 });
    const begun = asked.map((body) => ({ input: { body } }));
    // The lists have to match in length too, so an empty one proves that nothing was sent.
    expect(sendMessage.mock.calls).toMatchObject(
      begun.length > 0 ? [[{ sessionId: 'c', callsToBegin: begun }]] : [],
    );
  },
);

it('starts the planner with what was said before, and answers with a note when it does not start', async () => {
  // The system message is expected to be missing from the history, and the last message to be
  // passed on as the new one instead of being repeated there.
  const chat: Chat = {
    messages: [
      ['user', 30],
      ['system', 29],
      ['assistant', 28],
      ['user', 5],
    ],
    drafting: 'drafting',
  };
  addChat('c', chat);
  await recoverDeadChatTurns(now);
  expect(sendMessage).toHaveBeenCalledExactlyOnceWith({
    type: 'chat',
    mode: 'action',
    workspaceId: 'w',
    agentId: 'planner',
    sessionId: 'c',
    userMessage: 'user 5',
    conversationHistory: [
      { role: 'user', content: 'user 30' },
      { role: 'assistant', content: 'assistant 28' },
    ],
    enabledSkills: ['mail'],
    agentPermissions: ['read'],
    agentToolWhitelist: ['draft'],
    authoringSessionId: 'authoring-c',
  });

  // The first recovery stored no answer, so the same message is found again. This time the start
  // fails, and the chat gets a note instead of staying silent.
  sendMessage.mockRejectedValue(new Error('No such agent'));
  expect(await recoverDeadChatTurns(now)).toEqual({ rekicked: 0, noted: 1 });
  expect(newestOf('c')?.content).toMatch(/^This reply was interrupted/);
});

// The choice can come with the message or from the workspace's default model. Either way the
// restarted turn has to carry it, or the owner's words would leave the private route.
it.each([
  ['for this message', { modelOverride: TAVRIN_PRIVATE }],
  ['for all of them', {}],
])('starts the planner on the private route again when the owner had chosen it %s', async (_case, chosen) => {
  const signedIn: Partial<CredentialVault> = { isSignedIn: () => true };
  onTestFinished(provide(credentialVault, signedIn as CredentialVault));
  vi.stubEnv('TAVRIN_PROXY_URL', 'http://127.0.0.1:9');
  upsertSetting('w', 'default_model', 'modelOverride' in chosen ? 'tavrin-auto' : TAVRIN_PRIVATE);
  addChat('c', { messages: [['assistant', 90]], drafting: 'drafting' });
  // This promise is never settled, so the first turn stays unfinished as if Tavrin had closed in
  // the middle of it.
  const { promise: cutOff } = Promise.withResolvers<string>();
  sendMessage.mockReturnValueOnce(cutOff);
  const message = { workspaceId: 'w', sessionId: 'c', content: 'Pay the nurse' };
  // Not awaited, because the answer it waits for never comes.
  void sendChatMessage({ ...message, ...chosen });
  // Called without the fixed moment, since sendChatMessage dates the message by the real clock.
  await recoverDeadChatTurns();
  expect(sendMessage).toHaveBeenLastCalledWith(
    expect.objectContaining({ userMessage: 'Pay the nurse', private: true }),
  );
});

// A missing or unreadable value gives the default of one hour. Numbers are held between one minute
// and six hours: 1000 is raised to 60000, 100000000 is cut to 21600000, and 7200000 passes
// unchanged.
it.each([
  [undefined, 3_600_000],
  ['abc', 3_600_000],
  ['1000', 60_000],
  ['7200000', 7_200_000],
  ['100000000', 21_600_000],
])('waits for a planner as long as %o says', (lever, expected) => {
  vi.stubEnv('TAVRIN_AUTHORING_RESUME_WINDOW_MS', lever);
  expect(getAuthoringResumeWindowMs()).toBe(expected);
});

it('records the tool calls that a guard refused, and no others', () => {
  const meta = { tool: 'send_email', outcome: 'denied', errorMessage: 'No', durationMs: 5 };
  const event: LifecycleEvent = {
    eventId: 'e',
    correlationId: 'c',
    kind: 'tool_dispatch',
    phase: 'after',
    at: timestamp(now),
    runId: 'r',
    callId: 'k',
    meta,
  };
  // Each of these differs from the refused call in one respect: the phase, the kind or the
  // outcome. None may be recorded, which shows that all three are checked.
  for (const other of [
    { ...event, phase: 'before' as const },
    { ...event, kind: 'approval_decision' },
    { ...event, meta: { ...meta, outcome: 'ok' } },
  ]) {
    observeDenialsAsContractEvents(other);
  }
  expect(recordedEvents()).toEqual([]);
  observeDenialsAsContractEvents(event);
  // The detail keeps the error message alone; the duration does not go into it.
  expect(recordedEvents().map(({ detail }) => detail)).toEqual([{ errorMessage: 'No' }]);
  // The event names no workspace, so the record is filed under a fixed word in its place.
  expect(recordedEvents()).toMatchObject([
    {
      workspaceId: 'unattributed',
      runId: 'r',
      callId: 'k',
      kind: 'contract_violation',
      mode: 'log_only',
      reasonCode: 'dispatch_denied_by_guard',
      outcome: 'denied',
      toolName: 'send_email',
    },
  ]);
});
