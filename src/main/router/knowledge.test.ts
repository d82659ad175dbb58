/*
 * Calls the knowledge and knowledge-gaps procedures directly, against a test database that the
 * knowledge functions fill. Most tests write entities, edges, claims or documents first and then
 * read the outcome back through a query such as getGraph. Direct SQL puts rows into states the
 * tests need, such as a claim that awaits review or a document scoped to one program. Calls from a
 * second workspace, `other`, show that affirming claims and generating pages stay within the
 * workspace that asks.
 */
import { expect, it } from 'vitest';
import { getSqlite } from '#main/db/index.ts';
import { addKnowledgeDoc, knowledgeCore, updateKnowledgeDoc } from '#main/knowledge/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { knowledgeRouter } from './knowledge.ts';
import { knowledgeGapsRouter } from './knowledgeGaps.ts';

useTestDatabase();

const knowledge = knowledgeRouter.createCaller({});
const inWorkspace = { workspaceId: 'w' };

/**
 * Upserting the same entity again counts as another mention of it, so one id comes back however
 * high the count. Two mentions are enough to be drawn in the graph and one is not, hence the
 * default.
 */
function add(canonicalName: string, mentions = 2, more = {}): string {
  const entity = { ...inWorkspace, type: 'organization', canonicalName, ...more } as const;
  return Array.from({ length: mentions }, () => knowledgeCore.upsertEntity(entity))[0] ?? '';
}

const addDoc = (content: string) => addKnowledgeDoc({ ...inWorkspace, title: 'Notes', content }).id;
const mentioned = async () => (await knowledge.getGraph(inWorkspace)).mentionEdges.map(({ term }) => term);

it('draws real nodes and strong edges, however many others there are', async () => {
  const [often, twice, once] = [
    add('Often', 3),
    add('Twice'),
    add('Once', 1),
    add('Mailer', 5, { type: 'tool' }),
  ];
  const link = (toEntityId: string, relation: string, weight: number) =>
    knowledgeCore.writeEdge({ ...inWorkspace, fromEntityId: often, toEntityId, relation, weight });
  // These edges lead to an entity that is not drawn. If a limit were applied before the filter,
  // 500 of them could crowd out the one edge that counts.
  for (let n = 0; n < 500; n++) link(once, `hidden ${n}`, 1);
  // Of the three links between drawn entities just `owns` survives: `supplies` is too weak at 0.6,
  // and `co_occurs` is left out even at weight 1.
  link(twice, 'supplies', 0.6);
  link(twice, 'co_occurs', 1);
  link(twice, 'owns', 1);
  expect(await knowledge.getGraph(inWorkspace)).toMatchObject({
    entities: [{ id: often }, { id: twice }],
    edges: [{ relation: 'owns' }],
  });
  // Scaffolding brings back `Once`, with its single mention, and `Mailer`, which was hidden for
  // its type despite five.
  expect((await knowledge.getGraph({ ...inWorkspace, includeScaffolding: true })).entities).toHaveLength(4);
});

it('finds names as whole words in any alphabet, as the document now stands', async () => {
  // `Caf` must not match inside CAFÉ, nor `Harbor` inside harborside. `AI` does stand as a word of
  // its own and still gets no link, while `C++` with its three characters does.
  for (const name of ['Café', 'Acme Inc.', 'Ørsted', 'C++', 'AI', 'Harbor', 'Caf', 'props']) add(name);
  // Both the name and the alias occur in the text, yet the entity gets one edge, under the alias.
  add('Kestrel Paper', 2, { aliases: ['KPM'] });
  const id = addDoc(
    'At the CAFÉ, Acme Inc. and Ørsted spoke of C++ and AI, harborside. KPM is Kestrel Paper.',
  );
  expect(await mentioned()).toEqual(['café', 'acme inc.', 'ørsted', 'c++', 'kpm']);
  updateKnowledgeDoc(id, { content: 'Harborside, by the harbor.' });
  expect(await mentioned()).toEqual(['harbor']);
  // A document that is never activated leaves the graph entirely, as a file and with its mentions.
  updateKnowledgeDoc(id, { activationMode: 'never' });
  expect(await knowledge.getGraph(inWorkspace)).toMatchObject({ files: [], mentionEdges: [] });
});

it('gives a document 20 links and an entity 10, the most mentioned first', async () => {
  const names = Array.from({ length: 25 }, (_, n) => `shop${n}`);
  names.forEach((name, n) => add(name, n < 5 ? 2 : 3));
  // Ten documents spend their 20 links on the 20 names with three mentions, which brings those to
  // their limit of 10. The eleventh finds them full and links the other five, once each.
  for (let n = 0; n < 11; n++) addDoc(names.join(' '));
  const links = Object.groupBy(await mentioned(), (term) => term);
  expect(names.map((name) => links[name]?.length)).toEqual(names.map((_, n) => (n < 5 ? 1 : 10)));
});

it('affirms what an answer taught, but no fact that awaits review', async () => {
  const metadata = { messageId: 'm' };
  const { sourceId } = knowledgeCore.captureSource({
    ...inWorkspace,
    kind: 'chat_exchange',
    content: 'Said',
    metadata,
  });
  // One mention each keeps these out of the graph, so whichever shows up later was lifted there by
  // the affirmation.
  const [kestrel, mara, unconfirmed] = [add('Kestrel', 1), add('Mara', 1), add('Unconfirmed', 1)];
  for (const [predicate, subjectEntityId] of Object.entries({ a: kestrel, b: mara, pending: unconfirmed })) {
    const targetId = knowledgeCore.writeClaim({
      ...inWorkspace,
      subjectEntityId,
      predicate,
      objectEntityId: mara,
      statement: 'S',
    });
    knowledgeCore.linkEvidence({ ...inWorkspace, targetType: 'claim', targetId, sourceId });
  }
  // The claim has the same source as the other two, so its status alone must keep it from being
  // affirmed.
  getSqlite().exec(`UPDATE knowledge_claims SET status = 'candidate' WHERE predicate = 'pending'`);
  expect(await knowledge.affirmFromAnswer({ workspaceId: 'other', assistantMessageId: 'm' })).toEqual({
    affirmed: 0,
  });
  expect(await knowledge.affirmFromAnswer({ ...inWorkspace, assistantMessageId: 'm' })).toEqual({
    affirmed: 2,
  });
  expect((await knowledge.getGraph(inWorkspace)).entities).toMatchObject([{ id: kestrel }, { id: mara }]);

  const page = await knowledge.generateWikiPage({ ...inWorkspace, entityId: kestrel });
  expect(await knowledge.getWikiPage({ ...inWorkspace, entityId: kestrel })).toMatchObject({
    id: page.projectionId,
  });
  // An entity of another workspace yields an empty result, not an error.
  expect(await knowledge.generateWikiPage({ workspaceId: 'other', entityId: kestrel })).toEqual({
    projectionId: null,
    body: null,
  });
  // The candidate claim is not counted, but its entity is: two claims, three organizations.
  expect(await knowledge.getStats(inWorkspace)).toMatchObject({
    totalClaims: 2,
    entitiesByType: { organization: 3 },
    wikiCount: 1,
  });
});

it('lists the documents that concern a program', async () => {
  const [everywhere = '', scoped = '', born = '', off = ''] = ['a', 'b', 'c', 'd'].map(addDoc);
  for (const targetId of [everywhere, scoped, born, off]) {
    await knowledge.changeApplicability({
      ...inWorkspace,
      targetType: 'knowledge_doc',
      targetId,
      scopeKey: '*',
      usage: 'context',
    });
  }
  updateKnowledgeDoc(off, { active: false });
  const rescope = getSqlite().prepare(
    'UPDATE knowledge_applicability SET scope_key = ?, origin_program_id = ? WHERE target_id = ?',
  );
  rescope.run('program:p', null, scoped);
  // This document applies to `q` but came from `p`, so listing by either program finds it.
  rescope.run('program:q', 'p', born);
  const listed = async (filter: object) =>
    new Set((await knowledge.listDocsByApplicability({ ...inWorkspace, ...filter })).map(({ id }) => id));
  // `off` has the same scope as `everywhere` and is absent because it is inactive.
  expect(await listed({ programId: 'p' })).toEqual(new Set([everywhere, scoped, born]));
  expect(await listed({ programId: 'q' })).toEqual(new Set([everywhere, born]));
  expect(await listed({ originProgramId: 'p' })).toEqual(new Set([born]));
  expect(await listed({ usage: 'instruction' })).toEqual(new Set());
});

it('tells the window why a question cannot be answered', async () => {
  await expect(
    knowledgeGapsRouter.createCaller({}).answer({ ...inWorkspace, gapId: 'g', answer: 'Yes' }),
  ).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: 'knowledge-gaps: unknown gap',
  });
});
