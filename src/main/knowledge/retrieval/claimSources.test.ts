/*
 * Runs against a test database and checks how a fact drawn from a stored paper is told: with the
 * paper's title and day, only while the paper's text still says it, and only if no newer paper
 * gives another value. Each test files papers through `readPaper`, which leaves a claim tied to
 * its source, then asks a question through `facts` and compares the claim sentences that come
 * back.
 */
import { expect, test } from 'vitest';
import { getDb, knowledgeClaims } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { listLearntFacts, removeLearntFact } from '../company/learntFacts.ts';
import { addKnowledgeDoc, getKnowledgeDoc, setDocColumns } from '../docs/docStore.ts';
import { updateKnowledgeDoc } from '../docs/library.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { CAPTURED_BY_BUILD } from '../graph/sources.ts';
import { unreadDocs } from '../refresh/materials.ts';
import { markTakenIn } from '../refresh/writeRound.ts';
import { factLines } from '../wiki/pageTexts.ts';
import { retrieveKnowledge } from './retrieveKnowledge.ts';
import { tellClaims } from './tellClaims.ts';

useTestDatabase();

const workspaceId = 'w';

/** A paper that the graph has read, with the one claim that it took from it. */
function readPaper(title: string, days: string, fileMtime: string) {
  const { id } = addKnowledgeDoc({
    workspaceId,
    title,
    fileMtime,
    content: `Kestrel gives us ${days} days to pay.`,
  });
  // The assertion holds because the document was added just above and has not been taken in yet.
  const material = unreadDocs(workspaceId).find(({ refId }) => refId === id)!;
  const { sourceId } = knowledgeCore.captureSource({
    workspaceId,
    kind: 'context_file',
    content: material.read(),
    refTable: 'knowledge_docs',
    refId: id,
    metadata: { capturedBy: CAPTURED_BY_BUILD },
  });
  // Both papers must land on the same entity, since a rival value is looked for only among claims
  // with the same subject and predicate.
  const kestrel = knowledgeCore.upsertEntity({
    workspaceId,
    type: 'organization',
    canonicalName: 'Kestrel Paper',
  });
  const statement = `Kestrel Paper gives us ${days} days to pay.`;
  const claim = { subjectEntityId: kestrel, predicate: 'payment_terms', objectValue: `${days} days` };
  const targetId = knowledgeCore.writeClaim({ workspaceId, statement, ...claim });
  // Papers are found through this link; without it the claim would be told with no "(From …)"
  // behind it.
  knowledgeCore.linkEvidence({ workspaceId, targetType: 'claim', targetId, sourceId });
  markTakenIn(sourceId, material);
  return id;
}

const facts = async () =>
  (
    await retrieveKnowledge({
      workspaceId,
      query: 'How long may we take to pay Kestrel?',
      includeGraph: true,
    })
  ).graph
    .filter(({ kind }) => kind === 'claim')
    .map(({ content }) => content);

test('a fact from a paper is told with its source, until the paper says something else', async () => {
  const id = readPaper('Suppliers', '30', '2026-02-03T10:00:00.000Z');
  const fact = 'Kestrel Paper gives us 30 days to pay. (From "Suppliers", 2026-02-03.)';
  expect(await facts()).toEqual([fact]);

  updateKnowledgeDoc(id, { title: 'Who we buy from' });
  // The new title shows at once, while the day stays, and the claim survives because the stored
  // source is compared under its own old title.
  expect(await facts()).toEqual([fact.replace('Suppliers', 'Who we buy from')]);
  updateKnowledgeDoc(id, { content: 'Kestrel gives us 60 days to pay.' });
  // The graph has not read the new text, so the 30 days are dropped and no 60 days take their
  // place.
  expect(await facts()).toEqual([]);
  updateKnowledgeDoc(id, { content: 'Kestrel gives us 30 days to pay.' });
  // What counts is the text, not the time of change: once it matches the stored source again, the
  // claim is back.
  expect(await facts()).toHaveLength(1);

  const [learnt] = listLearntFacts(workspaceId);
  expect(learnt).toMatchObject({ statement: expect.stringContaining('30 days'), paper: { id } });
  removeLearntFact(workspaceId, learnt!.claimId);
  expect([...(await facts()), ...listLearntFacts(workspaceId)]).toEqual([]);
});

test('of two papers that contradict each other the newer one is believed, whichever was read last', async () => {
  // The newer paper is read first, so a rule that trusted the last reading would answer 14 days
  // here.
  const signed = readPaper('Contract', '60', '2026-02-03T10:00:00.000Z');
  readPaper('Contract of 2024', '14', '2024-02-03T10:00:00.000Z');
  expect(await facts()).toEqual([expect.stringContaining('60 days')]);
  const claims = getDb().select({ id: knowledgeClaims.id }).from(knowledgeClaims).all();
  // Both claims are still in the table and both are passed in, yet only the 60 days are told.
  expect(tellClaims(claims.map(({ id }) => id)).map(({ told }) => told)).toEqual(await facts());
  const kestrel = knowledgeCore.upsertEntity({
    workspaceId,
    type: 'organization',
    canonicalName: 'Kestrel Paper',
  });
  expect(factLines(knowledgeCore.getEntity(kestrel)!)).toEqual([
    '- Kestrel Paper gives us 60 days to pay. (From "Contract", 2026-02-03.)',
  ]);

  // Once the newer one is switched off, the older one is all that is known.
  setDocColumns(signed, {
    active: false,
    activationMode: 'never',
    updatedAt: getKnowledgeDoc(signed)!.updatedAt,
  });
  // An inactive paper no longer counts as a source, so the 60 days have no day with which to
  // overtake 2024-02-03.
  expect(await facts()).toEqual([expect.stringContaining('14 days')]);
});
