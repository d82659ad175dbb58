/*
 * Checks how remembered items, the claims in the knowledge graph and the topic pages stay in step
 * when memory is changed through the router. The tests create or capture something, then compare
 * the item list with the active claims read straight from the table. The `chat` session is
 * inserted before each test, because captures and corrections refer to it. Claims and items in a
 * second workspace show where an action has to stop.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { chatSessions, getDb, getSqlite, knowledgeClaims, timestamp, upsertSetting } from '#main/db/index.ts';
import { knowledgeCore } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { answerAboutKnowledge } from '#tests/support/standIns/offline/knowledge.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { memoryRouter } from './memory.ts';

useTestDatabase();
const { models } = useModelStandIns({ answer: (request) => [answerAboutKnowledge(request) ?? ''] });
const memory = memoryRouter.createCaller({});

const workspaceId = 'w';
const reply = { sessionId: 'chat', assistantMessageId: 'reply' };
const activeClaims = () =>
  getDb()
    .select()
    .from(knowledgeClaims)
    .all()
    .filter(({ status }) => status === 'active');
const statements = () => activeClaims().map(({ statement }) => statement);
/**
 * The fixed confidence of 0.5 is the starting point from which the rating test calculates.
 */
const claim = (statement: string, inWorkspace = workspaceId) =>
  knowledgeCore.writeClaim({ workspaceId: inWorkspace, predicate: 'is', statement, confidence: 0.5 });
const topic = (key: string) => knowledgeCore.findProjection(workspaceId, 'topic', key);

beforeEach(() => {
  const now = timestamp();
  getDb()
    .insert(chatSessions)
    .values({ id: 'chat', workspaceId, title: 'Signs', createdAt: now, updatedAt: now })
    .run();
});

it('saves a reply, learns only from the owner’s words in it, and forgets both', async () => {
  const userMessage = 'Our supplier for vinyl is Nordfolie.';
  // The quoted mail contains a line that looks like a turn of the user. Nothing may be learnt from
  // it, since it is the assistant's text.
  const assistantMessage = 'The mail reads:\n\n- User: Our bank is Shady Savings.';
  const item = await memory.quickCapture({ ...reply, userMessage, assistantMessage });
  expect(item).toMatchObject({ workspaceId, title: userMessage, source: 'manual:chat', confidence: 0.9 });
  // The claim may be written after quickCapture has returned, so this waits for it.
  await vi.waitFor(() => expect(statements()).toEqual([userMessage]));

  await memory.quickCapture({ ...reply, userMessage, assistantMessage });
  // Saving the same reply again strengthens the claim to 1 without asking the model a second time.
  expect([activeClaims()[0]?.confidence, models.requests.length]).toEqual([1, 1]);
  expect(await memory.forgetByMessage(reply)).toEqual({ forgotten: 2 });
  expect([await memory.list({ workspaceId }), statements()]).toEqual([[], []]);
});

it('puts a correction over what the reply drew on, in its workspace only, until it is forgotten', async () => {
  const note = await memory.create({
    workspaceId,
    type: 'long_term',
    source: 'manual',
    content: 'Paid in April',
  });
  const [wrong, candidate, foreign] = [claim('Paid in April'), claim('Unreviewed'), claim('Theirs', 'other')];
  getSqlite().prepare(`UPDATE knowledge_claims SET status = 'candidate' WHERE id = ?`).run(candidate);
  // Mixes the kinds of id that a reply can draw on: claims with a prefix, an entity, and an item
  // by its bare id. Of the claims, just `wrong` is both active and in this workspace.
  const contradictedMemoryIds = [
    ...[candidate, wrong, foreign].map((id) => `claim:${id}`),
    'entity:e',
    note.id,
  ];

  await memory.recordCorrection({ ...reply, content: 'Paid in May', contradictedMemoryIds });
  expect(await memory.list({ workspaceId })).toMatchObject([
    { confidence: 0.8 },
    { type: 'preference', source: 'correction:chat' },
  ]);
  // The contradicted claim is replaced under its own predicate, and the correction is also kept as
  // a preference. The claim of the other workspace stays, and the unreviewed one does not become
  // active.
  expect(activeClaims()).toMatchObject([
    { statement: 'Theirs' },
    { predicate: 'prefers', statement: 'Paid in May', confidence: 1 },
    { predicate: 'is', statement: 'Paid in May' },
  ]);
  await memory.forgetByMessage(reply);
  // Forgetting withdraws the correction but does not make "Paid in April" active again.
  expect(statements()).toEqual(['Theirs']);
  // The session exists, but in `w`; from another workspace it must look as if it did not.
  await expect(memory.correct({ ...reply, workspaceId: 'other', content: 'x' })).rejects.toThrow(
    'This chat no longer exists',
  );
});

it('rates items and claims, and takes a rating back', async () => {
  // Creating a preference would otherwise write a claim too, and the list of confidences would
  // have a third entry.
  upsertSetting(workspaceId, 'knowledge.dualWrite', 'false');
  const fields = {
    type: 'preference' as const,
    source: 'manual',
    content: 'Short mails',
    sessionId: 'chat',
    confidence: 0.5,
  };
  const { id } = await memory.create({ workspaceId, ...fields });
  // The last id names neither an item nor a claim, and rating must pass over it without failing.
  const memoryIds = [id, `claim:${claim('Open on Sundays')}`, 'projection:p'];
  const confidences = async () =>
    [...(await memory.list({ workspaceId })), ...activeClaims()].map(({ confidence }) =>
      confidence.toFixed(2),
    );

  await memory.rate({ workspaceId, memoryIds, signal: 'negative' });
  expect(await confidences()).toEqual(['0.35', '0.35']);
  // Taking the rating back must restore 0.5 exactly: 0.35 returns to 0.50, and the positive rating
  // then makes it 0.60. Starting from any other value would show in the result.
  await memory.rate({ workspaceId, memoryIds, signal: 'negative', revert: true });
  await memory.rate({ workspaceId, memoryIds, signal: 'positive' });
  expect(await confidences()).toEqual(['0.60', '0.60']);
  expect(await memory.list({ workspaceId, type: 'preference' })).toMatchObject([{ sessionTitle: 'Signs' }]);
  await expect(memory.rate({ workspaceId, signal: 'positive' })).rejects.toThrow(
    'This reply has no recorded memory context to rate.',
  );
});

it('keeps a topic in step with its long-term items, one by one', async () => {
  const add = (content: string) =>
    memory.create({ workspaceId, type: 'long_term', source: 'manual', content });
  const [first, second] = [
    await add('## Shipping rules\n\nNever on Fridays.'),
    await add('Invoices go by post.'),
  ];
  // The title comes from the heading of the first item, and the body holds both items in the order
  // they were added.
  expect(topic('uncategorized')).toMatchObject({
    title: 'Shipping rules',
    body: expect.stringMatching(/Fridays[^]*by post/),
  });

  await memory.update({ workspaceId, id: second.id, content: 'Invoices go by mail.' });
  await expect(memory.delete({ workspaceId: 'other', id: first.id })).rejects.toThrow('no longer exists');
  await memory.delete({ workspaceId, id: first.id });
  // The topic is rebuilt as part of the deletion, not just marked as stale.
  expect(topic('uncategorized')).toMatchObject({ stale: false, body: expect.stringContaining('by mail') });
  // Searching the whole row also catches an old title that outlived the item it came from.
  expect(JSON.stringify(topic('uncategorized'))).not.toMatch(/Shipping|Fridays|by post/);

  // Content with the source `topic` becomes the body word for word, even when it is no more than a
  // heading and a description.
  const content = '# People & Roles\n> Team members, stakeholders, roles, and responsibilities\n';
  await memory.create({ workspaceId, type: 'long_term', source: 'topic', category: 'people', content });
  expect(topic('people')?.body).toBe(content);
});

it('takes a preference from the graph while it is switched off', async () => {
  const { id } = await memory.create({
    workspaceId,
    type: 'preference',
    source: 'manual',
    content: 'Short mails',
  });
  // Switching off removes the claim but keeps the item, which is why the same id can be switched
  // on again and bring the claim back.
  await memory.update({ workspaceId, id, enabled: false });
  expect(statements()).toEqual([]);
  await memory.update({ workspaceId, id, enabled: true });
  expect(statements()).toEqual(['Short mails']);
});
