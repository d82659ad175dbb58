/*
 * Runs whole chat turns against scripted model answers and a real file server working in a folder
 * of its own. Requests go through the page, while the runtime's events are caught directly, since
 * it runs in the test's own process. openChat installs the script and the listener, so it must
 * come before the first message. Tests then move forward by waiting for the next event of a type,
 * never by a fixed delay.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { ownerQuestions } from '#main/platform/index.ts';
import type { ChatSession, ListedChatMessage } from '#main/runtime/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import {
  chatChannel,
  type AgentEvent,
  type AgentEventOf,
  type AgentEventType,
} from '#shared/schemas/agentEvent.ts';
import type { ChatStreamReplay } from '#shared/schemas/chatStream.ts';
import { callFromPage } from '#tests/support/callFromPage.ts';
import { filesThatHold } from '#tests/support/filesThatHold.ts';
import { standIn } from '#tests/support/standIn.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
  type Part,
} from '#tests/support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';

/**
 * The path of the server's entry file, so that it can be started with the Node that runs the
 * tests.
 */
const fileServer = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-filesystem/dist/index.js',
);

/** What the agent says, call by call. Whoever else asks a model, for summaries and the like, learns nothing. */
let script: Part[][] = [];
/**
 * Only a request that offers tools uses up an entry of the script. One without tools, or one that
 * comes after the last entry, gets '[]', so a summary made in between cannot shift the agent's
 * answers.
 */
const answer = ({ tools }: ModelRequest): Part[] => (tools.length > 0 && script.shift()) || ['[]'];

let models: ModelStandIns;
let app: TestApp;
let folder: string;
beforeAll(async () => {
  // The log is part of what is searched below.
  vi.stubEnv('LOG_LEVEL', 'trace');
  models = await startModelStandIns({ answer });
  app = await testApp({ env: { ...models.env, TAVRIN_OFFLINE: '1' }, ownBrowser: true });
  // Nobody is there to click, so each confirmation asked for here is answered with yes.
  standIn(ownerQuestions, { confirm: async () => true });
  // Beside the data folder, not in it: for /tmp/x this is /tmp/x-folder/orders. What the file
  // server touches is therefore not among the files searched in the incognito test.
  folder = join(`${app.dataDir}-folder`, 'orders');
  mkdirSync(folder, { recursive: true });
  const config = { transport: 'stdio', command: process.execPath, args: [fileServer, folder] };
  const files = { name: 'Order files', type: 'Custom', status: 'disconnected', config };
  const { id } = (await call('mutation', 'connections.create', files)) as { id: string };
  // The connection is created as disconnected, and configuring it needs the id that creation
  // returned.
  await call('mutation', 'connections.configure', { id, config });
});
afterAll(async () => {
  await app.stop();
  await models.stop();
});

/**
 * Gives back an unknown value, so callers cast it to what the procedure returns.
 */
const call = (type: 'query' | 'mutation', path: string, input?: unknown) =>
  callFromPage(app.page, type, path, input);

/** A chat as the window holds it, with an agent that will say this. */
async function openChat({ incognito = false, says }: { incognito?: boolean; says: Part[][] }) {
  // Replaces whatever an earlier test left unsaid.
  script = says;
  const workspaceId = 'default';
  const { id: sessionId } = (await call('mutation', 'chat.createSession', {
    workspaceId,
    incognito,
  })) as ChatSession;
  // Events are kept from the start and never removed, so next also finds one that came before it
  // was called.
  const events: AgentEvent[] = [];
  const keep = (event: AgentEvent) => void events.push(event);
  agentRuntime.on(chatChannel(sessionId), keep);
  // Runs after a failed test too. It needs the same function that was registered, or nothing would
  // be removed.
  onTestFinished(() => agentRuntime.off(chatChannel(sessionId), keep));
  const inSession = (path: string) => call('query', path, { sessionId });
  return {
    send: (content: string) =>
      call('mutation', 'chat.sendMessage', { sessionId, workspaceId, content }) as Promise<{
        /**
         * True when a turn is already running and the message waits to be taken into it.
         */
        queued: boolean;
      }>,
    // The answer travels as JSON text inside the input.
    answerPanel: (inputId: string, given: object) =>
      call('mutation', 'chat.answerPanel', { sessionId, inputId, answer: JSON.stringify(given) }),
    stop: () => call('mutation', 'chat.cancelMessage', { sessionId }),
    replay: async () => (await inSession('chat.getStreamReplay')) as ChatStreamReplay | null,
    messages: async () =>
      ((await inSession('chat.getMessages')) as ListedChatMessage[]).map(({ content }) => content),
    /** The event of this type that comes after so many others. */
    next: <Type extends AgentEventType>(type: Type, after = 0) =>
      vi.waitFor(
        () => {
          // Counts from zero within one type: next('ui_panel', 1) is the second panel, whatever
          // other events lie between.
          const event = events.filter((candidate) => candidate.type === type)[after];
          // Throwing makes waitFor try again. After 20 seconds this message is what the failure
          // shows.
          if (!event) throw new Error(`No ${type} among: ${events.map((other) => other.type).join()}`);
          return event as AgentEventOf<Type>;
        },
        { timeout: 20_000 },
      ),
  };
}

/**
 * The messages of the agent's latest request, on one line: JSON escapes line breaks, so .* in a
 * pattern can reach from one message to the next.
 */
const toldLast = () =>
  JSON.stringify(models.requests.findLast(({ tools }) => tools.length > 0)?.body.messages);

test('an agent writes into a file what the owner approves, and nothing else', async () => {
  const path = join(folder, 'order.txt');
  const write = (content: string): Part => ({ calls: [{ name: 'write_file', input: { path, content } }] });
  // One entry for each model call: the first write, a second write once the first is approved, and
  // the closing words once the second is refused.
  const chat = await openChat({
    says: [['I note it.', write('12 signs')], [write('13 signs')], ['12 signs are noted.']],
  });
  await chat.send('Note the order of 12 signs in order.txt');
  const first = await chat.next('ui_panel');
  expect((await chat.replay())?.pendingPanel).toEqual(first);
  // While the panel is open, nothing may have been written yet.
  expect(existsSync(path)).toBe(false);
  await chat.answerPanel(first.inputId, { action: 'approve' });

  const second = await chat.next('ui_panel', 1);
  expect(second.props).toMatchObject({ connectionName: 'Order files', args: { content: '13 signs' } });
  await chat.answerPanel(second.inputId, { _cancelled: true });
  await chat.next('complete');
  // Still the approved text, so the refused write of 13 signs never reached the file.
  expect(readFileSync(path, 'utf8')).toBe('12 signs');
  expect(toldLast()).toContain('was rejected by the user');
  // The words said before the first tool call are not listed, only the final answer.
  expect(await chat.messages()).toEqual(['Note the order of 12 signs in order.txt', '12 signs are noted.']);
  expect(await chat.replay()).toBeNull();
});

test('a turn takes what the owner adds, stops when told to, and is remembered', async () => {
  const look: Part = { calls: [{ name: 'list_allowed_directories', input: {} }] };
  // Keeps the first model answer open until goOn is called, so that the second message surely
  // arrives during the turn.
  const { promise: hasAdded, resolve: goOn } = Promise.withResolvers<void>();
  // The second answer stalls and would not end by itself; only the stop finishes that turn.
  const chat = await openChat({
    says: [['One moment. ', { pause: hasAdded }, look], ['Both are ', { stall: true }], ['Gladly.']],
  });
  expect(await chat.send('Where are my orders?')).toMatchObject({ queued: false });
  await chat.next('token');
  expect(await chat.send('And my invoices?')).toMatchObject({ queued: true });
  goOn();
  // The second token belongs to the second model call, so its request is now the one toldLast
  // reads.
  await chat.next('token', 1);
  // The added message comes after the tool result, not between the call and its result.
  expect(toldLast()).toMatch(/Where are my orders.*One moment.*tool_result.*orders.*And my invoices/);
  expect(await chat.stop()).toEqual({ success: true });
  await chat.next('complete');
  // Nothing is running any more, so there is nothing to stop.
  expect(await chat.stop()).toEqual({ success: false });

  expect(await chat.send('Go on')).toMatchObject({ queued: false });
  await chat.next('complete', 1);
  // The unfinished answer is kept without its trailing space and with a note below it.
  expect(await chat.messages()).toEqual([
    'Where are my orders?',
    'And my invoices?',
    'Both are\n\n_Stopped before this answer was finished._',
    'Go on',
    'Gladly.',
  ]);
  expect(toldLast()).toMatch(/And my invoices.*Stopped before this answer.*Go on/);
});

test('an incognito chat leaves no word in any file', { timeout: 300_000 }, async () => {
  const chat = await openChat({
    incognito: true,
    says: [
      [
        { thinking: ['Kumquats.'] },
        'Which kumquat? ',
        { calls: [{ name: 'ask_user', input: { question: 'Which kumquat?' } }] },
      ],
      [{ calls: [{ name: 'search_files', input: { path: folder, pattern: 'kumquat' } }] }],
      ['The small kumquat is on https://kumquat.example'],
    ],
  });
  // Routing takes the word along a path outside the session, which must leave no trace either.
  await call('mutation', 'chat.routeAgent', { workspaceId: 'default', query: 'Who knows the kumquat?' });
  await chat.send('Tell me about the kumquat');
  const { inputId } = await chat.next('ui_panel');
  await chat.answerPanel(inputId, { answer: 'The small kumquat' });
  await chat.next('complete');
  // The question and the final answer can still be read, although no file holds them.
  expect(await chat.messages()).toHaveLength(2);
  // Without its first letter the word is found in both spellings, Kumquat and kumquat.
  expect(filesThatHold(app.dataDir, ['umquat'])).toEqual([]);
});
