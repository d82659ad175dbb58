import { expect, onTestFinished, test, vi } from 'vitest';
import { agents, chatMessages, getDb, timestamp } from '#main/db/index.ts';
import {
  insertMemoryItem,
  listMemoryItems,
  memoryDistiller,
  quickCapture,
  recordCorrection,
  updateMemory,
} from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { builtInTools } from '#main/tools/index.ts';
import { chatChannel } from '#shared/schemas/agentEvent.ts';
import { GLM_5_3, TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { standIn } from '#tests/support/standIn.ts';
import { answerAboutKnowledge } from '#tests/support/standIns/offline/knowledge.ts';
import { answerAboutMemory } from '#tests/support/standIns/offline/memory.ts';
import { useTestRuntime, useTool } from '../../runtime.fixture.ts';
import { agentRuntime } from '../../theRuntime.ts';
import { createChatSession } from '../chatSessions.ts';
import { routeAgent } from '../routeAgent.ts';
import { sendChatMessage } from '../sendChatMessage.ts';

/**
 * This answers requests for which the test has queued no reply. Questions about memory and
 * knowledge get a fitting answer, and anything else gets "Noted.".
 */
const { models, credentials } = useModelStandIns({
  answer: (request) => [answerAboutMemory(request) ?? answerAboutKnowledge(request) ?? 'Noted.'],
  repliesForTurns: true,
});
const t = useTestRuntime();

/** One turn, with the notes that are made of it. */
async function say(sessionId: string, content: string, modelOverride: string): Promise<string> {
  // The listener is in place before the message is sent, so a turn that completes quickly can't be
  // missed. The id returned is that of the last assistant message in the whole table, whichever
  // chat it belongs to, so turns have to run one after the other.
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  t.runtime.on(chatChannel(sessionId), ({ type }) => type === 'complete' && resolve());
  await sendChatMessage({ workspaceId: 'w', sessionId, content, modelOverride });
  await ended;
  const answers = getDb().select().from(chatMessages).all();
  return answers.findLast(({ role }) => role === 'assistant')!.id;
}

/** The models that have read it. */
const readBy = (text: string, requests = models.requests) =>
  new Set(requests.filter(({ body }) => JSON.stringify(body).includes(text)).map(({ body }) => body.model));

test('what is noted of a private chat reaches no other model, and is remembered in the next private chat', async () => {
  onTestFinished(standIn(agentRuntime, t.runtime));
  credentials.accessToken = 'token';
  vi.stubEnv('TAVRIN_PROXY_URL', models.baseUrls.openai.replace(/\/v1$/, '/'));
  onTestFinished(() => void vi.stubEnv('TAVRIN_PROXY_URL', undefined));
  // Three of these tools read the workspace and one writes to it. They are the real ones, so what
  // they return or withhold is tested along with the turn.
  for (const tool of builtInTools({})) {
    if (['search_workspace', 'list_entities', 'get_entity', 'save_learning'].includes(tool.name))
      useTool(tool);
  }
  // So many that a model is asked which of them fit a message.
  for (let day = 1; day <= 9; day++) {
    const content = `The shop had no buyer on day ${day}.`;
    insertMemoryItem({ workspaceId: 'w', type: 'long_term', source: 'manual', content });
  }
  const chat = () => createChatSession({ workspaceId: 'w' }).id;
  const privateNotes = () => listMemoryItems('w').filter((item) => item.private);

  const first = chat();
  const learning = { statement: 'Corvus wants to buy the shop.', topic: 'Sale', category: 'business' };
  models.reply({ calls: [{ name: 'save_learning', input: learning }] });
  const reply = await say(first, 'Our buyer for the shop is Corvus. Write to them.', TAVRIN_PRIVATE);
  // The notes are made after the turn has completed, so the test waits for them. The steps below
  // need all three to be there.
  await vi.waitFor(() => expect(privateNotes()).toHaveLength(3));
  const about = { sessionId: first, assistantMessageId: reply };
  // From here to the distilling, the private notes go through the other ways in which memory is
  // written or reworked. A model asked in any of these steps leaves a request behind, which the
  // check for the buyer's name then sees.
  quickCapture({ ...about, userMessage: 'Our buyer is Corvus.', assistantMessage: 'Noted.' });
  recordCorrection({ ...about, content: 'Corvus pays a million for the shop.' });
  for (const { id } of privateNotes()) updateMemory({ workspaceId: 'w', id, title: 'Corvus and the shop' });
  await memoryDistiller.distillWorkspace('w');

  const found = [
    { name: 'search_workspace', input: { query: 'buyer of the shop' } },
    { name: 'list_entities', input: { entityType: 'memory' } },
    { name: 'get_entity', input: { entityType: 'memory', id: privateNotes()[0]!.id } },
  ];
  // A chat on the other model now searches, lists, and even asks for a private note by its real
  // id. The last call must come back as "not found", just as if there were no such note.
  models.reply({ calls: found });
  await say(chat(), 'Who is the buyer of the shop?', 'claude-sonnet-4-6');
  expect(readBy('not found. Use list_entities')).toContain('claude-sonnet-4-6');
  expect(readBy('Corvus')).toEqual(new Set([GLM_5_3]));

  // The owner lets another model go on in the chat. What Tavrin notes of that leaves out what was private.
  await say(first, 'I prefer short mails.', 'claude-sonnet-4-6');
  await vi.waitFor(() => expect(JSON.stringify(listMemoryItems('w'))).toContain('I prefer short mails'));
  // The turn itself may carry the earlier messages of this chat, so it is left out of the check.
  // Requests without tools are the work done around a turn, and there the buyer's name may still
  // have gone to the private route's model alone.
  const ownWork = models.requests.filter(({ tools }) => tools.length === 0);
  expect(readBy('Corvus', ownWork)).toEqual(new Set([GLM_5_3]));

  const question = 'Is there a buyer for our shop?';
  getDb().insert(agents).values({ id: 'sam', workspaceId: 'w', name: 'Sam', createdAt: timestamp() }).run();
  await routeAgent('w', question, TAVRIN_PRIVATE);
  expect(readBy(question)).toEqual(new Set([GLM_5_3]));
  await say(chat(), question, TAVRIN_PRIVATE);
  expect(readBy(question)).toEqual(new Set([GLM_5_3]));
  // The routing sent the same question before, so the turn is told apart by its having tools. The
  // sentence looked for was recorded as a correction in the first chat, which shows that a private
  // note does reach a later private chat.
  const turn = models.requests.find(({ tools, prompt }) => tools.length > 0 && prompt.includes(question));
  expect(JSON.stringify(turn?.body)).toContain('Corvus pays a million');
});
