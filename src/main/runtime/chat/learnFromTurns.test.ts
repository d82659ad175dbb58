/*
 * Tests what later turns and the memory gain from the tool calls of earlier ones. Each test stands
 * a tool in, lets scripted turns call it through the real sending path, and then reads either the
 * last model request or the memory tables. The turns share one chat and run one after another, as
 * each must have ended before the next can profit from it.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import {
  connections,
  getDb,
  knowledgeClaims,
  memoryItems,
  timestamp,
  upsertSetting,
} from '#main/db/index.ts';
import { pruneStalePatterns } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { ConnectionConfigSchema } from '#shared/schemas/connectionConfig.ts';
import { standIn } from '#tests/support/standIn.ts';
import { SESSION, useTestRuntime, useTool } from '../runtime.fixture.ts';
import { agentRuntime } from '../theRuntime.ts';
import { sendChatMessage } from './sendChatMessage.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

beforeEach(() => {
  onTestFinished(standIn(agentRuntime, t.runtime));
  // Spent with the first call, so that no summary takes a scripted answer.
  upsertSetting('w', 'monthly_budget_usd', '0.000001');
});

/**
 * Every call takes one scripted answer and the closing words take another: three calls need four.
 * The wait for the end begins before the message is sent.
 */
async function work(calls: [name: string, input: object][], researchMode = false) {
  for (const [name, input] of calls) models.reply({ calls: [{ name, input }] });
  models.reply('Done.');
  const ended = t.next('complete');
  const chat = { sessionId: SESSION, workspaceId: 'w', modelOverride: 'claude-sonnet-4-6' };
  await sendChatMessage({ ...chat, content: 'Find the bids', researchMode });
  await ended;
}

test('what sources gave in earlier research is told to the next', async () => {
  useTool({
    name: 'web_search',
    sideEffects: 'external_read',
    producesExternalRecords: true,
    execute: async () => ({ hits: [{ url: 'https://a.example', snippet: 'Signs are wanted. '.repeat(30) }] }),
  });
  await work([['web_search', {}]], true);
  await work([['web_search', {}]], true);
  // Calls nothing itself; its request only has to carry what the two earlier searches taught. Both
  // gave results, hence the 100%.
  await work([], true);
  expect(JSON.stringify(models.requests.at(-1)?.body)).toMatch(
    /Prefer \(reliably productive\): [^(]+\(100%\)/,
  );
});

test('how a connection’s tool is called is remembered, without what was said, until the connection goes', async () => {
  const mail = {
    id: 'c1',
    workspaceId: 'w',
    name: 'Mail',
    type: 'mcp',
    config: ConnectionConfigSchema.parse({ transport: 'stdio', command: 'mail' }),
    createdAt: timestamp(),
  };
  getDb().insert(connections).values(mail).run();
  useTool({
    name: '__mcp_dispatch',
    // The failure is returned as a value, not thrown, and must still count as one.
    execute: async ({ query }) => (query ? { threads: [] } : { error: 'query is required' }),
  });
  // The first call fails for its wrong argument name and the second works, which makes a lesson.
  // The third has no `query` either and never works, so nothing is remembered of it.
  await work([
    ['mcp_c1_search_threads', { q: 'salary' }],
    ['mcp_c1_search_threads', { query: 'salary' }],
    ['mcp_c1_get_thread', {}],
  ]);
  // Another success with the same tool must not add a second item.
  await work([['mcp_c1_search_threads', { query: 'rent' }]]);

  // Reads the table anew at each call, so the last check sees the state after pruning.
  const items = () => getDb().select().from(memoryItems).all();
  expect(items()).toMatchObject([{ type: 'pattern', title: 'Use Mail to search threads' }]);
  expect(items()[0]?.content).toMatch(/search_threads.*query.*A call with.*"q".*failed/);
  expect(items()[0]?.content).not.toContain('salary');
  const lessons = () =>
    getDb()
      .select()
      .from(knowledgeClaims)
      .all()
      .filter(({ status }) => status === 'active');
  expect(lessons()).toMatchObject([
    {
      predicate: 'uses_pattern',
      statement: expect.stringMatching(/^search_threads: .*with query\. A call with q failed/),
    },
  ]);
  await pruneStalePatterns('c1', 'w');
  expect([items(), lessons()]).toEqual([[], []]);
});
