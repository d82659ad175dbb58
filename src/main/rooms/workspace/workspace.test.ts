/*
 * Runs the room's workspace modules together against a test database, with a fresh room for each
 * test. Most tests go through the public functions, and change rows directly only to bring about
 * what those functions must withstand: damaged records, deleted sources, an archived program or a
 * session with another agent. The cases cover kept files, standing rules, sources, pins, saved
 * knowledge, clearing a room and the knowledge text given to a turn.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import {
  agents,
  artifacts,
  chatSessions,
  getDb,
  knowledgeDocs,
  programRoomKnowledge,
  programs,
  upsertSetting,
} from '#main/db/index.ts';
import {
  addKnowledgeDoc,
  changeKnowledgeApplicability,
  getKnowledgeDoc,
  projectKnowledgeContent,
} from '#main/knowledge/index.ts';
import { MAX_PINNED_WALL_TABS } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { providePrograms } from '../directory/directory.ts';
import { addAgent, addRoom, WORKSPACE as W } from '../definitions/room.fixture.ts';
import { changeExtras, readExtras, setAddedCrewAgentIds } from './extrasRecord.ts';
import { renderProgramKnowledge, roomMaterialText } from './knowledgeBlock.ts';
import { addMaterial, keepProvidedSourceAtCreation, roomsKeepingMaterial } from './materials.ts';
import { readRoomExtras } from './roomExtras.ts';
import { readProgramSource } from './roomSources.ts';
import {
  clearAllProgramKnowledge,
  listProgramKnowledge,
  removeProgramKnowledge,
  saveProgramKnowledge,
} from './savedKnowledge.ts';
import { addStandingRule, findRule } from './standingRules.ts';
import { listWallTabs, pinWallTab } from './wallTabs.ts';
import { addAnswer, addDocument, attachKnowledge } from './workspace.fixture.ts';

useTestDatabase();

const P = 'orders';
let sessionId: string;
// `sessionId` is set anew before each test, so helpers may use it only while a test runs.
beforeEach(() => {
  onTestFinished(providePrograms());
  ({ sessionId } = addRoom());
});

/**
 * Ties the document to the room's session, which makes it one of the room's own documents.
 */
const made = (id: string) => addDocument(id, { createdBySessionId: sessionId });
/**
 * A document that is gone is read as empty content instead of failing the helper.
 */
const textOf = (docId: string) =>
  projectKnowledgeContent(getKnowledgeDoc(docId) ?? { content: '', contentFormat: null });

it('keeps a file once, over a damaged record, and forgets it when it is deleted', async () => {
  // The JSON breaks off in the middle, and adding a file must still work on top of it.
  upsertSetting(W, 'program.extras.orders', '{"materials":');
  addDocument('prices');
  addDocument('theirs', { workspaceId: 'other' });
  addMaterial(W, P, 'prices');
  expect(addMaterial(W, P, 'prices')).toMatchObject([{ name: 'prices' }]);
  expect(() => addMaterial(W, P, 'theirs')).toThrow('That file is not in this workspace.');
  expect(roomsKeepingMaterial(W, 'prices')).toEqual([P]);

  // The provided text becomes a second material next to 'prices', so one is left when that file is
  // deleted.
  const firstRun = { originalIntent: 'Orders', sourceMode: 'provided', sourceText: 'Two cakes' } as const;
  await keepProvidedSourceAtCreation({ workspaceId: W, programId: P, programName: 'Orders', firstRun });
  getDb().delete(artifacts).where(eq(artifacts.id, 'prices')).run();
  expect(readRoomExtras(W, P).materials).toMatchObject([{ name: 'Orders — source material' }]);
  // The stored list is checked too, not just what the screen is given.
  expect(readExtras(W, P).materials).toHaveLength(1);
});

it('writes rules into one guideline that the whole crew reads, or changes nothing', () => {
  // 'max' is added to the room and must get the link; 'outsider' is merely in the same workspace
  // and must not.
  setAddedCrewAgentIds(W, P, [addAgent('max')]);
  addAgent('outsider');
  const { guidelineDocId } = addStandingRule(W, P, '  Never   promise\na date ');
  addStandingRule(W, P, 'Sign as Penny');
  // The line break and the repeated spaces of the first rule have become single spaces.
  expect(textOf(guidelineDocId)).toMatch(
    /^Standing rules for #orders[^]*Never promise a date[^]*Sign as Penny/,
  );
  expect(readRoomExtras(W, P)).toMatchObject({ guidelineDocId, ruleCount: 2 });
  expect(
    getDb()
      .select()
      .from(agents)
      .all()
      .map((agent) => agent.linkedGuidelines),
  ).toEqual([[guidelineDocId], [guidelineDocId], []]);

  // The search text differs in case from the stored rule, which must come back as written for the
  // replacement to match.
  const earlier = findRule(W, P, 'sign as penny')!;
  addStandingRule(W, P, 'Sign as Ada', [earlier]);
  expect(textOf(guidelineDocId)).toMatch(/Never promise a date[^]*Sign as Ada/);
  expect(textOf(guidelineDocId)).not.toContain('Penny');

  // Cut-off JSON makes the guideline unreadable, so appending has to fail.
  getDb().update(knowledgeDocs).set({ content: '{"version":1,"blocks":[{' }).run();
  expect(() => addStandingRule(W, P, 'Third')).toThrow("The guideline couldn't be read");
  // The text is checked before the guideline is read, so this error comes up although the document
  // is still damaged.
  expect(() => addStandingRule(W, P, ' \n')).toThrow('A rule needs some text.');
  // Three rules were added and one of them replaced, which makes two; the failed calls have left
  // no record.
  expect(readExtras(W, P).standingRules).toHaveLength(2);
});

it('puts a rule in the place of a line of the criteria that the room was made with', () => {
  // Both lines land in one paragraph, so the replaced one must be cut out of the block while the
  // other stays.
  const content = 'A rise of 3 percent matters.\nShipping does not matter.';
  const doc = addKnowledgeDoc({ workspaceId: W, title: 'What matters', content, folder: 'Guidelines' });
  // Linked through the extras, so the document is found as the room's own and not through the
  // program's definition.
  changeExtras(W, P, () => ({ guidelineDocId: doc.id }));
  addStandingRule(W, P, 'A rise of 5 percent matters.', ['A rise of 3 percent matters.']);
  // The pattern leaves room for a bullet sign in front of the new rule.
  expect(textOf(doc.id)).toMatch(/^Shipping does not matter\.\s+\W*A rise of 5 percent matters\.$/);
});

it("reads only the room's own cards, answers and documents", () => {
  const other = addRoom({ programId: 'bills' });
  const card = { kind: 'record', id: addCard(W, P) } as const;
  expect(readProgramSource(W, P, card).content).toBe('The lease ends on 31 March.\n\nYour lease ends soon.');
  // The second answer has only '##' on its first line. Its title must be the fallback and not '12'
  // from the line below.
  const answers = [addAnswer('a', sessionId, '\n## Totals\n12'), addAnswer('b', sessionId, '##\n12')];
  expect(answers.map((ref) => readProgramSource(W, P, ref).title)).toEqual(['Totals', 'Room response']);
  // Each of these sources exists, so the error can come only from asking for it in another room.
  for (const ref of [card, ...answers, made('memo')]) {
    expect(() => readProgramSource(W, other.programId, ref)).toThrow(/^Room (source|result) not found$/);
  }
});

it('loses a pin only when its source is gone, not while the room cannot be read', () => {
  const refs = Array.from({ length: MAX_PINNED_WALL_TABS }, (_, i) => made(`memo-${i}`));
  // Going through the references twice fills the wall and then pins each again, which must neither
  // fail nor add a tab.
  for (const ref of [...refs, ...refs]) pinWallTab(W, P, ref, ref.id);
  expect(() => pinWallTab(W, P, made('more'), 'More')).toThrow('Close one before pinning another.');

  const db = getDb();
  // With the program archived the sources cannot be read, and the tabs must all stay.
  db.update(programs).set({ status: 'archived' }).run();
  expect(listWallTabs(W, P)).toHaveLength(refs.length);
  db.update(programs).set({ status: 'active' }).run();
  // The same holds while the session belongs to another agent.
  db.update(chatSessions).set({ agentId: 'max' }).run();
  expect(listWallTabs(W, P)).toHaveLength(refs.length);
  // The room is readable again, so the deletion that follows shows as a missing source and costs
  // just that one tab.
  db.update(chatSessions).set({ agentId: 'penny' }).run();
  db.delete(artifacts).where(eq(artifacts.id, 'memo-0')).run();
  expect(listWallTabs(W, P).map(({ id }) => id)).toEqual(
    refs.slice(1).map(({ id }) => `object:artifact:${id}`),
  );
});

it('saves a source again only at the revision that was read, keeping its excerpt and scope', () => {
  const memo = made('memo');
  const { documentId = '', savedAt } = saveProgramKnowledge(W, P, memo, 'First');
  // Shared with all rooms between two saves; the second save must not narrow the scope again.
  changeKnowledgeApplicability({
    workspaceId: W,
    targetType: 'knowledge_doc',
    targetId: documentId,
    scopeKey: '*',
    usage: 'context',
  });
  // With the original gone, the second save can only work from the excerpt that was kept.
  getDb().delete(artifacts).run();
  saveProgramKnowledge(W, P, memo, 'Second', 1);
  // The item stands at revision 2 by now, so a caller who still expects 1 is refused.
  expect(() => saveProgramKnowledge(W, P, memo, 'Stale', 1)).toThrow(
    'Knowledge changed. Reopen it before saving.',
  );
  expect(listProgramKnowledge(W, P)).toMatchObject([
    { summary: 'Second', revision: 2, savedAt, scopeKey: '*', source: { excerpt: 'Text of memo' } },
  ]);

  // Nineteen more items and the first one make 20, which fills the list.
  for (let i = 1; i < 20; i++) saveProgramKnowledge(W, P, made(`memo-${i}`), 'More');
  expect(() => saveProgramKnowledge(W, P, made('last'), 'More')).toThrow('This program has 20 saved items.');
  // An update of a listed item passes at the limit and raises its revision to 3, so removing it
  // with 2 fails and with 3 succeeds.
  saveProgramKnowledge(W, P, memo, 'Third', 2);
  expect(() => removeProgramKnowledge(W, P, 'artifact:memo', 2)).toThrow('Reload before removing it.');
  removeProgramKnowledge(W, P, 'artifact:memo', 3);
  expect(getKnowledgeDoc(documentId)).toBeUndefined();
});

it("clears saved work and rules, but neither the owner's documents nor the program's criteria", () => {
  // This document is the program's criteria for 'bills', so the rule added there becomes a bullet
  // in it. 'orders' has no criteria and gets a document of its own.
  addKnowledgeDoc({ id: 'criteria', workspaceId: W, title: 'Criteria', content: '- Over 50 dollars' });
  addRoom({ programId: 'bills', definition: { guidelineDocId: 'criteria' } });
  for (const programId of [P, 'bills']) addStandingRule(W, programId, 'Be brief');
  expect(textOf('criteria')).toContain('Be brief');
  saveProgramKnowledge(W, P, made('memo'), 'Saved');
  // One document is scoped to the room and the other to all rooms; clearing must delete neither.
  attachKnowledge('attached', P);
  attachKnowledge('shared', P, '*');

  for (const programId of [P, 'bills']) clearAllProgramKnowledge(W, programId);
  // Gone are the rules document of 'orders' and its saved item.
  expect(
    getDb()
      .select()
      .from(knowledgeDocs)
      .all()
      .map(({ id }) => id)
      .toSorted(),
  ).toEqual(['attached', 'criteria', 'shared']);
  // The criteria end with their first bullet again, so the added rule has been taken out and
  // nothing else.
  expect(textOf('criteria')).toMatch(/Over 50 dollars$/);
  // The attached document still exists but no longer reaches this room; the one shared with all
  // rooms does.
  expect(renderProgramKnowledge(W, P)?.match(/Text of \w+/g)).toEqual(['Text of shared']);
  expect(roomMaterialText(W, 'bills')).toEqual([textOf('criteria'), 'Text of shared']);
  // After clearing, a new rule starts a new document and must not land in the criteria of the
  // other room.
  expect(addStandingRule(W, P, 'Anew').guidelineDocId).not.toBe('criteria');
});

it('leaves what the owner has shared with all rooms when the room it came from is cleared', () => {
  addRoom({ programId: 'bills' });
  const { documentId = '' } = saveProgramKnowledge(W, P, made('memo'), 'Pay by card');
  const { guidelineDocId } = addStandingRule(W, P, 'Be brief');
  // The loop shares both documents with all rooms but keeps the usage of each, since rules are
  // instructions and saved work is context.
  for (const targetId of [documentId, guidelineDocId]) {
    const usage = targetId === documentId ? 'context' : 'instruction';
    changeKnowledgeApplicability({
      workspaceId: W,
      targetType: 'knowledge_doc',
      targetId,
      scopeKey: '*',
      usage,
    });
  }
  clearAllProgramKnowledge(W, P);
  // The item has lost its origin, so it is no longer listed as this room's work, while the other
  // room still reads both texts.
  expect(listProgramKnowledge(W, P)).toEqual([]);
  const elsewhere = roomMaterialText(W, 'bills').join();
  expect(elsewhere).toContain('Pay by card');
  expect(elsewhere).toContain('Be brief');
});

it('points to what does not fit into the knowledge of a turn, and counts the older items that it leaves out', () => {
  expect(renderProgramKnowledge(W, 'inbox')).toBeNull();
  // Each text is 12 characters repeated 500 times, 6000 in all, so the six do not all fit.
  for (let i = 0; i < 6; i++) attachKnowledge(`doc-${i}`, 'inbox', undefined, 'Long words. '.repeat(500));
  const sourceJson = { kind: 'record', id: 'r', title: 'Old', excerpt: '', at: '2025' };
  const older = {
    id: 'k',
    knowledgeKey: 'record:r',
    summary: 'Old',
    sourceJson,
    savedAt: '2025',
    updatedAt: '2025',
  };
  // Stored in the older table, which is read here because 'inbox' has no program row of its own.
  getDb()
    .insert(programRoomKnowledge)
    .values({ ...older, workspaceId: W, programId: 'inbox' })
    .run();

  const block = renderProgramKnowledge(W, 'inbox') ?? '';
  // Documents that are shown stand as one JSON object per line, so lines that start with a brace
  // are parsed.
  const shown = block.split('\n').flatMap((line) => (line.startsWith('{') ? [JSON.parse(line)] : []));
  expect(shown.map(({ targetId }) => targetId)).toEqual(['doc-0', 'doc-1', 'doc-2', 'doc-3']);
  expect(shown[0].more).toContain('get_entity entityType "context_file" id "doc-0"');
  // Of seven entries four are shown, two are named by id, and the older item is only counted.
  expect(block).toMatch(/id:doc-4\].*\n.*id:doc-5\].*\n1 lower-priority knowledge items omitted/);
  // The older row has no revision and is removed as revision 1. The attached documents are no
  // saved work, so the list is then empty.
  removeProgramKnowledge(W, 'inbox', 'record:r', 1);
  expect(listProgramKnowledge(W, 'inbox')).toEqual([]);
});
