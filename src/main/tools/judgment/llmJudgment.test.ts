import { expect, test } from 'vitest';
import { getDb, knowledgeDocs, llmUsage, timestamp, upsertSetting } from '#main/db/index.ts';
import { insertMemoryItem } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { runStaging } from '../records/runStaging.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { llmJudgment } from './llmJudgment.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

const context = toolContext({ runId: 'r' });
const judge = (input: object) => llmJudgment.execute({ goal: 'Score them.', ...input }, context);
const inputs = { hits: Array.from({ length: 120 }, (_, index) => index), topic: 'signs' };

test('reads staged records itself, and says what it left out', async () => {
  // The filter n > 0 drops k0 and leaves 501 records, one more than the 500 that are read, which
  // is why "bids" is reported as truncated.
  for (let n = 0; n < 502; n++) runStaging.stageRecord(context.task, 'bids', `k${n}`, { n, text: 'long' });
  models.reply('{"items":[1]}');
  expect(await judge({ inputs, collection: 'bids', where: { n: { gt: 0 } }, select: ['n'] })).toMatchObject({
    results: { items: [1] },
    recordsRead: 500,
    truncatedInputs: ['hits', 'bids'],
  });
  const sent = JSON.parse(models.requests[0]!.prompt);
  // Of the 120 hits 50 are sent, while the short topic goes whole. The first record is k1, and
  // select has removed its long text.
  expect([sent.inputs.hits.length, sent.inputs.topic, sent.records[0]]).toEqual([
    50,
    'signs',
    { key: 'k1', n: 1 },
  ]);
  expect(getDb().select().from(llmUsage).all()).toMatchObject([{ usageType: 'judgment_tool' }]);
});

test('asks no model about nothing', async () => {
  expect(await judge({ inputs: {} })).toHaveProperty('error');
  // An operator that the filter does not know has to give an error, not an empty result.
  expect(await judge({ collection: 'bids', where: { n: { near: 1 } } })).toHaveProperty('error');
  // An empty collection is no error: it gives a count of zero and a note. This needs a store
  // without the records that the first test staged for the same run.
  expect(await judge({ collection: 'bids' })).toMatchObject({ recordsRead: 0, note: expect.any(String) });
  expect(models.requests).toEqual([]);
});

test('an answer of another shape is sent back once, and one that was cut off is no result', async () => {
  const outputSchema = { properties: { items: { type: 'array', items: { required: ['score'] } } } };
  // Two replies for one call: the first lacks a score, which the second request must name by its
  // path; the second has an object for the array, and that ends in an error without a third
  // request.
  models.reply('{"items":[{}]}');
  models.reply('{"items":{}}');
  expect(await judge({ inputs, outputSchema })).toEqual({
    error: expect.stringContaining('of the type array'),
  });
  expect(models.requests[1]?.prompt).toContain('answer.items[0].score is missing');
  // The first item is complete and would fit the schema, yet the call must fail: a shortened list
  // could pass for the full one.
  models.reply('{"items":[{"score":1},{"sco', { cutOff: true });
  expect(await judge({ inputs, outputSchema })).toEqual({ error: expect.stringContaining('cut off') });
});

test('works with the key of another vendor', async () => {
  // Only this vendor has a key now, so the call succeeds only if the tool does not insist on one
  // particular vendor.
  credentials.keys = { google: 'key-g' };
  models.reply('{"text":"Dear Ann"}');
  expect(await judge({ inputs })).toMatchObject({ results: { text: 'Dear Ann' } });
});

test('a text for people outside is written by a better model, which knows whose it is and by which rules', async () => {
  upsertSetting(DEFAULT_WORKSPACE_ID, 'user_name', 'Sam Field');
  const now = timestamp();
  const rule = { id: 'rule', title: 'How we write', content: 'Promise no date.', folder: 'Guidelines' };
  // Stored as a document that is always active, so the call need not mention it for the writer to
  // receive it.
  getDb()
    .insert(knowledgeDocs)
    .values({
      ...rule,
      workspaceId: context.workspaceId,
      activationMode: 'always',
      createdAt: now,
      updatedAt: now,
    })
    .run();
  const ban = { type: 'preference', source: 'agent', forbids: true, content: 'Ben is on no list.' } as const;
  insertMemoryItem({ ...ban, workspaceId: context.workspaceId });
  // The same input goes out twice, first with no model named, then as "writer", so differences
  // between the two requests come from that choice. Each round queues its own reply.
  for (const model of [undefined, 'writer']) {
    models.reply('{"text":"Dear Ann"}');
    await judge({ inputs, model });
  }
  // Requests are kept in the order of the calls. The whole body is searched, so it does not matter
  // in which part of a request a text stands.
  const [sorter, writer] = models.requests.map(({ body }) => JSON.stringify(body));
  expect(sorter).not.toMatch(/Sam Field|Promise no date/);
  expect(writer).toMatch(/Sam Field.*Promise no date/s);
  // Whoever checks what is to go out needs it as well.
  for (const asked of [sorter, writer]) expect(asked).toContain(ban.content);
  expect(models.requests.map(({ model }) => model)).toEqual(['claude-haiku-4-5', 'claude-sonnet-5']);
});
