import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { chatMessages, getDb, upsertSetting } from '#main/db/index.ts';
import { forgetByMessage } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { standIn } from '#tests/support/standIn.ts';
import { savedAnswers, SESSION, useTestRuntime, useTool } from '../runtime.fixture.ts';
import { agentRuntime } from '../theRuntime.ts';
import { sendChatMessage } from './sendChatMessage.ts';
import { startForgettingTurns } from './toldTurns.ts';

const { models, credentials } = useModelStandIns();
const t = useTestRuntime();

/**
 * Stands behind at least one run of 5000 characters in the tool's result, so finding it in a
 * request shows that the result was told to its end.
 */
const TAIL = 'Tallowgate: 45 days late';

beforeEach(() => {
  onTestFinished(standIn(agentRuntime, t.runtime));
  onTestFinished(startForgettingTurns());
  onTestFinished(() => void vi.useRealTimers());
  // Spent with the first call, so that nothing else asks the models for an answer.
  upsertSetting('w', 'monthly_budget_usd', '0.000001');
  useTool({
    name: 'list_open_invoices',
    inputSchema: {
      type: 'object',
      properties: { copies: { type: 'number' }, forget: { type: 'boolean' } },
    },
    execute: async ({ copies = 1, forget }) => {
      if (forget) forgetByMessage('an answer of another chat');
      return Array.from({ length: Number(copies) }, () => 'x'.repeat(5000)).concat(TAIL);
    },
  });
});

async function ask(content: string, modelOverride = 'claude-sonnet-5'): Promise<void> {
  // Listens before sending, or a turn that ends quickly would be missed.
  const ended = t.next('complete');
  await sendChatMessage({ sessionId: SESSION, workspaceId: 'w', content, modelOverride });
  await ended;
}

async function askWithTool(input = {}, modelOverride?: string): Promise<void> {
  models.reply({ thinking: ['Look.'] }, 'One moment.', { calls: [{ name: 'list_open_invoices', input }] });
  models.reply('Two customers.');
  await ask('Who owes us money?', modelOverride);
}

const toldNow = () => {
  const { messages } = models.requests.at(-1)!.body as { messages: { role: string; content: object[] }[] };
  // Cache marks may sit elsewhere in the next request; set to undefined, they drop out of both
  // toEqual and JSON.stringify.
  return messages.map(({ role, content }) => ({
    role,
    content: content.map((block) => ({ ...block, cache_control: undefined })),
  }));
};

test('a chat goes on with all that its models have read, word for word', async () => {
  await askWithTool();
  const before = toldNow();
  expect(JSON.stringify(before)).toContain(TAIL);
  models.reply('Tallowgate.');
  await ask('Which of them are over 30 days late?');
  const answer = { role: 'assistant', content: [{ type: 'text', text: 'Two customers.' }] };
  expect(toldNow().slice(0, -1)).toEqual([...before, answer]);
});

// The 1,800,000 ms equal the 30 minutes for which a chat stays fresh, and the comparison is
// strict, so that very moment is already too late.
test.each<[string, { between?: () => unknown; first?: () => Promise<unknown> }]>([
  [
    'half an hour later',
    { between: () => vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1_800_000 }) },
  ],
  ['once something was forgotten', { between: () => forgetByMessage(savedAnswers().at(-1)!.id) }],
  [
    'when the store says otherwise',
    { between: () => getDb().update(chatMessages).set({ content: 'Nobody.' }).run() },
  ],
  ['when something was forgotten meanwhile', { first: () => askWithTool({ forget: true }) }],
  ['after a turn that was stopped', { first: stopWithTool }],
  ['to another model than the private one', { first: () => askWithTool({}, 'tavrin-private') }],
])('%s, a chat is told as it is stored', async (_, { between, first = askWithTool }) => {
  credentials.accessToken = 'account-access';
  vi.stubEnv('TAVRIN_PROXY_URL', models.baseUrls.openai.replace(/\/v1$/, '/'));
  onTestFinished(() => void vi.stubEnv('TAVRIN_PROXY_URL', undefined));
  await first();
  // The model did read the end in the first turn, so its absence later comes from the retelling.
  expect(JSON.stringify(models.requests.at(-1)!.body)).toContain(TAIL);
  between?.();
  models.reply('Tallowgate.');
  await ask('Which of them are over 30 days late?');
  const told = JSON.stringify(toldNow());
  expect(told).toContain('list_open_invoices');
  expect(told).not.toContain(TAIL);
});

async function stopWithTool(): Promise<void> {
  models.reply({ calls: [{ name: 'list_open_invoices', input: {} }] });
  models.reply('Two cus', { stall: true });
  // With a token out, the tool's result has been read and the answer is still unfinished when the
  // stop comes.
  const answering = t.next('token');
  await sendChatMessage({ sessionId: SESSION, workspaceId: 'w', content: 'Who owes us money?' });
  await answering;
  await t.runtime.abortChat(SESSION);
}

test('a long chat rarely begins otherwise than before', async () => {
  let before: object[] = [];
  let breaks = 0;
  for (let question = 0; question < 14; question++) {
    await askWithTool({ copies: 3 });
    const now = toldNow();
    if (JSON.stringify(now.slice(0, before.length)) !== JSON.stringify(before)) breaks++;
    before = now;
  }
  // Eight turns of over 15,000 characters exceed 120,000, and three fit into the half that is
  // kept. The cut thus follows the 8th question and, five turns on, the 13th; the 9th and 14th
  // requests begin differently.
  expect(breaks).toBe(2);
  expect(JSON.stringify(before).length).toBeLessThan(180_000);
});
