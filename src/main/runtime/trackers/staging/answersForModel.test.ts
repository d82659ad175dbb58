/*
 * Follows one tool answer through a whole turn, from the tool's output to the text in the model's
 * next request, and compares that with what the database kept. Every test goes through `toldOf`,
 * which scripts two model replies: a tool call, then the end of the turn.
 */
import { expect, test } from 'vitest';
import { getDb, runWorkbenchEvidence, stagedRecords } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { builtInTools, type ToolDefinition } from '#main/tools/index.ts';
import { useTestRuntime, useTool } from '../../runtime.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

/** What the model reads after one call of a tool. */
async function toldOf(name: string, answer: unknown, definition: Partial<ToolDefinition> = {}) {
  // Without a reader at hand the staging hook leaves the answer as it was, and no handle would
  // show up.
  for (const reader of builtInTools({})) {
    if (['query_records', 'read_evidence'].includes(reader.name)) useTool(reader);
  }
  // The model calls a connection's tool by its own name, but what is registered is the dispatcher.
  const tool = name.startsWith('mcp_') ? '__mcp_dispatch' : name;
  useTool({ name: tool, sideEffects: 'external_read', execute: async () => answer, ...definition });
  models.reply({ calls: [{ name, input: {} }] });
  models.reply('Done.');
  await t.ask('Look');
  // The second request is the first to carry the tool's answer, in its last message.
  const { messages } = models.requests[1]!.body as { messages: { content: { content: string }[] }[] };
  return messages.at(-1)!.content[0]!.content;
}

const hits = (count: number) =>
  Array.from({ length: count }, (_, id) => ({ id: `n${id}`, title: `Bid ${id}`, summary: 'x'.repeat(200) }));

// Three short hits fit and nothing was cut, so `withHandle` leaves out the hint.
test('a list that is given in full comes without a word on how to read it', async () => {
  expect(JSON.parse(await toldOf('search_bids', { results: hits(3) }))).toEqual({
    results: hits(3),
    staged: { collection: 'search_bids_results', count: 3, keyField: 'id' },
  });
});

// The texts come to some 35,000 characters, the hits to about 5,000, so dropping the texts is
// enough.
test('the whole texts of notices are kept with their records', async () => {
  const texts = Object.fromEntries(hits(20).map(({ id }) => [id, `${id} `.repeat(500)]));
  const told = JSON.parse(await toldOf('search_bids', { results: hits(20), texts, cursor: 'c' })) as object;
  expect(told).toMatchObject({
    results: hits(20),
    cursor: 'c',
    hint: expect.stringContaining('query_records'),
  });
  expect(told).not.toHaveProperty('texts');
  expect(getDb().select().from(stagedRecords).all()[7]?.fields).toMatchObject({ texts: texts.n7 });
});

test('a connection answers in plain text, and what is too long can be read on', async () => {
  const mails = Array.from({ length: 200 }, (_, id) => `Message ID: m${id}\n${'word '.repeat(30)}`).join(
    '\n\n',
  );
  const picture = { type: 'image', data: btoa('pixels'), mimeType: 'image/png' };
  const told = await toldOf('mcp_a_read', [picture, { type: 'text', text: mails }]);
  const [, shown = '', evidenceId = ''] =
    /^\[A picture, which you cannot see\]\n([^]*)\n\.\.\. \[truncated[^]*\] The rest: read_evidence\(\{"evidenceId":"(.*)","offset":0\}\)$/.exec(
      told,
    ) ?? [];
  // The answer may be filed as evidence elsewhere too, so the row is found by the id the model was
  // given.
  const rest = getDb()
    .select()
    .from(runWorkbenchEvidence)
    .all()
    .find(({ id }) => id === evidenceId);
  // The cut falls on the blank line between two messages, which neither part keeps.
  expect(`${shown}\n\n${rest?.content}`).toBe(mails.trim());
});
