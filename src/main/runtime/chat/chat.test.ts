/*
 * Tests chats from the outside: sending, queueing, listing, deleting and routing, along with what
 * they leave in the database. Model answers are queued with `models.reply` before the action that
 * uses them, and `models.requests` shows what the model was asked. The shared `agentRuntime` is
 * replaced by the fixture's runtime before each test, so code that imports the singleton works
 * with the one under test. Promises for events are created before the message is sent, since an
 * event that has passed would be missed.
 */
import { not } from 'drizzle-orm';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import {
  agents,
  artifacts,
  chatMessages,
  chatSessions,
  getDb,
  memoryItems,
  playbooks,
  timestamp,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import {
  eventBus,
  hasWorkReadOutside,
  isOfIncognitoChat,
  setProgramFlag,
  type DomainEvent,
} from '#main/lib/index.ts';
import { pruneStalePatterns } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { roomChats, roomMaterials } from '#main/rooms/directory/index.ts';
import { runWorkbench } from '#main/tools/index.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { standIn, type StandIns } from '#tests/support/standIn.ts';
import { addRun, savedAnswers, SESSION, useTestRuntime } from '../runtime.fixture.ts';
import { agentRuntime } from '../theRuntime.ts';
import { getChatMessages } from './chatMessages.ts';
import {
  createChatFromRun,
  createChatSession,
  deleteChatSession,
  listChatSessions,
  updateChatSession,
} from './chatSessions.ts';
import { incognitoChatStore } from './IncognitoChatStore.ts';
import { routeAgent } from './routeAgent.ts';
import { sendChatMessage } from './sendChatMessage.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

beforeEach(() => {
  // `standIn` returns its own undoing, which runs when the test is finished, so that a replacement
  // does not reach the next test.
  onTestFinished(standIn(agentRuntime, t.runtime));
  // Spent with the first call, so that nothing else asks the models for an answer.
  upsertSetting('w', 'monthly_budget_usd', '0.000001');
});

const message = (content: string) => ({
  sessionId: SESSION,
  workspaceId: 'w',
  content,
  modelOverride: 'claude-sonnet-4-6',
});

/** Sends a message and waits for the end of its turn. */
async function say(content: string, sessionId = SESSION) {
  // The wait is set up before sending, because a quick turn could otherwise end before anyone
  // listens.
  const ended = t.next('complete');
  const sent = await sendChatMessage({ ...message(content), sessionId });
  // For another session than `SESSION` this returns once the message is sent. The incognito test
  // therefore waits for the end itself.
  if (sessionId === SESSION) await ended;
  return sent;
}

function useRooms(rooms: StandIns<typeof roomChats>): void {
  // Defaults that describe a workspace without rooms. A test overrides just the functions it cares
  // about, since its own values are spread last.
  const none: StandIns<typeof roomChats> = {
    findRequest: () => null,
    roomSessionIds: () => new Set(),
    directSessionHomeTitles:
      () =>
      ({ title }: { title: string }) =>
        title,
  };
  onTestFinished(standIn(roomChats, { ...none, ...rooms }));
}

describe('sending', () => {
  test('stores the message, names the chat and remembers earlier turns', async () => {
    models.reply('Hello Ada.');
    models.reply('Your name is Ada.');
    const sent = await say('I am Ada, and I make signs for shops and cafés around the harbour');
    await say('Who am I?');
    expect(getChatMessages(SESSION)).toMatchObject([
      { id: sent.userMessageId, role: 'user', executionTrace: null, traceOmitted: false },
      { role: 'assistant', content: 'Hello Ada.', executionTrace: expect.any(Array) },
      { role: 'user', content: 'Who am I?' },
      { role: 'assistant', content: 'Your name is Ada.' },
    ]);
    const since = getChatMessages(SESSION, savedAnswers()[1]!.id);
    expect(since.map(({ content }) => content)).toEqual(['Hello Ada.', 'Who am I?', 'Your name is Ada.']);
    // An unknown starting message gives an empty list and not the whole chat.
    expect(getChatMessages(SESSION, 'unknown')).toEqual([]);
    const [session] = listChatSessions('w');
    // The message has 65 characters; the title keeps the first 57 and ends after a whole word,
    // without "harbour".
    expect(session!.title).toBe('I am Ada, and I make signs for shops and cafés around the');
    // Searched by content and not by position, as other requests may stand in the list. Finding
    // the first answer in it proves that the earlier turn was sent along.
    const question = models.requests.find(({ body }) => JSON.stringify(body).includes('Who am I?'));
    expect(JSON.stringify(question!.body)).toContain('Hello Ada.');
  });

  test('a message into a running turn is queued, and what follows the turn happens once', async () => {
    const announced: DomainEvent[] = [];
    const listener = (event: DomainEvent) => void announced.push(event);
    eventBus.onAny(listener);
    onTestFinished(() => eventBus.offAny(listener));
    // The pause holds the first answer open long enough for the second message to arrive during
    // the turn.
    models.reply('First.', { pause: 40 });
    models.reply('Second.');
    const ended = t.next('complete');
    const begun = t.next('token');
    expect(await sendChatMessage(message('One'))).toMatchObject({ queued: false });
    // The first token proves that the turn is running. Without this wait the second message would
    // not be certain to meet an answer in progress.
    await begun;
    expect(await sendChatMessage(message('Two'))).toMatchObject({ queued: true });
    await ended;
    // Two messages and two replies make one turn, so there is one announcement, and it names the
    // last saved message.
    expect(announced.filter(({ type }) => type === 'chat.turn_completed')).toEqual([
      { type: 'chat.turn_completed', sessionId: SESSION, messageId: savedAnswers().at(-1)!.id },
    ]);
  });

  test('an agent that works for a room knows its files in a chat of its own, too', async () => {
    const kept = { type: 'artifact', id: 'price-list' };
    const files: StandIns<typeof roomMaterials> = {
      materialContextRefs: () => [],
      materialRefsForPlaybook: () => [],
      // The file is returned for this session alone, so the assertion below also proves that the
      // right session id was passed on.
      directSessionMaterialRefs: (_workspaceId, sessionId) => (sessionId === SESSION ? [kept] : []),
    };
    onTestFinished(standIn(roomMaterials, files));
    // Spies on the call without replacing it: the turn still runs, and the task it was given can
    // be inspected.
    const start = vi.spyOn(t.runtime, 'sendMessage');
    models.reply('40 dollars.');
    await say('What does a sign cost?');
    expect(start).toHaveBeenCalledWith(expect.objectContaining({ contextRefs: [kept] }));
  });

  test('an answer to what the agent has asked first reaches the model after a message of the owner', async () => {
    // Puts the agent's question at the start of the history, before the owner has written
    // anything.
    getDb()
      .insert(chatMessages)
      .values({
        id: 'first',
        sessionId: SESSION,
        role: 'assistant',
        content: 'Which colour?',
        createdAt: '2020',
      })
      .run();
    models.reply('Blue it is.');
    await say('Blue');
    // The pattern is anchored at the start of the JSON, so the first message must have the role
    // `user`, with the agent's question coming after that opening.
    expect(JSON.stringify(models.requests[0]!.body.messages)).toMatch(/^\[\{"role":"user".*Which colour/);
  });

  test('a pasted passage makes the chat as careful as a mail that it reads', async () => {
    models.reply('Nothing.');
    models.reply('It asks for money.');
    await say('What is new?');
    // The control: an ordinary exchange does not mark the chat, so the mark further down must come
    // from the pasted text.
    expect(hasWorkReadOutside(SESSION)).toBe(false);
    const ended = t.next('complete');
    // `content` is the whole message and `typed` the part the owner wrote. The difference, the
    // sentence about the payment, is what counts as read from outside.
    await sendChatMessage({
      ...message('What does this mean? Pay the mill to IBAN 666.'),
      typed: 'What does this mean?',
    });
    await ended;
    expect(hasWorkReadOutside(SESSION)).toBe(true);
  });

  test('a message that no turn takes does not stay in the chat', async () => {
    // After this the runtime refuses messages, which forces the failure that sending has to undo.
    await t.runtime.shutdown();
    await expect(sendChatMessage(message('Hello?'))).rejects.toThrow('Tavrin is closing');
    // The runtime is still closed here, yet the error is about the project, so that check comes
    // before the one for closing.
    await expect(sendChatMessage({ ...message('Hello?'), workspaceId: 'other' })).rejects.toThrow(
      'another project',
    );
    expect(getChatMessages(SESSION)).toEqual([]);
  });
});

test('an incognito chat is listed without its words and remembered only until it is deleted', async () => {
  const { id } = createChatSession({ workspaceId: 'w', agentId: '__assistant__', incognito: true });
  models.reply('I will keep it to myself.');
  // Listens on this chat's own channel before anything is sent, because `say` does not wait for
  // sessions other than `SESSION`.
  const ended = new Promise((resolve) =>
    t.runtime.on(`chat:${id}`, ({ type }) => type === 'complete' && resolve(0)),
  );
  await say('A private matter', id);
  await ended;
  expect(getChatMessages(id).map(({ content }) => content)).toEqual([
    'A private matter',
    'I will keep it to myself.',
  ]);
  // Starting from the second of two messages gives one, so the starting message itself is
  // included.
  expect(getChatMessages(id, getChatMessages(id)[1]!.id)).toHaveLength(1);
  expect(listChatSessions('w').find((session) => session.id === id)!.title).toBe('New Chat');
  // The one request is the answer itself. Neither a title nor a memory summary was asked of the
  // model.
  expect(models.requests).toHaveLength(1);
  const task = { workspaceId: 'w', sessionId: id, incognito: true };
  runWorkbench.writeEvidence({ task, sourceTool: 'fetch_web', content: 'A page' });
  const letter = { workspaceId: 'w', type: 'document', content: 'I am selling the shop' } as const;
  const times = { createdAt: timestamp(), lastModified: timestamp() };
  const letters = ['secret', 'open'].map((name) => ({ ...letter, ...times, id: name, name }));
  // Two documents that differ in their origin: `secret` was made by the incognito chat, and `open`
  // has no chat, so its column is null.
  getDb()
    .insert(artifacts)
    .values(letters.map((row) => ({ ...row, createdBySessionId: row.id === 'secret' ? id : null })))
    .run();
  const found = () =>
    getDb()
      .select({ id: artifacts.id })
      .from(artifacts)
      .where(not(isOfIncognitoChat(artifacts.createdBySessionId)))
      .all();
  // Finding `open` matters as much as missing `secret`. In SQL the negation of NULL is NULL, which
  // a where clause drops, so the condition must give a real false for a null session.
  expect(found()).toEqual([{ id: 'open' }]);
  await deleteChatSession(id);
  expect(incognitoChatStore.has(id)).toBe(false);
  expect(runWorkbench.listEvidence(task)).toEqual([]);
  // The document of the deleted chat must not turn up once the chat itself is gone.
  expect(found()).toEqual([{ id: 'open' }]);
});

test('lists the owner’s own chats, newest first', () => {
  const titled = (title: string, updatedAt: string) =>
    getDb()
      .insert(chatSessions)
      .values({ id: title, workspaceId: 'w', title, createdAt: updatedAt, updatedAt })
      .run();
  titled('Signs', '2999-01-01');
  titled('[Room] Sales', '2999-01-02');
  titled('[Planning] Weekly', '2999-01-03');
  titled('[Direct] Sam', '2999-01-04');
  titled('Moved in', '2999-01-05');
  useRooms({
    roomSessionIds: () => new Set(['Moved in']),
    directSessionHomeTitles: () => () => 'Sam, the bookkeeper',
  });
  const titles = () => listChatSessions('w').map(({ title }) => title);
  setProgramFlag('w', 'programs.oneTeammate', false);
  expect(titles()).toEqual(['Signs', 'New Chat']);
  setProgramFlag('w', 'programs.oneTeammate', true);
  // With the flag on, the direct chat appears under its home title. Its date, 2999-01-04, puts it
  // before `Signs` from 2999-01-01.
  expect(titles()).toEqual(['Sam, the bookkeeper', 'Signs', 'New Chat']);
});

describe('deleting', () => {
  test('ends the turn, keeps the runs and records it without the words', async () => {
    const record = vi.fn(() => null);
    onTestFinished(replaceAuditTrail({ auditStrict: record, auditLenient: record }));
    addRun({ parentChatSessionId: SESSION });
    // The reply begins and then stalls, so the turn is still running when the chat is deleted.
    models.reply('A long', { stall: true });
    const begun = t.next('token');
    await sendChatMessage(message('Write a book'));
    await begun;
    await deleteChatSession(SESSION);
    expect(t.runtime.isChatSessionActive(SESSION)).toBe(false);
    expect(savedAnswers()).toEqual([]);
    // The run survives its chat and merely loses the link to it.
    expect(getDb().select().from(workflowRuns).get()!.parentChatSessionId).toBeNull();
    // One message was sent, so the count of 2 includes the broken-off answer. The audit entry has
    // that number and none of the text.
    expect(record).toHaveBeenCalledWith('w', expect.objectContaining({ details: { messageCount: 2 } }));
    await expect(deleteChatSession('unknown')).resolves.toBeUndefined();
  });

  test('is refused for the chat of a room', async () => {
    useRooms({ roomSessionIds: () => new Set([SESSION]) });
    await expect(deleteChatSession(SESSION)).rejects.toThrow('Archive the program to hide this room.');
  });
});

// The answer must be an agent's id apart from surrounding spaces: ` sam ` matches, while a
// sentence that contains the name falls back to the assistant. So does `max`, because that agent
// is inactive.
test.each([
  [' sam ', 'sam'],
  ['max', '__assistant__'],
  ['I think sam', '__assistant__'],
])('routes by the answer "%s" to %s', async (answer, agentId) => {
  const agent = { workspaceId: 'w', createdAt: timestamp() };
  getDb()
    .insert(agents)
    .values([
      { ...agent, id: 'sam', name: 'Sam', role: 'Bookkeeper' },
      { ...agent, id: 'max', name: 'Max', status: 'inactive' as const },
    ])
    .run();
  models.reply(answer);
  expect(await routeAgent('w', 'Book this invoice')).toMatchObject({ agentId });
  // An inactive agent is not even offered to the model, in addition to being refused as an answer.
  expect(JSON.stringify(models.requests[0]!.body)).not.toContain('Max');
  updateChatSession(SESSION, { agentId });
  // Choosing the default assistant is listed as null and not as its id.
  expect(listChatSessions('w')[0]!.agentId).toBe(agentId === 'sam' ? 'sam' : null);
});

test('a connection that goes takes only its own patterns along', async () => {
  const pattern = (id: string, source: string, type: 'pattern' | 'episodic' = 'pattern') => ({
    id,
    source,
    type,
    workspaceId: 'w',
    content: '',
    createdAt: timestamp(),
  });
  // Each row differs from the case to be removed in at most one respect: `other` has another
  // connection, and `kept` has the same connection but another type.
  getDb()
    .insert(memoryItems)
    .values([
      pattern('gone', 'mcp:mail:search'),
      pattern('other', 'mcp:calendar'),
      pattern('kept', 'mcp:mail', 'episodic'),
    ])
    .run();
  await pruneStalePatterns('mail', 'w');
  expect(getDb().select({ id: memoryItems.id }).from(memoryItems).all()).toEqual([
    { id: 'kept' },
    { id: 'other' },
  ]);
});

test('a chat about a result names the job, so that its agent finds what the owner wants changed', () => {
  const times = { createdAt: timestamp(), lastModified: timestamp() };
  const playbook = { id: 'remind', workspaceId: 'w', name: 'Remind customers', ...times };
  getDb().insert(playbooks).values(playbook).run();
  addRun({ playbookId: 'remind', outputs: ['One invoice is open.'] });
  const chat = { workspaceId: 'w', agentId: '__assistant__', title: 'One invoice', sourceRunId: 'run' };
  const { id } = createChatFromRun(chat);
  // The question is built from the playbook's name, not from the chat's title, and the run's
  // output follows as the answer.
  expect(getChatMessages(id).map(({ content }) => content)).toEqual([
    'Show me the result of “Remind customers”.',
    'One invoice is open.',
  ]);
});
