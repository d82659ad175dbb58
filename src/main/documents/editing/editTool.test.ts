/*
 * Drives the edit tool against a test database and checks what ends up stored. Tests of artifacts
 * store a row under the id `doc`; where blocks, slides or elements are addressed by id, they first
 * read the ids from the outline that `get_entity` gives with `forEditing`. The edit then goes
 * through `execute`, or through `asProposal` where the question is whether the owner is asked at
 * all. Tests that depend on what the agent has read or already failed at keep one tool context for
 * all their calls.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { artifacts, entityVersions, getDb, knowledgeDocs, timestamp } from '#main/db/index.ts';
import { prepareArtifactContent } from '#main/files/index.ts';
import { addKnowledgeDoc, getKnowledgeDoc } from '#main/knowledge/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { getEntity } from '#main/tools/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { markdownOf } from '#shared/documents/index.ts';
import { marpToPresentation, readSlideContent } from '#shared/slides/index.ts';
import { parseSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { requireArtifact, saveArtifactDraft } from '../index.ts';
import { editTool } from './editTool.ts';
import { previewEdit } from './previewEdit.ts';

useTestDatabase();

type Row = typeof artifacts.$inferInsert;

/**
 * Stores the one row that `OPEN`, `stored` and `outline` refer to by its id, so a test calls it
 * once. `fields` overrides the defaults, but what `prepareArtifactContent` returns is spread last
 * and wins over both.
 */
function store(type: Row['type'], content: string, fields: Partial<Row> = {}) {
  const times = { createdAt: timestamp(), lastModified: timestamp() };
  const row = { id: 'doc', workspaceId: 'w', name: 'Plan', type, ...times, ...fields };
  getDb()
    .insert(artifacts)
    .values({ ...row, ...prepareArtifactContent({ type, content }) })
    .run();
}

const OPEN = { pageContext: { entityType: 'artifact', entityId: 'doc' } };
/**
 * Asks for a context of its own at each call, so it does not suit a test in which one call must
 * know of an earlier read or failure.
 */
const edit = (target: string, patch: unknown, task: Partial<AgentTask> = OPEN) =>
  editTool.execute({ target, patch }, toolContext(task));
const stored = () => requireArtifact('doc').content;
async function outline(): Promise<string> {
  const read = await getEntity.execute(
    { entityType: 'artifact', id: 'doc', forEditing: true },
    toolContext(),
  );
  return (read as { content: string }).content;
}
/**
 * Takes the bracketed text at the start of each line, after any indent, in reading order. The lazy
 * match stops at the first `]`, so "[row 1] Part" gives "row 1".
 */
const idsIn = (text: string) => Array.from(text.matchAll(/^ *\[(.+?)\]/gm), ([, id]) => id);

test('an edit builds on the owner’s unsaved typing, and both earlier texts stay as versions', async () => {
  store('document', 'Saved');
  saveArtifactDraft('doc', 'Saved\n\nTyped');
  // The bus is shared by everything that imports it, so the spy is removed when the test ends,
  // also when an expectation fails.
  const emit = vi.spyOn(eventBus, 'emit');
  onTestFinished(() => emit.mockRestore());
  // Read after the draft was saved. The operation below stands directly in the patch, without an
  // `operations` list, and is still counted as one.
  const [id] = idsIn(await outline());

  expect(
    await edit('document', { op: 'update_block', id, content: 'Edited', summary: 'Reword' }),
  ).toMatchObject({
    applied: 1,
    changes: `• Update block ${id}`,
  });
  // "Typed" was only ever in the draft, so its presence shows that the edit started from the draft
  // and not from the saved content.
  expect(markdownOf(stored(), 'blocknote')).toBe('Edited\n\nTyped');
  expect(requireArtifact('doc').draftContent).toBeNull();
  // Matching against an array also checks its length: there are exactly two versions, one for the
  // saved text and one for the typing.
  expect(getDb().select().from(entityVersions).all()).toMatchObject([
    { changeSummary: 'Before: Reword' },
    { changeSummary: 'Unsaved edits' },
  ]);
  expect(emit).toHaveBeenCalledWith({ type: 'artifact.updated', artifactId: 'doc' });
});

// The columns are the stored type and content, overrides for the row, the target asked for, and a
// part of the expected error. The cases fail at different stages: an unknown target is refused by
// the input schema, a row of another workspace counts as not found, and the two equal paragraphs
// are only refused once "Hi" is searched for.
test.each<[Row['type'], string, Partial<Row>, string, string]>([
  ['document', 'Hi', {}, 'poem', 'invalid_edit_args'],
  ['document', 'Hi', { workspaceId: 'other' }, 'document', 'Artifact not found: doc'],
  ['document', 'Hi', { fileFormat: 'docx', docxMode: 'file' }, 'document', 'patch_document'],
  ['slides', '# Hi', {}, 'document', 'with the target "slides"'],
  ['slides', '{"schemaVersion":1,"sli', {}, 'slides', 'damaged'],
  ['spreadsheet', 'Hi,there', {}, 'spreadsheet', 'not a spreadsheet'],
  ['html', '<p>Hi</p><p>Hi</p>', {}, 'document', 'Ambiguous match (2 occurrences)'],
])('a %s holding %j (%j) is left alone by the target %s', async (type, content, fields, target, error) => {
  store(type, content, fields);
  // Compared with what was really stored, since `prepareArtifactContent` may have changed the text
  // on its way in.
  const before = stored();
  const operations = [{ op: 'delete', find: 'Hi' }];
  expect(await edit(target, { operations })).toMatchObject({ error: expect.stringContaining(error) });
  expect(stored()).toBe(before);
});

test('a web page is edited as text', async () => {
  store('html', '<p>Only\n   today</p>');
  // The quoted passage has a bare line break where the page has a line break and three spaces, and
  // the whole stretch is still found and replaced. The `$&` must arrive literally; a plain string
  // replacement would expand it to the matched text. `operations` is a single object here, not a
  // list.
  await edit('document', { operations: { op: 'replace', find: 'Only\ntoday', content: '$& off' } });
  expect(stored()).toBe('<p>$& off</p>');
});

test('a deck is edited by the ids that it was read with', async () => {
  store('slides', JSON.stringify(marpToPresentation('# Cover\n\n---\n\n# Goals\n- Grow\n\n---\n\n# End')));
  // The outline lists each slide before its elements: the cover, its title, the second slide, its
  // title, its list. The gaps skip the two titles, so `elementId` is the list holding "Grow".
  const [cover, , slideId, , elementId] = idsIn(await outline());
  // Four of the six apply. The second fails on `rect.x`, and the third because the list is on
  // another slide than the cover. `newSlideId` lets the next operation address a slide that did
  // not exist when the call was written.
  const result = await edit('slides', {
    operations: [
      { op: 'rewrite_text', slideId, elementId, plaintext: 'Hire\nShip' },
      { op: 'update_element', slideId, elementId, rect: { x: 'left' } },
      { op: 'remove_element', slideId: cover, elementId },
      { op: 'add_slide', afterSlideId: slideId, newSlideId: 'risks' },
      { op: 'add_element', slideId: 'risks', role: 'title', plaintext: 'Risks', rect: null },
      { op: 'delete_slide_by_id', slideId: cover },
    ],
  });
  expect(result).toMatchObject({
    applied: 4,
    errors: [
      expect.stringContaining('update_element: rect.x'),
      expect.stringContaining('no element with id'),
    ],
  });
  // With the cover deleted, the goals come first, and the new slide follows them because of
  // `afterSlideId`.
  const [goals, risks] = readSlideContent(stored()).presentation.slides;
  // Two lines of plain text became two paragraphs, and both took the bullet of the single item
  // they replaced.
  expect(goals?.elements[1]?.content).toMatchObject({ paragraphs: [{ bullet: 'disc' }, { bullet: 'disc' }] });
  expect(risks?.elements).toMatchObject([
    { role: 'title', content: { paragraphs: [{ runs: [{ text: 'Risks' }] }] } },
  ]);
});

test('a model that edits without reading learns the operations from its failure, and the owner is not asked', async () => {
  store('slides', '');
  const patch = { operations: [{ op: 'replace_text', slide: 1, text: 'Hi' }] };
  const context = toolContext(OPEN);
  expect(editTool.asProposal?.({ target: 'slides', patch }, context.task)).toBeUndefined();
  // Both calls use the same context: the first failure lists the operations, the second no longer
  // repeats them.
  const fail = () => editTool.execute({ target: 'slides', patch }, context);
  expect(await fail()).toMatchObject({ applied: 0, operations: expect.stringContaining('rewrite_text {') });
  expect(await fail()).not.toHaveProperty('operations');
});

test('the agent mends an edit of which a part would fail before the owner is asked', async () => {
  store('document', 'Prices');
  const [id] = idsIn(await outline());
  const { task } = toolContext(OPEN);
  const propose = (...operations: object[]) =>
    editTool.asProposal?.({ target: 'document', patch: { operations } }, task);
  const good = { op: 'update_block', id, content: 'Rates' };
  expect(propose(good)).toBeDefined();
  // One error among two operations is a partial failure, so it throws and names the missing id
  // instead of returning `undefined`.
  expect(() => propose(good, { op: 'update_block', id: 'gone', content: 'X' })).toThrow('gone');
  // This one has no errors, but the text equals what is stored, so the preview shows no change.
  expect(() => propose({ ...good, content: 'Prices' })).toThrow('change nothing');
});

test('a document takes the name that fits it, alone or with a change', async () => {
  store('document', 'Twelve signs');
  const propose = (patch: object) =>
    editTool.asProposal?.({ target: 'document', patch }, toolContext(OPEN).task);
  const renaming = { newName: 'Fourteen' };
  expect(propose(renaming)).toMatchObject({ patch: { artifactId: 'doc', ...renaming } });
  // `previewEdit` gets no task and so no open page; the patch has to name the artifact itself.
  expect(previewEdit({ target: 'document', patch: { artifactId: 'doc', ...renaming } })).toEqual({
    changes: [{ label: 'Rename', before: 'Plan', after: 'Fourteen' }],
    errors: [],
  });
  expect(await edit('document', renaming)).toMatchObject({ name: 'Fourteen' });
  const operations = [{ op: 'replace', find: 'Twelve', content: 'Fifteen' }];
  await edit('document', { newName: 'Fifteen', operations });
  expect(requireArtifact('doc')).toMatchObject({ name: 'Fifteen' });
  expect(markdownOf(stored(), 'blocknote')).toBe('Fifteen signs');
  // The document already has this name and no operations are given, so nothing is left to propose.
  expect(propose({ newName: 'Fifteen' })).toBeUndefined();
});

test('a sheet is filled, its formulas are computed, and they follow deleted rows', async () => {
  store('spreadsheet', '');
  // "costs" and "item" show that names match in any case, and "B" that a column's letter serves as
  // well as its header. The fifth operation fails on the unknown column "Weight" and must not
  // leave "Half done" behind; the sixth fails on its row number.
  const result = await edit('spreadsheet', {
    operations: [
      { op: 'add_sheet', name: 'Costs', columns: ['Item', 'Price'] },
      { op: 'append_rows', sheet: 'costs', rows: [1, 20, 300].map((price) => ({ item: 'Part', B: price })) },
      { op: 'set_cells', sheet: 'Costs', row: 5, values: { Item: '=B2', Price: '=SUM(B1:B3)+$B$3' } },
      { op: 'set_cells', row: 2, values: { A: '=Costs!B5', B: '=A2' } },
      { op: 'set_cells', sheet: 'Costs', row: 1, values: { Item: 'Half done', Weight: 2 } },
      { op: 'set_cells', row: 1e9, values: { A: 1 } },
      { op: 'delete_rows', sheet: 'Costs', rows: [2] },
    ],
  });
  expect(result).toMatchObject({ applied: 5, failed: 2 });
  // Before the deletion the sum is 1 + 20 + 300, plus 300, so 621. Without the row of 20 it is 1 +
  // 300, plus 300, so 601. The total moved from row 5 to row 4, and the reference from the other
  // sheet moved with it.
  expect(parseSpreadsheetContent(stored()).sheets[0]?.rows[1]).toEqual({
    A: { formula: '=Costs!B4', value: 601 },
    B: { formula: '=A2', value: 601 },
  });
  // `=B2` pointed into the deleted row and becomes `#REF!`, while the range shrinks from B1:B3 to
  // B1:B2. Row 3 is empty and is not listed.
  expect((await outline()).split('\n').slice(-4)).toEqual([
    'A: Item | B: Price',
    '[row 1] Part | 1',
    '[row 2] Part | 300',
    '[row 4] =#REF! → #REF! | =SUM(B1:B2)+$B$2 → 601',
  ]);
});

test('a rewrite does not replace what the owner has typed in its block since the agent read it', async () => {
  store('document', 'Prices\n\nHours');
  // What the agent has read counts per context, so reads, proposals and edits here must share this
  // one.
  const context = toolContext(OPEN);
  const read = () => getEntity.execute({ entityType: 'artifact', id: 'doc', forEditing: true }, context);
  const rewrite = (...operations: object[]) => ({ target: 'document', patch: { operations } });
  const text = () => markdownOf(stored(), 'blocknote');
  const [prices, hours] = idsIn(((await read()) as { content: string }).content);
  const [first, second] = [
    { op: 'update_block', id: prices, content: 'Rates' },
    { op: 'update_block', id: hours, content: 'Open from 9 to 5' },
  ];
  expect(editTool.asProposal?.(rewrite(first), context.task)).toBeDefined();
  // The owner's typing changes the text of the first block but keeps its id, so the rewrite would
  // still find its target.
  saveArtifactDraft('doc', stored().replace('Prices', 'Prices: 40 an hour'));

  // It could only fail, so the owner is not asked.
  expect(editTool.asProposal?.(rewrite(first), context.task)).toBeUndefined();
  // Only the rewrite of the changed block is held back; the other one in the same call applies.
  expect(await editTool.execute(rewrite(first, second), context)).toMatchObject({
    applied: 1,
    errors: [expect.stringContaining('It now reads "Prices: 40 an hour"')],
  });
  expect(text()).toBe('Prices: 40 an hour\n\nOpen from 9 to 5');
  // Its own edit is no change of the owner's; what it still has not read is.
  await editTool.execute(rewrite({ ...second, content: 'Always open' }, first), context);
  expect(text()).toBe('Prices: 40 an hour\n\nAlways open');
  // Reading again shows the agent the owner's text, after which the same rewrite is accepted.
  await read();
  expect(await editTool.execute(rewrite(first), context)).toMatchObject({ applied: 1 });
  expect(text()).toBe('Rates\n\nAlways open');
});

test('only the open knowledge file is edited, and a damaged one is not', async () => {
  const { id } = addKnowledgeDoc({
    workspaceId: 'w',
    title: 'Prices',
    content: 'We charge **$40** an hour.',
  });
  const patch = { operations: [{ op: 'replace', find: '$40', content: '$45' }] };
  const task = { pageContext: { entityType: 'context_file', entityId: id } };
  // The id is right, but this task has an artifact open and not the knowledge file, so the edit
  // fails.
  expect(await edit('context_file', { ...patch, artifactId: id })).toMatchObject({ applied: 0, failed: 1 });
  const proposal = editTool.asProposal?.({ target: 'context_file', patch }, toolContext(task).task);
  expect(proposal).toEqual({ target: 'context_file', patch: { ...patch, artifactId: id } });
  // The proposal's patch can be run as it is, including the `artifactId` that was added to it.
  expect(await edit('context_file', proposal?.patch, task)).toMatchObject({ id, applied: 1 });
  expect(markdownOf(getKnowledgeDoc(id)!.content, 'blocknote')).toBe('We charge **$45** an hour.');

  // Writes cut-off JSON straight to the table, to get a file that can't be parsed.
  getDb().update(knowledgeDocs).set({ content: '{"schemaVersion":1,"blocks":[{' }).run();
  const context = toolContext(task);
  const data = await editTool.execute({ target: 'context_file', patch }, context);
  expect(data).toMatchObject({
    id,
    applied: 0,
    errors: [expect.stringContaining('The file needs repairing')],
  });
  // The failed result is recorded in the trace too, in the same form that the caller gets.
  expect(context.trace).toEqual([{ type: 'structured_output', entityType: 'context_file', data }]);
});
