import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  agents,
  artifacts,
  connections,
  datasets,
  feedItems,
  getDb,
  knowledgeDocs,
  knowledgeGapSignals,
  playbooks,
  timestamp,
} from '#main/db/index.ts';
import { normalizeKnowledgeContent } from '#main/lib/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { standIn, type StandIns } from '#tests/support/standIn.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { marpToPresentation } from '#shared/slides/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getEntity } from './getEntity.ts';
import { listEntities } from './listEntities.ts';
import { searchArtifactContent } from './searchArtifactContent.ts';
import { searchWorkspace, type WorkspaceHit } from './searchWorkspace.ts';

useTestDatabase();

const now = timestamp();
/**
 * One moment for all rows, so tests that depend on age have to set a time of their own.
 */
const times = { createdAt: now, updatedAt: now, lastModified: now };

/**
 * With isBlocks false the text is stored as it stands, which lets a test count offsets by hand;
 * otherwise it is turned into blocks first.
 */
const addDocument = (id: string, text: string, workspaceId = 'w', isBlocks = true) =>
  getDb()
    .insert(artifacts)
    .values({
      ...times,
      id,
      workspaceId,
      name: id,
      type: 'document',
      content: isBlocks ? normalizeKnowledgeContent(text) : text,
      contentFormat: isBlocks ? 'blocknote' : 'markdown',
    })
    .run();

/**
 * The folder decides the kind: these tests expect a document in Guidelines to be a guideline and
 * one in another folder to be a context file.
 */
const addKnowledge = (id: string, folder: string, content: string) =>
  getDb()
    .insert(knowledgeDocs)
    .values({ ...times, id, workspaceId: 'w', title: id, folder, content })
    .run();

/**
 * A context with a room scope; without one the tools do not ask the room directory at all.
 */
const inRoom = toolContext({ roomScope: { roomId: 'r', programId: 'p' } });
let takeBack: () => void;
beforeEach(() => {
  // The room may read one artifact and one guideline. Types without a set, such as context_file,
  // are refused altogether by the check below.
  const readable = { artifact: new Set(['shown']), guideline: new Set(['rule']) };
  const rooms: StandIns<typeof programRooms> = {
    getProgramRoomAccessSet: () => ({ connectionIds: new Set(), entityIds: readable }),
    programRoomCanReadEntity: (access, type, id) => access.entityIds[type]?.has(id) === true,
  };
  // standIn returns the function that undoes it, which must run after each test so that the real
  // directory is back.
  takeBack = standIn(programRooms, rooms);
});
afterEach(() => takeBack());

const search = async (input: object, context = toolContext()) =>
  ((await searchWorkspace.execute({ ...input }, context)) as { matches: WorkspaceHit[] }).matches;
const idsOf = (hits: WorkspaceHit[]) => hits.map(({ entityType, id }) => `${entityType} ${id}`);

test('finds things of all kinds, those that are named so first', async () => {
  addDocument('Heron report', 'Nothing else');
  // The 460 characters in front push the match away from the start, so a snippet that simply took
  // the beginning would miss it.
  addDocument('Birds', `${'Many words come first. '.repeat(20)}The heron stands in the water.`);
  addKnowledge('Ponds', 'Guidelines', 'Feed no heron');
  // Many strong matches in another workspace, which must neither show up nor crowd out the few
  // that belong here.
  for (let index = 0; index < 60; index++) addDocument(`other ${index}`, 'heron heron', 'other');
  // This connection belongs to another workspace and is still expected among the hits: connections
  // are found across workspaces.
  getDb()
    .insert(connections)
    .values({
      ...times,
      id: 'c',
      workspaceId: 'default',
      name: 'Heron CRM',
      type: 'mcp',
      config: {} as never,
    })
    .run();
  // The second agent also has the word in its name, yet it is missing from the expected hits, so
  // its kind of id is held back from search.
  getDb()
    .insert(agents)
    .values([
      { ...times, id: 'a', workspaceId: 'w', name: 'Heron watcher', role: 'Looks out' },
      { ...times, id: 'agent-builder-w', workspaceId: 'w', name: 'Heron builder' },
    ])
    .run();

  // Names come before contents: the first three hits have the word in their names, the last two
  // only in their text.
  const hits = await search({ query: 'where is the heron?' });
  expect(idsOf(hits)).toEqual([
    'artifact Heron report',
    'connection c',
    'agent a',
    'guideline Ponds',
    'artifact Birds',
  ]);
  expect(hits[0]?.score).toBe(1.2);
  expect(hits[2]).toEqual({
    entityType: 'agent',
    id: 'a',
    name: hits[2]!.name,
    description: 'Looks out',
    score: 1.18,
  });
  // The leading ellipsis shows that the window was moved to the sentence with the match.
  expect(hits.at(-1)?.snippet).toMatch(/^….*The heron stands in the water\.$/);
  // The only knowledge document with the word is a guideline, so a search among context files
  // stays empty.
  expect(idsOf(await search({ query: 'heron', entityType: 'context_file' }))).toEqual([]);
});

test('a record is found by what its card shows', async () => {
  const card = { ...times, workspaceId: 'w', topic: 't', headline: 'Bridge works', teaser: 'Due soon' };
  getDb()
    .insert(feedItems)
    .values({
      ...card,
      id: 'f',
      itemKey: 'k',
      recordType: 'rfp_opportunity',
      payload: { agency: 'City of Ulm', hidden: 'x', locations: ['a', 'b'] },
    })
    .run();
  const [hit] = await search({ query: 'bridge', entityType: 'record' });
  // The hidden field is in the payload but not on the card, so it stays out. The list of locations
  // is joined with a comma.
  expect(hit?.snippet).toBe('Bridge works\nDue soon\nAgency: City of Ulm\nLocation: a, b');
});

test('a run of a room finds only what the room may read', async () => {
  addDocument('shown', 'A heron');
  addDocument('hidden', 'A heron');
  addKnowledge('rule', 'Guidelines', 'heron');
  addKnowledge('file', 'General', 'heron');
  expect(idsOf(await search({ query: 'heron' }, inRoom))).toEqual(['artifact shown', 'guideline rule']);

  const find = async (artifactId?: string) =>
    (await searchArtifactContent.execute({ query: 'heron', artifactId }, inRoom)) as { totalMatches: number };
  expect(await find()).toMatchObject({ results: [{ artifactId: 'shown' }] });
  // An artifact and a context file that the room may not read give the same answer as a text that
  // is not there.
  expect([await find('hidden'), await find('file')]).toEqual(Array(2).fill({ results: [], totalMatches: 0 }));
  // The id belongs to no artifact, so the search goes on to the knowledge documents and names the
  // kind it found.
  expect(await find('rule')).toMatchObject({
    totalMatches: 1,
    knowledgeDocument: { entityType: 'guideline' },
  });
});

interface Found {
  results: { artifactId: string; matchOffset: number; excerpt: string }[];
  totalMatches: number;
}
const find = async (input: object) =>
  (await searchArtifactContent.execute({ ...input }, toolContext())) as Found;

test('finds no table that another chat or run has read for itself, and that may be out of date', async () => {
  const kept = { ...times, workspaceId: 'w', name: 'repairs', storagePath: '' };
  // Four tables of the same name that differ just in scope: this chat, another chat, a run and the
  // whole workspace.
  getDb()
    .insert(datasets)
    .values([
      { ...kept, id: 'own', scopeKind: 'session', scopeId: 'chat' },
      { ...kept, id: 'older', scopeKind: 'session', scopeId: 'older chat' },
      { ...kept, id: 'of a run', scopeKind: 'run', scopeId: 'run' },
      { ...kept, id: 'kept', scopeKind: 'workspace' },
    ])
    .run();
  const found = await search({ query: 'repairs' }, toolContext({ sessionId: 'chat' }));
  // Sorted, because the order of equal names is not what is tested here.
  expect(idsOf(found).toSorted()).toEqual(['dataset kept', 'dataset own']);
});

test('a workflow is read with the rules that a change of them replaces', async () => {
  const guardrails = ['Never write to Ruth.'];
  getDb()
    .insert(playbooks)
    .values({ ...times, id: 'p', workspaceId: 'w', name: 'Reminders', guardrails })
    .run();
  expect(await getEntity.execute({ entityType: 'playbook', id: 'p' }, toolContext())).toMatchObject({
    guardrails,
  });
});

test('finds a text in documents with the lines around it', async () => {
  // The bold letters split the word Heron in the stored blocks, while the text that is searched
  // has it in one piece.
  addDocument('lines', ['one', 'two', 'The **He**ron', 'four', 'five', 'six'].join('\n\n'));
  addDocument('plain', 'heron', 'w', false);
  // Naming the document matters: a search through all of them first looks for each word in the
  // stored content, where this one is broken up.
  expect((await find({ query: 'the heron', artifactId: 'lines' })).totalMatches).toBe(1);
  expect(await find({ query: 'three' })).toEqual({ results: [], totalMatches: 0 });
  // The text reads one, two, The Heron, four, five, six on lines of their own. The lines before
  // four take 4 + 4 + 10 characters, hence offset 18, and one line on either side gives the
  // excerpt.
  expect((await find({ query: 'FOUR', contextLines: 1 })).results).toEqual([
    { artifactId: 'lines', artifactName: 'lines', matchOffset: 18, excerpt: 'The Heron\nfour\nfive' },
  ]);
  // By default two lines are added on either side; before the first line there is nothing to add.
  expect((await find({ query: 'one' })).results[0]?.excerpt).toBe('one\ntwo\nThe Heron');
});

test('stops at the wanted number of matches, none of which overlap', async () => {
  addDocument('plain', 'aaa über (x) ababab', 'w', false);
  const offsets = async (query: string, maxResults?: number) =>
    (await find({ query, maxResults })).results.map(({ matchOffset }) => matchOffset);
  // In aaa the search goes on behind the first match, so the pair that starts at 1 is not found.
  expect(await offsets('aa')).toEqual([0]);
  expect(await offsets('ab')).toEqual([13, 15, 17]);
  expect(await offsets('AB', 2)).toEqual([13, 15]);
  // Zero is a valid wish for no matches and does not fall back to the default.
  expect(await offsets('ab', 0)).toEqual([]);
  // Brackets are taken literally, and upper and lower case match beyond the ASCII letters too.
  expect(await offsets('ÜBER (x)')).toEqual([4]);
  expect(await offsets('(')).toEqual([9]);
  // A query of blanks counts as no query.
  expect(await find({ query: ' ' })).toEqual({ error: 'query is required' });
});

test('lists things by type and reads one in full, within what a room may read', async () => {
  addDocument('shown', '# Birds\n\n* heron');
  addDocument('hidden', 'secret');
  addKnowledge('rule', 'Guidelines', 'Feed no birds');
  getDb()
    .insert(connections)
    .values({
      ...times,
      id: 'c',
      workspaceId: 'default',
      name: 'CRM',
      type: 'mcp',
      config: { env: 'key' } as never,
    })
    .run();
  const read = (entityType: string, id: string, context = toolContext()) =>
    getEntity.execute({ entityType, id }, context) as Promise<Record<string, unknown>>;
  const list = (entityType: string, limit?: number, context = toolContext()) =>
    listEntities.execute({ entityType, limit }, context);

  // Two documents exist, so a limit of 1 leaves one over and more is true.
  expect(await list('artifact', 1)).toMatchObject({ count: 1, more: true });
  // The hidden document is filtered out before counting, so more does not give away that it
  // exists.
  expect(await list('artifact', 5, inRoom)).toEqual({
    entities: [{ id: 'shown', name: 'shown' }],
    count: 1,
    more: false,
  });
  // The guideline is in the same table as context files, yet it must not be listed as one.
  expect(await list('context_file')).toMatchObject({ entities: [] });
  // The star of the list comes back as a dash, since the content went through blocks.
  expect(await read('artifact', 'shown')).toMatchObject({ name: 'shown', content: '# Birds\n\n- heron' });
  const deck = JSON.stringify(marpToPresentation('# Market\n- June\n<!-- notes: Be brief. -->'));
  getDb()
    .insert(artifacts)
    .values({ ...times, id: 'deck', workspaceId: 'w', name: 'deck', type: 'slides', content: deck })
    .run();
  // A plain read gives the words of a deck, its notes included, and not the stored JSON.
  expect(await read('artifact', 'deck')).toMatchObject({ content: 'Market\nJune\nBe brief.' });
  const draftContent = normalizeKnowledgeContent('Two herons');
  getDb().update(artifacts).set({ draftContent }).where(eq(artifacts.id, 'shown')).run();
  // The draft set above wins over the saved content.
  expect(await read('artifact', 'shown')).toMatchObject({ content: 'Two herons' });
  expect(await read('guideline', 'rule')).toMatchObject({ name: 'rule', content: 'Feed no birds' });
  expect(await read('artifact', 'hidden', inRoom)).toHaveProperty('error');
  // The id exists, but as a guideline, so the wrong type gives an error.
  expect(await read('context_file', 'rule')).toHaveProperty('error');
  // What the configuration of a connection holds must not reach the answer.
  expect(JSON.stringify(await read('connection', 'c'))).not.toContain('key');
});

// Of the five searches only the last leaves a signal. The first finds something, the second looks
// at one type, the third is private and the fourth sees just what its room may read, so an empty
// result there proves no gap.
test('only a search of everything that finds nothing is a sign of missing knowledge', async () => {
  addDocument('terms', 'Payment within thirty days');
  await searchWorkspace.execute({ query: 'payment' }, toolContext());
  await searchWorkspace.execute({ query: 'payment', entityType: 'todo' }, toolContext());
  await searchWorkspace.execute({ query: 'buyer' }, toolContext({ private: true }));
  await searchWorkspace.execute({ query: 'roof' }, inRoom);
  await searchWorkspace.execute({ query: 'warranty' }, toolContext());
  expect(getDb().select().from(knowledgeGapSignals).all()).toMatchObject([
    { kind: 'retrieval_empty', question: 'warranty' },
  ]);
});

test('an older paper comes with what was written since, which a turn is told once', async () => {
  addKnowledge('Handbook', 'Staff', 'You get 18 days off.');
  addKnowledge('Minutes', 'Meetings', 'Annual leave goes up to 22.');
  // Makes the handbook older than the minutes, which keep the present time; otherwise neither
  // would be the later paper.
  getDb()
    .update(knowledgeDocs)
    .set({ fileMtime: '2023-04-11T09:00:00.000Z' })
    .where(eq(knowledgeDocs.id, 'Handbook'))
    .run();
  const says = 'Annual leave goes up to 22.';
  // Both reads share this context, since what a turn has been told is remembered there; a new
  // context, as in the search below, is told again.
  const context = toolContext();
  const read = () => getEntity.execute({ entityType: 'context_file', id: 'Handbook' }, context);
  expect(await read()).toMatchObject({ changedOn: '2023-04-11', laterPapers: [{ id: 'Minutes', says }] });
  expect(await read()).not.toHaveProperty('laterPapers');
  expect(await searchWorkspace.execute({ query: 'days off' }, toolContext())).toMatchObject({
    matches: [{ id: 'Handbook', changedOn: '2023-04-11' }],
    laterPapers: [{ id: 'Minutes', says }],
  });
});
