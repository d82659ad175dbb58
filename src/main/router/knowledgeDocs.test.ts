import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import {
  artifactAttachments,
  artifacts,
  auditTrail,
  getDb,
  getSqlite,
  knowledgeApplicability,
  llmUsage,
} from '#main/db/index.ts';
import {
  dayOfDoc,
  domainCoverage,
  improveIngest,
  projectKnowledgeContent,
  updateKnowledgeDoc,
  writeKnowledgeApplicability,
} from '#main/knowledge/index.ts';
import { holdOutsideText } from '#main/lib/index.ts';
import { spendTheBudget } from '#main/knowledge/spentBudget.fixture.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { KNOWLEDGE_TEMPLATES } from '#shared/knowledge/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { knowledgeDocsRouter } from './knowledgeDocs.ts';

useTestDatabase();
const docs = knowledgeDocsRouter.createCaller({});
const w = { workspaceId: 'w' };
/**
 * Titles come back in list order, so comparisons against this also check the sorting.
 */
const titles = async (filter = {}) => (await docs.list({ ...w, ...filter })).map(({ title }) => title);

test('a search reads titles and texts as they read, letter for letter', async () => {
  await docs.create({
    ...w,
    title: 'Terms',
    content: 'Pay 5% with**in** ten days at the Café',
    sortOrder: 1,
  });
  // `sortOrder: 1` on the first document puts this one ahead of it when a search finds both.
  await docs.create({ ...w, title: 'Five_percent', content: '5 or so' });
  // Has the same title as a document in `w`, so a search that ignored the workspace would show
  // `Terms` twice.
  await docs.create({ workspaceId: 'other', title: 'Terms' });
  // `%` and `_` are wildcards in SQL's LIKE but must match as plain characters here: `5%` does not
  // find "5 or so", and `_` finds just the title that contains one. `WITHIN TEN` has to match
  // across the bold part of a word, and `CAFÉ` needs case folding beyond ASCII. `props` is in
  // neither text, so a hit could only come from the stored form of the content.
  const queries = ['5%', 'WITHIN TEN', 'CAFÉ', '_', '5', 'props', '5.'];
  expect(await Promise.all(queries.map((query) => titles({ query })))).toEqual([
    ['Terms'],
    ['Terms'],
    ['Terms'],
    ['Five_percent'],
    ['Five_percent', 'Terms'],
    [],
    [],
  ]);
});

test('a save counts when text, styles or structure differ, and only then', async () => {
  const blank = await docs.create(w);
  expect(blank).toMatchObject({
    title: 'Untitled',
    content: '',
    contentFormat: 'markdown',
    folder: 'General',
  });
  // Comparing the whole document includes `updatedAt`, so a save without a change must not touch
  // the time either.
  expect(await docs.update({ id: blank.id, content: '' })).toEqual(blank);

  let doc = await docs.create({ ...w, content: 'Pay soon' });
  const { id } = doc;
  // An empty `appliesTo` and a null `domain` equal what a new document already has, so they do not
  // count as changes.
  expect(await docs.update({ id, content: 'Pay soon', appliesTo: [], domain: null })).toEqual(doc);
  // The words stay "Pay soon" throughout; a style, a link, the link's target and a heading change
  // in turn. A comparison of the plain text alone would miss all four.
  for (const content of [
    'Pay **soon**',
    'Pay [soon](https://a.example)',
    'Pay [soon](https://b.example)',
    '# Pay soon',
  ]) {
    const saved = await docs.update({ id, content });
    // The time must be strictly later even for saves that follow each other at once.
    expect(saved.updatedAt > doc.updatedAt && saved.content !== doc.content).toBe(true);
    doc = saved;
  }
  // Stored content with its end cut off is refused; it is not taken for ordinary text and saved.
  await expect(docs.update({ id, content: doc.content.slice(0, -5) })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
  });
  // The activation mode wins over `active: true` in the same save, and the copy made next inherits
  // the result.
  expect(await docs.update({ id, activationMode: 'never', active: true })).toMatchObject({ active: false });
  expect(await docs.duplicate({ id })).toMatchObject({
    title: 'Untitled (copy)',
    content: doc.content,
    active: false,
  });
  await expect(docs.duplicate({ id: 'x' })).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: 'Knowledge doc x not found',
  });
});

test('folders are renamed and deleted within their workspace, and scopes go with their documents', async () => {
  // Gives the document a scope row, so that the last check can tell whether deletion removes it
  // too.
  const scoped = async (folder: string) => {
    const { id } = await docs.create({ ...w, folder });
    writeKnowledgeApplicability({
      ...w,
      targetType: 'knowledge_doc',
      targetId: id,
      scopeKey: '*',
      usage: 'context',
    });
    return id;
  };
  // Just the id of the `Zoo` document is kept, for the single deletion below; the `Old` one is
  // reached through its folder.
  const [single] = [await scoped('Zoo'), await scoped('Old')];
  // The folder has the same name in another workspace, which is why the rename must report 1 and
  // not 2.
  await docs.create({ workspaceId: 'other', folder: 'Old' });
  expect(await docs.renameFolder({ ...w, oldName: 'Old', newName: 'New' })).toEqual({ affected: 1 });
  // `General` is listed, and last, although no document of this workspace is in it.
  expect((await docs.listFolders(w)).folders.map(({ folder }) => folder)).toEqual(['New', 'Zoo', 'General']);
  expect(await docs.list({ ...w, folder: 'New' })).toMatchObject([{ applicability: { scopeKey: '*' } }]);

  // After the rename this workspace has no `Old` left, and the one in `other` must not be counted
  // or deleted.
  expect(await docs.deleteFolder({ ...w, folder: 'Old' })).toEqual({ deleted: 0 });
  expect(await docs.deleteFolder({ ...w, folder: 'New' })).toEqual({ deleted: 1 });
  await docs.delete({ id: single });
  // One document went with its folder and one by its id; both ways must take the scope row along.
  expect([await titles(), getDb().select().from(knowledgeApplicability).all()]).toEqual([[], []]);
});

test('an upload becomes a document or one sentence, and leaves no file behind', async () => {
  const data = mkdtempSync(path.join(tmpdir(), 'tavrin-upload-'));
  onTestFinished(() => rmSync(data, { recursive: true }));
  // Uploads are written below this folder, so the test can look at what is left on disk.
  vi.stubEnv('TAVRIN_USER_DATA', data);
  const upload = (format: string, text: string) =>
    docs.uploadFile({
      ...w,
      format,
      fileName: 'terms.v2.htm',
      fileBase64: Buffer.from(text).toString('base64'),
    });

  // An upper-case format is accepted, and the title loses just the last extension: `terms.v2.htm`
  // becomes `terms.v2`.
  const doc = await upload('HTM', '<h1>Terms</h1><p>Thirty days</p>');
  expect([doc.title, projectKnowledgeContent(doc)]).toEqual([
    'terms.v2',
    expect.stringContaining('Thirty days'),
  ]);
  const noText = { code: 'BAD_REQUEST', message: expect.stringContaining('Could not extract any text') };
  await expect(upload('html', '<p> </p>')).rejects.toMatchObject(noText);
  // The format comes from the caller and must not steer where a file is written. One that reads
  // like a path ends in the same message as a file without text.
  await expect(upload('/../../logs/x.html', '<p>Out</p>')).rejects.toMatchObject(noText);
  await expect(upload('docx', 'no zip')).rejects.toThrow('This file is damaged');
  // The folder exists but is empty after one success and three failures, and just the success left
  // a document.
  expect([readdirSync(path.join(data, 'uploads')), await titles()]).toEqual([[], ['terms.v2']]);
});

test('a text from a file is as old as the file, and may be a stranger’s; a typed one is neither', async () => {
  const fileMtime = '2023-04-11T09:00:00.000Z';
  const brought = await docs.create({ ...w, title: 'Handbook', content: '18 days off', fileMtime });
  const typed = await docs.create({ ...w, title: 'Note', content: '22 days off' });
  // A typed text has no file time, so its day is that of its last save.
  expect([dayOfDoc(brought), dayOfDoc(typed)]).toEqual(['2023-04-11', typed.updatedAt.slice(0, 10)]);
  expect([holdOutsideText([brought.id]), holdOutsideText([typed.id])]).toEqual([true, false]);
});

describe('moving a workspace document', () => {
  const times = { createdAt: '2026-01-01', lastModified: '2026-01-01' };
  // The given fields are spread last, so a test can override any default, even the workspace.
  const add = (fields: Partial<typeof artifacts.$inferInsert> = {}) =>
    getDb()
      .insert(artifacts)
      .values({ ...w, ...times, id: 'a', name: 'Terms', type: 'note', content: 'saved', ...fields })
      .run();
  const move = () =>
    docs.moveFromArtifact({ ...w, artifactId: 'a', folder: 'Context', activationMode: 'always' });
  const attach = () =>
    getDb()
      .insert(artifactAttachments)
      .values({
        ...times,
        id: 'i',
        artifactId: 'a',
        key: 'k',
        mimeType: 'image/png',
        bytes: Buffer.of(1),
        byteSize: 1,
      })
      .run();
  // Makes SQLite refuse to delete the artifact, which is how a test fails the move at its deletion
  // step.
  const blockDeletion = () =>
    getSqlite().exec("CREATE TRIGGER no BEFORE DELETE ON artifacts BEGIN SELECT RAISE(ABORT, 'locked'); END");

  test('takes its unsaved draft along and is audited', async () => {
    const audited = vi.spyOn(auditTrail, 'auditStrict');
    // The saved text is "saved" and the draft "typed", so the text of the new document shows which
    // of the two was moved.
    add({ draftContent: 'typed', createdByRunId: 'r' });
    const doc = await move();
    expect({ ...doc, text: projectKnowledgeContent(doc) }).toMatchObject({
      title: 'Terms',
      text: 'typed',
      createdByRunId: 'r',
    });
    expect(getDb().select().from(artifacts).all()).toEqual([]);
    expect(audited.mock.calls).toMatchObject([
      ['w', { action: 'artifact.delete', details: { movedToKnowledgeDocId: doc.id } }],
    ]);
  });

  // Each row pairs a part of the expected message with the state that causes it. The first puts
  // the artifact in another workspace, where it must look as if it did not exist.
  test.each([
    ['no longer there', () => add({ workspaceId: 'other' })],
    ['Only text documents', () => add({ type: 'slides' })],
    ['an imported file', () => add({ fileFormat: 'docx' })],
    ['has images', () => [add(), attach()]],
    ['locked', () => [add(), blockDeletion()]],
  ])('changes nothing when it fails: %s', async (message, prepare) => {
    prepare();
    await expect(move()).rejects.toThrow(message);
    // Both sides are checked: no document was left behind, and the artifact is still there. In the
    // `locked` case this shows that a failed deletion leaves no copy.
    expect([await titles(), getDb().select().from(artifacts).all().length]).toEqual([[], 1]);
  });
});

test('templates fill the domains, and coverage says what is left to do', async () => {
  expect((await docs.domainCoverage(w)).suggestions[1]).toEqual({
    type: 'missing_domain',
    action: 'add_template',
    domain: 'strategy',
    message: 'Add strategy context to help agents understand your vision, okrs, and strategic priorities',
  });
  const made = [];
  // `how-we-work` is among the templates already, so the two extra rounds ask for it a second and
  // third time and get numbered titles.
  for (const { id } of [...KNOWLEDGE_TEMPLATES, { id: 'how-we-work' }, { id: 'how-we-work' }]) {
    made.push(await docs.createFromTemplate({ ...w, templateId: id }));
  }
  expect(made.slice(-2).map(({ title }) => title)).toEqual(['How we work (2)', 'How we work (3)']);
  const unfilled = await docs.domainCoverage(w);
  // Text straight from a template counts as a file of its domain but not as a filled one.
  expect(unfilled.domains.map(({ filledCount }) => filledCount)).toEqual([0, 0, 0, 0, 0]);
  expect(unfilled.suggestions.map(({ type }) => type)).toEqual(Array(5).fill('placeholder'));

  // Square brackets alone do not make a placeholder, so this text has to count as filled.
  for (const { id } of made) await docs.update({ id, content: 'Filled in [ your way] [address]' });
  // A domain tag of the owner's own keeps this document out of the uncategorized count, which
  // leaves `Loose` as the one.
  await docs.create({ ...w, title: 'Free tag', domain: 'finance' });
  await docs.create({ ...w, title: 'Loose' });
  const filled = await docs.domainCoverage(w);
  expect(filled).toMatchObject({
    totalFiles: 10,
    uncategorized: { fileCount: 1 },
    suggestions: [{ filename: 'Loose' }],
  });
  expect(filled.domains[2]).toMatchObject({ fileCount: 3, filledCount: 3 });

  // 86,400,000 ms is one day, so this is exactly 30 days after the oldest update. At that moment
  // nothing is stale yet; one millisecond later the stale hint appears and goes ahead of the
  // uncategorized one.
  const monthLater = Date.parse(filled.domains[0]?.oldestUpdate ?? '') + 30 * 86_400_000;
  expect([0, 1].map((ms) => domainCoverage('w', monthLater + ms).suggestions[0]?.type)).toEqual([
    'uncategorized',
    'stale',
  ]);
});

describe('with a model', () => {
  const { models, credentials } = useModelStandIns();
  // Reads which kinds of model use were metered, one entry for each recorded call.
  const usage = () =>
    getDb()
      .select()
      .from(llmUsage)
      .all()
      .map(({ usageType }) => usageType);
  const CLEAN = '{"markdown": "# Clean"}';

  // Both texts exceed the 24,000 characters that may be sent. The first has 30 blocks of about
  // 1,000 characters, so the cut can fall between two; the second opens with one block of about
  // 30,000, so it has to fall inside.
  test.each([
    ['between blocks', `${`${'word '.repeat(199)}end.\n\n`.repeat(30)}Last **bold**`],
    ['inside one', `${'word '.repeat(6000)}end.\n\nLast **bold**`],
  ])('a cleanup keeps all that it did not send, cut %s', async (_, content) => {
    const doc = await docs.create({ ...w, title: 'Page', content });
    models.reply(CLEAN);
    const cleaned = await docs.improveIngest({ id: doc.id });
    // The separator divides the prompt into its heading and the text sent. The length of that text
    // tells where the untouched rest of the document begins.
    const [head, sent = ''] = models.requests[0]?.prompt.split('\n\n---\n\n') ?? [];
    expect(head).toBe('URL: unknown\nTitle: Page');
    expect(sent.length).toBeLessThanOrEqual(24_000);
    expect(projectKnowledgeContent(cleaned)).toBe(
      `Clean\n${projectKnowledgeContent(doc).slice(sent.length).trimStart()}`,
    );
    // The bold word is in the part that was not sent, so its style has to survive the joining.
    expect(cleaned).toMatchObject({
      content: expect.stringContaining('"bold":true'),
      ingestQualityReasons: '["ai_improve_applied"]',
    });
    expect(usage()).toEqual(['knowledge_query']);
  });

  test('a cleanup that is cut off, overtaken or not paid for writes nothing', async () => {
    const doc = await docs.create({ ...w, content: 'Menu. Prices.' });
    const { id } = doc;
    // The reply itself is readable; being cut off is reason enough to refuse it.
    models.reply(CLEAN, { cutOff: true });
    await expect(docs.improveIngest({ id })).rejects.toThrow('stays as it was');
    expect(await docs.getById({ id })).toEqual(doc);

    models.reply(CLEAN);
    // Deliberately not awaited, so that the edit on the next line lands while the cleanup is still
    // under way. The cleanup must then give way to the newer text.
    const overtaken = improveIngest(id);
    const edited = updateKnowledgeDoc(id, { content: 'Mine' });
    await expect(overtaken).rejects.toMatchObject({ code: 'CONFLICT' });

    spendTheBudget('w');
    await expect(docs.improveIngest({ id })).rejects.toMatchObject({ code: 'FORBIDDEN' });
    // The budget is still spent here, yet the error changes, so the check for keys comes before
    // the one for the budget.
    credentials.keys = {};
    await expect(docs.improveIngest({ id })).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' });
    expect(await docs.getById({ id })).toEqual(edited);
  });

  test('drafts are streamed and metered, and not stored', async () => {
    const request = { ...w, intent: 'Refunds within 14 days' };
    // Replies are used in this order: the profile, then the content, then the guideline. The
    // profile names no domain or activation mode, so the values expected below are defaults.
    models.reply('{"filename": "refunds.md"}');
    models.reply('{"content": "# Refunds"}');
    models.reply('{"name": "refunds", "rule": "Refund."}');
    expect(await Array.fromAsync(await docs.generateContextStream(request))).toEqual([
      { phase: 'generating-profile' },
      {
        phase: 'profile-ready',
        profile: { filename: 'refunds.md', domain: null, activationMode: 'when_relevant' },
      },
      { phase: 'generating-content' },
      { phase: 'content-ready', content: '# Refunds' },
    ]);
    // The second request must carry the owner's intent as well, not just the profile made from it.
    expect(models.requests[1]?.prompt).toContain('14 days');
    expect((await Array.fromAsync(await docs.generateGuidelineStream(request))).at(-1)).toMatchObject({
      draft: { name: 'refunds' },
    });
    // Three requests were metered, and no document was created by any of them.
    expect([usage(), await titles()]).toEqual([Array(3).fill('knowledge_extraction'), []]);
  });
});
