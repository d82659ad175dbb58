import { beforeEach, expect, it, vi } from 'vitest';
import * as db from '#main/db/index.ts';
import {
  deleteMemory,
  extractIntoGraph,
  forgetByMessage,
  getMemoryProfile,
  insertMemoryItem,
  knowledgeCore,
  listMemoryItems,
  memoryDistiller,
  memoryText,
  updateMemory,
  upsertUserProfile,
} from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { answerAboutKnowledge } from '#tests/support/standIns/offline/knowledge.ts';
import { answerAboutMemory } from '#tests/support/standIns/offline/memory.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { summarizeLastExchange } from './summarizeLastExchange.ts';

const { getDb, timestamp } = db;
const FACT = 'Our supplier for vinyl is Nordfolie.';
const OTHER_FACT = 'Our accountant is Mara Lind.';

/** Models answer once it is settled. */
let held: Promise<void>;

useTestDatabase();
const { models } = useModelStandIns({
  // Reads `held` anew for each request, so a promise that a test assigns holds up only the
  // requests made after it.
  answer: (request) => [{ pause: held }, answerAboutMemory(request) ?? answerAboutKnowledge(request) ?? ''],
});

beforeEach(() => {
  held = Promise.resolve();
  // Here the tests say when to distil.
  vi.spyOn(memoryDistiller, 'maybeDistill').mockResolvedValue();
});

function write(sessionId: string, id: string, role: 'user' | 'assistant', content: string): void {
  const now = timestamp();
  const chat = { id: sessionId, workspaceId: 'w', createdAt: now, updatedAt: now };
  // Several turns share one chat, so the session row may exist already and is then left as it is.
  getDb().insert(db.chatSessions).values(chat).onConflictDoNothing().run();
  getDb().insert(db.chatMessages).values({ id, sessionId, role, content, createdAt: now }).run();
}

/** One turn, with what is learnt of it. */
async function tell(sessionId: string, replyId: string, said: string): Promise<void> {
  // The owner's message gets its id from the reply's, so a reply id can be used only once in a
  // test.
  write(sessionId, `before ${replyId}`, 'user', said);
  write(sessionId, replyId, 'assistant', 'Noted.');
  await summarizeLastExchange(sessionId, 'w', replyId);
}

/** As exchanges stand in the graphs of older chats. */
async function fileInGraph(sessionId: string, messageId: string, said: string): Promise<void> {
  const source = { workspaceId: 'w', content: `User: ${said}\n\nAssistant: Noted.` };
  const metadata = { sessionId, messageId, capturedBy: 'memory-summarizer' };
  // The source has to be captured first, since extraction needs its id. The message id in the
  // metadata is what later leads from a reply to its claims.
  const { sourceId } = knowledgeCore.captureSource({ ...source, kind: 'chat_exchange', metadata });
  await extractIntoGraph({ ...source, sourceId, sourceKind: 'chat_exchange' });
}

/** All that an agent, a screen or a later model call could be given. */
const known = (): string =>
  JSON.stringify([
    listMemoryItems('w'),
    getDb()
      .select()
      .from(db.knowledgeClaims)
      .all()
      .filter(({ status }) => status === 'active'),
    getDb()
      .select()
      .from(db.knowledgeProjections)
      .all()
      .filter(({ stale }) => !stale),
    getDb().select().from(db.knowledgeEntities).all(),
    getDb().select().from(db.knowledgeSources).all(),
    getMemoryProfile('w'),
  ]);

it('leaves nothing of a fact and all of the others, does not learn it again, and can be told it anew', async () => {
  await tell('chat', 'first', `Order foil. ${FACT}`);
  await fileInGraph('chat', 'first', FACT);
  // Tied to the chat but to no message, so forgetting has to find it by more than the reply's id.
  insertMemoryItem({
    workspaceId: 'w',
    type: 'long_term',
    source: 'agent',
    sessionId: 'chat',
    content: 'Buy at Nordfolie',
  });
  // Waits until the clock has passed the first turn's item. Otherwise the second turn could bear
  // the same timestamp, and earlier and later would be indistinguishable.
  await vi.waitFor(() => expect(timestamp() > listMemoryItems('w').at(-1)!.createdAt).toBe(true));
  await tell('chat', 'second', OTHER_FACT);
  await fileInGraph('chat', 'second', OTHER_FACT);
  // Comes from another chat and names no message, so only its wording links it to the fact. Its
  // first sentence has to survive while the second goes, which is why it is not among the three
  // counted below.
  const echo = 'The owner ordered paint. The assistant named Nordfolie as the vinyl supplier.';
  insertMemoryItem({ workspaceId: 'w', type: 'episodic', source: 'session:later', content: echo });
  upsertUserProfile({ workspaceId: 'w', profileText: 'We make signs.' });
  await vi.waitFor(() => expect(getMemoryProfile('w').profile).toContain('Nordfolie'));
  const page = { workspaceId: 'w', kind: 'entity' as const, key: 'other', title: 'Signs', body: FACT };
  // The title gives nothing away, but the body repeats the fact and the page rests on the first
  // turn's claims. It may be removed or merely marked stale, as known() leaves stale pages out.
  knowledgeCore.writeProjection({
    ...page,
    sourceClaimIds: knowledgeCore.listClaimsFromMessage('w', 'first'),
  });

  // The fact, what the agent saved, and the summary of the chat.
  expect(forgetByMessage('first')).toEqual({ forgotten: 3 });
  expect(known()).not.toMatch(/nordfolie|vinyl|foil/i);
  // Looked at separately because known() does not cover the edges between entities.
  expect(getDb().select().from(db.knowledgeEdges).all()).toEqual([]);
  expect(known()).toContain('The owner ordered paint.');
  expect(known()).toContain('Mara Lind');

  // A further turn has the chat summarized again while the old messages are still near. Neither
  // the supplier nor the foil order of the first turn may slip back in.
  await tell('chat', 'third', 'Order ink. I prefer short mails.');
  expect(known()).not.toMatch(/nordfolie|vinyl|foil/i);
  expect(listMemoryItems('w').find(({ source }) => source === 'session:chat')?.content).toContain(
    'Order ink.',
  );

  // Forgetting does not ban the statement: told afresh in another chat, it becomes an active claim
  // again.
  await tell('next chat', 'again', FACT);
  expect(knowledgeCore.listClaimsFromMessage('w', 'again').map(knowledgeCore.getClaim)).toMatchObject([
    { statement: FACT, status: 'active' },
  ]);
});

it('stores nothing that a model was still reading when it was forgotten', async () => {
  await tell('other', 'a', OTHER_FACT);
  write('chat', 'ask', 'user', FACT);
  write('chat', 'reply', 'assistant', 'Noted.');
  const saved = {
    workspaceId: 'w',
    type: 'episodic' as const,
    source: 'manual:chat',
    sourceMessageId: 'reply',
  };
  insertMemoryItem({ ...saved, content: FACT });
  const { promise, resolve: release } = Promise.withResolvers<void>();
  // Set only now, because tell() above waits for its model answers and would never return if they
  // were held.
  held = promise;
  const work = [summarizeLastExchange('chat', 'w', 'reply'), memoryDistiller.distillWorkspace('w')];

  // Both jobs are under way and neither has stored anything of this reply, so the one item counted
  // is the saved note. Forgetting has to come before release(), or the test would miss the
  // overlap.
  expect(forgetByMessage('reply')).toEqual({ forgotten: 1 });
  release();
  await Promise.all(work);
  expect(known()).not.toContain('Nordfolie');
});

it('takes the claim and the portrait along with a deleted fact, and no other fact', async () => {
  await tell('chat', 'first', `${FACT} ${OTHER_FACT}`);
  await tell('chat', 'second', 'I prefer short mails.');
  upsertUserProfile({ workspaceId: 'w', profileText: 'We make signs.' });
  await vi.waitFor(() => expect(getMemoryProfile('w').profile).toContain('Nordfolie'));

  deleteMemory({ workspaceId: 'w', id: listMemoryItems('w')[0]!.id });
  // Read straight after the deletion, without waiting: the portrait falls back at once to the
  // owner's own text, and the distilled part returns later without the fact.
  expect(getMemoryProfile('w').profile).toBe('We make signs.');
  await vi.waitFor(() =>
    expect(getMemoryProfile('w').profile).toBe(`We make signs. I prefer short mails. ${OTHER_FACT}`),
  );
  expect(knowledgeCore.listClaimsFromMessage('w', 'first').map(knowledgeCore.getClaim)).toMatchObject([
    { statement: FACT, status: 'archived' },
    { statement: OTHER_FACT, status: 'active' },
  ]);
  // What is still in the chat does not teach it again.
  await tell('chat', 'third', 'Order ink.');
  expect(models.requests.at(-1)?.prompt).not.toContain('Nordfolie');
});

it('takes along with an older note of a whole exchange all that was drawn from it but a company fact', async () => {
  write('chat', 'ask', 'user', `${FACT} ${OTHER_FACT}`);
  write('chat', 'reply', 'assistant', 'Noted.');
  await fileInGraph('chat', 'reply', `${FACT} ${OTHER_FACT}`);
  const note = { source: 'conversation:chat', sessionId: 'chat', sourceMessageId: 'reply', content: FACT };
  const { id } = insertMemoryItem({ workspaceId: 'w', type: 'episodic', ...note });
  // This authority is all that sets the second claim apart from the first. Both were drawn from
  // the same reply, and the note is linked to that reply, so without it the deletion would archive
  // both.
  db.getSqlite()
    .prepare(`UPDATE knowledge_claims SET authority = 'user_confirmed' WHERE statement = ?`)
    .run(OTHER_FACT);
  deleteMemory({ workspaceId: 'w', id });
  expect(knowledgeCore.listClaimsFromMessage('w', 'reply').map(knowledgeCore.getClaim)).toMatchObject([
    { statement: FACT, status: 'archived' },
    { statement: OTHER_FACT, status: 'active' },
  ]);
});

it('changes nothing for a reply that left no memory item', async () => {
  await tell('chat', 'reply', 'Is Nordfolie closed on Fridays?');
  // Empties the table, so forgetting finds nothing to count. The comparison below then shows that
  // it neither touches the graph nor asks a model again.
  getDb().delete(db.memoryItems).run();
  const [before, asked] = [known(), models.requests.length];
  expect(forgetByMessage('reply')).toEqual({ forgotten: 0 });
  expect([known(), models.requests.length]).toEqual([before, asked]);
});

it('lets nothing come back that the owner deletes or corrects on the Memory page', async () => {
  const remember = (content: string, source: string, title?: string) =>
    insertMemoryItem({
      workspaceId: 'w',
      type: source.startsWith('session') ? 'episodic' : 'preference',
      content,
      source,
      title,
    });
  const tom = remember('Tom, 16, helps in the workshop on Saturdays.', 'conversation:a');
  // Says the same of Tom in other words. Deleting his entry has to cut out that sentence and keep
  // the one about the offer.
  remember('An offer for the bakery was written. Their son Tom helps in the workshop.', 'session:b', 'Tom');
  const kemi = remember('Kemi does the books.', 'conversation:a');
  // A word-for-word copy from another chat, which would bring the old statement back after the
  // correction. The next item shares only the name and has to stay, so three of the five items
  // remain.
  remember('Kemi does the books.', 'conversation:c');
  remember('Kemi ordered paint.', 'conversation:c');

  deleteMemory({ workspaceId: 'w', id: tom.id });
  updateMemory({ workspaceId: 'w', id: kemi.id, content: 'Nadia does the books.' });
  expect(listMemoryItems('w').map(memoryText).toSorted()).toEqual([
    'An offer for the bakery was written.',
    'Kemi ordered paint.',
    'Nadia does the books.',
  ]);
});
