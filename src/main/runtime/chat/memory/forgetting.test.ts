import { beforeEach, expect, it, vi } from 'vitest';
import * as db from '#main/db/index.ts';
import {
  deleteMemory,
  forgetByMessage,
  getMemoryProfile,
  insertMemoryItem,
  knowledgeCore,
  listMemoryItems,
  memoryDistiller,
  upsertUserProfile,
} from '#main/knowledge/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { answerAboutKnowledge } from '#tests/support/standIns/offline/knowledge.ts';
import { answerAboutMemory } from '#tests/support/standIns/offline/memory.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { summarizeActionCompletion } from './summarizeActionCompletion.ts';
import { summarizeLastExchange } from './summarizeLastExchange.ts';

const { getDb, timestamp } = db;
const FACT = 'Our supplier for vinyl is Nordfolie.';
const OTHER_FACT = 'Our accountant is Mara Lind.';

/** Models answer once it is settled. */
let held: Promise<void>;

useTestDatabase();
const { models } = useModelStandIns({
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
  getDb().insert(db.chatSessions).values(chat).onConflictDoNothing().run();
  getDb().insert(db.chatMessages).values({ id, sessionId, role, content, createdAt: now }).run();
}

/** One turn, with all that is learned of it. */
async function tell(sessionId: string, replyId: string, said: string): Promise<void> {
  write(sessionId, `before ${replyId}`, 'user', said);
  write(sessionId, replyId, 'assistant', 'Noted.');
  const { promise: extracted, resolve } = Promise.withResolvers<unknown>();
  eventBus.on('knowledge.extracted', resolve);
  await summarizeLastExchange(sessionId, 'w', replyId);
  await extracted;
  eventBus.off('knowledge.extracted', resolve);
  await summarizeActionCompletion(sessionId, 'w');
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
  await tell('chat', 'first', FACT);
  insertMemoryItem({
    workspaceId: 'w',
    type: 'long_term',
    source: 'agent',
    sessionId: 'chat',
    content: 'Buy at Nordfolie',
  });
  await vi.waitFor(() => expect(timestamp() > listMemoryItems('w').at(-1)!.createdAt).toBe(true));
  await tell('chat', 'second', OTHER_FACT);
  const echo = 'The owner ordered paint. The assistant named Nordfolie as the vinyl supplier.';
  insertMemoryItem({ workspaceId: 'w', type: 'episodic', source: 'session:later', content: echo });
  await memoryDistiller.distillWorkspace('w');
  await vi.waitFor(() => expect(getMemoryProfile('w').profile).toContain('Nordfolie'));
  const page = { workspaceId: 'w', kind: 'entity' as const, key: 'other', title: 'Signs', body: FACT };
  knowledgeCore.writeProjection({
    ...page,
    sourceClaimIds: knowledgeCore.listClaimsFromMessage('w', 'first'),
  });

  expect(forgetByMessage('first')).toEqual({ forgotten: 3 });
  expect(known()).not.toMatch(/nordfolie|vinyl/i);
  expect(getDb().select().from(db.knowledgeEdges).all()).toEqual([]);
  expect(known()).toContain('The owner ordered paint.');
  expect(knowledgeCore.listClaimsFromMessage('w', 'second').map(knowledgeCore.getClaim)).toMatchObject([
    { statement: OTHER_FACT, status: 'active' },
  ]);

  await tell('chat', 'third', 'I prefer short mails.');
  expect(known()).not.toMatch(/nordfolie|vinyl/i);
  expect(listMemoryItems('w').find(({ source }) => source === 'session:chat')?.content).toContain(
    'Mara Lind',
  );

  await tell('next chat', 'again', FACT);
  const [claim] = knowledgeCore.listClaimsFromMessage('w', 'again').map(knowledgeCore.getClaim);
  expect([claim?.status, knowledgeCore.getEntity(claim!.subjectEntityId!)?.status]).toEqual([
    'active',
    'active',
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
  const checked = vi.spyOn(knowledgeCore, 'getSource');
  const { promise, resolve: release } = Promise.withResolvers<void>();
  held = promise;
  const work = [
    summarizeLastExchange('chat', 'w', 'reply'),
    summarizeActionCompletion('chat', 'w'),
    memoryDistiller.distillWorkspace('w'),
  ];

  expect(forgetByMessage('reply')).toEqual({ forgotten: 1 });
  release();
  await Promise.all(work);
  await vi.waitFor(() => expect(checked).toHaveBeenCalled());
  expect(known()).not.toContain('Nordfolie');
});

it('takes the claims, the learning and the portrait along with a deleted note, but no company fact', async () => {
  await tell('chat', 'first', `${FACT} ${OTHER_FACT}`);
  await tell('chat', 'second', 'I prefer short mails.');
  await memoryDistiller.distillWorkspace('w', { regenerateProfile: false });
  upsertUserProfile({ workspaceId: 'w', profileText: 'We make signs.' });
  await vi.waitFor(() => expect(getMemoryProfile('w').profile).toContain('Nordfolie'));
  db.getSqlite()
    .prepare(`UPDATE knowledge_claims SET authority = 'user_confirmed' WHERE statement = ?`)
    .run(OTHER_FACT);

  deleteMemory({ workspaceId: 'w', id: listMemoryItems('w')[0]!.id });
  expect(getMemoryProfile('w').profile).toBe('We make signs.');
  await vi.waitFor(() => expect(getMemoryProfile('w').profile).toBe('We make signs. I prefer short mails.'));
  expect(knowledgeCore.listClaimsFromMessage('w', 'first').map(knowledgeCore.getClaim)).toMatchObject([
    { statement: FACT, status: 'archived' },
    { statement: OTHER_FACT, status: 'active' },
  ]);
});

it('changes nothing for a reply that left no memory item', async () => {
  await tell('chat', 'reply', 'Nordfolie delivers within three days.');
  const [before, asked] = [known(), models.requests.length];
  expect(forgetByMessage('reply')).toEqual({ forgotten: 0 });
  expect([known(), models.requests.length]).toEqual([before, asked]);
});
