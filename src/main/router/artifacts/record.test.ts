/*
 * Exercises the artifact router through an in-process caller against a test database, covering
 * saves and drafts, versions, stages, slide migration, update notices and warnings. Most tests
 * create a document, act through the API and read the result back. Where a state cannot be reached
 * that way, such as an old format or a run that no longer exists, the row is written directly with
 * getDb. The small helpers below keep assertions on readable text instead of stored JSON.
 */
import { isDeepStrictEqual } from 'node:util';
import { eq } from 'drizzle-orm';
import { afterEach, expect, test, vi } from 'vitest';
import { artifacts, entityVersions, getDb, workflowRuns } from '#main/db/index.ts';
import { followArtifactUpdates } from '#main/documents/index.ts';
import { saveArtifactVersion } from '#main/tools/index.ts';
import { documentToPlainText, markdownOf, parseDocumentJson } from '#shared/documents/index.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { artifactsRouter } from './index.ts';

useTestDatabase();
// One test fakes the clock; putting the real one back after each test keeps its dates out of the
// others.
afterEach(() => void vi.useRealTimers());
/**
 * Calls go through the procedures themselves, so input schemas and error codes are tested along
 * with the stored result.
 */
const api = artifactsRouter.createCaller({});
const create = (fields: Partial<Parameters<typeof api.create>[0]> = {}) =>
  api.create({ workspaceId: 'w', name: 'Offer', type: 'document', content: 'First', ...fields });
const read = async (id: string) => (await api.getById({ id }))!;
/**
 * Stored content is block JSON, so comparing plain text ignores markup: '**Mine**' reads back as
 * 'Mine'. A null draft is treated as an empty string.
 */
const textOf = (json: string | null) => documentToPlainText(parseDocumentJson(json ?? ''));
/**
 * Oldest first and not filtered by document, so index 0 is the first version saved in the test,
 * whichever document it belongs to.
 */
const versions = () => getDb().select().from(entityVersions).orderBy(entityVersions.version).all();

test('of two editors that loaded the same text, the second to save is refused and loses no draft', async () => {
  const loaded = await create();
  const { id } = loaded;
  // Both saves send the content time of the first load. The first one matches; after it has
  // changed the content, the same time is stale, which stands for a second editor that never
  // reloaded.
  const save = (content: string) =>
    api.update({ id, content, contentModifiedAtExpected: contentTimeOf(loaded) });
  await api.saveDraft({ id, draftContent: 'Typed' });
  expect(await api.preview({ id })).toMatchObject({ lines: [{ text: 'Typed' }], isUnsaved: true });
  // An update without content must leave the draft alone; only a content save, as below, clears
  // it.
  await api.update({ id, tags: ['sent'] });
  expect(await read(id)).toMatchObject({ tags: ['sent'], draftContent: expect.any(String) as string });

  await save('**Mine**');
  expect(await read(id)).toMatchObject({ draftContent: null, draftContentFormat: null, tags: ['sent'] });
  // This draft is stored after the first save, so the refused save that follows has something to
  // lose.
  await api.saveDraft({ id, draftContent: 'Theirs' });
  await expect(save('Theirs')).rejects.toMatchObject({ code: 'CONFLICT' });
  const { content, draftContent } = await read(id);
  expect([content, draftContent].map(textOf)).toEqual(['Mine', 'Theirs']);
});

test('neither an empty editor nor blocks that cannot be stored replace what was written', async () => {
  const { id, content } = await create();
  const blank = await create({ content: '' });
  // The same blank draft is refused here, where the document holds 'First', and accepted in the
  // next call, where the document is empty and nothing can be overwritten.
  await expect(api.saveDraft({ id, draftContent: blank.content })).rejects.toThrow('effectively-empty draft');
  await api.saveDraft({ id: blank.id, draftContent: blank.content });
  // Valid JSON with a known envelope but an image block that lacks its other fields, so it is the
  // block check that has to refuse it.
  const broken = JSON.stringify({ schemaVersion: 1, blocks: [{ type: 'image' }] });
  await expect(api.update({ id, content: broken })).rejects.toMatchObject({ code: 'UNPROCESSABLE_CONTENT' });
  expect(await read(id)).toMatchObject({ content, draftContent: null });
});

test('the list says who made a document', async () => {
  const run = {
    id: 'r',
    workspaceId: 'w',
    agentId: 'a',
    agentName: 'Ada',
    playbookName: 'Bids',
    startTime: '',
  };
  getDb().insert(workflowRuns).values(run).run();
  // Three origins: 'r' has a run row and gets its agent and playbook names, 'deleted' points at no
  // row and falls back to 'An agent', and null gives no origin at all. The id doubles as the
  // document's name, which is the key in the expected result.
  for (const createdByRunId of ['r', 'deleted', null]) {
    const { id } = await create({ name: String(createdByRunId) });
    getDb().update(artifacts).set({ createdByRunId }).where(eq(artifacts.id, id)).run();
  }
  const listed = await api.list({ workspaceId: 'w' });
  expect(Object.fromEntries(listed.map(({ name, origin }) => [name, origin]))).toEqual({
    r: { by: 'Ada', from: 'Bids' },
    deleted: { by: 'An agent', from: null },
    null: null,
  });
});

test('an update cannot point a document at another file or workspace', async () => {
  const { id } = await create();
  // Held in a variable because TypeScript reports unknown fields on an object literal passed
  // directly. The update is not refused; the extra fields just have no effect.
  const forged = { id, filePath: '/etc/passwd', workspaceId: 'other' };
  await api.update(forged);
  expect(await read(id)).toMatchObject({ filePath: null, workspaceId: 'w' });
});

test("a save over somebody else's write keeps that as a version", async () => {
  const { id } = await create();
  await api.update({ id, content: 'Theirs' });
  await api.update({ id, content: 'Mine', keepReplaced: true });
  // Exactly one version is expected: the first update replaces 'First' without keepReplaced and
  // leaves none, the second keeps 'Theirs'.
  expect(versions()).toMatchObject([{ snapshot: expect.stringContaining('Theirs') as string }]);
});

test("a restore takes only the document's own versions, converts old ones and can be undone", async () => {
  const { id } = await create();
  // Saved as raw markdown, not block JSON, to stand for a version in the old format.
  saveArtifactVersion(id, '# Old');
  const versionId = versions()[0]!.id;
  const other = await create();
  await expect(api.restoreVersion({ artifactId: other.id, versionId })).rejects.toThrow('Version not found');

  expect(await api.listVersions({ id })).toMatchObject([
    { id: versionId, changeSummary: null, preview: { lines: [{ kind: 'heading', text: 'Old' }] } },
  ]);
  await api.saveDraft({ id, draftContent: 'Typed' });
  // The comparison is made against the unsaved draft, not the stored content, which is still
  // 'First'.
  expect(await api.compareVersion({ artifactId: id, versionId })).toEqual({ version: '# Old', now: 'Typed' });
  const { content } = await api.restoreVersion({ artifactId: id, versionId });
  expect(parseDocumentJson(content).blocks).toMatchObject([{ type: 'heading' }]);
  expect(await read(id)).toMatchObject({ content, draftContent: null });
  // The first entry is the '# Old' version itself. Restoring adds two more, the replaced content
  // and then the draft it cleared, so neither is lost.
  expect(
    versions()
      .slice(1)
      .map(({ changeSummary, snapshot }) => [
        changeSummary,
        textOf((JSON.parse(snapshot) as { content: string }).content),
      ]),
  ).toEqual([
    ['Before restore', 'First'],
    ['Unsaved edits', 'Typed'],
  ]);
});

test("an agent's many steps do not put the owner's own text out of reach", async () => {
  const { id } = await create();
  // Only Date is faked; timers stay real, so awaited calls still finish.
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const day of ['2026-03-02', '2026-03-03', '2026-03-04']) {
    vi.setSystemTime(`${day}T10:00Z`);
    for (const text of [day, `draft of ${day}`]) saveArtifactVersion(id, text);
    // Sixty equal saves, each one second later on the faked clock. With the two texts before them
    // that makes 62 saves a day and 186 in all.
    for (let step = 0; step < 60; step++) {
      vi.setSystemTime(Date.now() + 1000);
      saveArtifactVersion(id, 'A step');
    }
  }
  const listed = (await api.listVersions({ id })).map(({ id: versionId }) => versionId);
  // Whatever is still stored must also be listed, so no kept version is hidden from the owner.
  expect(listed).toHaveLength(versions().length);
  const texts = versions().map(({ snapshot }) => (JSON.parse(snapshot) as { content: string }).content);
  // Two distinct texts on each of three days: all six must survive the steps saved after them.
  expect(texts.filter((text) => text !== 'A step')).toHaveLength(6);
});

test('a stage changes only along its path', async () => {
  // Created without a stage, which the error message reports as "none", and from there no
  // transition is allowed.
  const plain = await create();
  await expect(api.setLifecycle({ id: plain.id, lifecycle: 'spec' })).rejects.toThrow(
    'Cannot transition from "none" to "spec". Allowed transitions: none',
  );
  const { id } = await create({ lifecycle: 'review' });
  await expect(api.setLifecycle({ id, lifecycle: 'outline' })).rejects.toThrow(
    'transitions: drafting, final',
  );
  expect(await api.setLifecycle({ id, lifecycle: 'final' })).toMatchObject({ lifecycle: 'final' });
});

test('a new deck is a presentation, and an old one becomes one without losing its draft', async () => {
  const { id, contentModifiedAt } = await create({ type: 'slides', content: '# Plan' });
  expect(await api.migrateSlideArtifact({ id })).toMatchObject({ migrated: false });
  // Written straight to the row to get markdown content and a plain draft, the old form that the
  // migration has to recognise.
  getDb()
    .update(artifacts)
    .set({ content: '# Old', draftContent: 'typed' })
    .where(eq(artifacts.id, id))
    .run();
  const { content, migrated } = await api.migrateSlideArtifact({ id });
  expect([migrated, JSON.parse(content)]).toMatchObject([true, { schemaVersion: 1 }]);
  // The content time stays as it was at creation although the content was converted, so the
  // migration does not count as an edit.
  expect(await read(id)).toMatchObject({ content, contentModifiedAt, draftContent: 'typed' });
});

test('a burst of writes is told once for each document, and previews follow every write', async () => {
  const [a, b] = [await create(), await create()];
  const stop = new AbortController();
  const updates = followArtifactUpdates(stop.signal);
  // Asked for before the update, so the follower is already waiting when the notice comes.
  const first = updates.next();
  await api.update({ id: a.id, name: 'A' });
  expect((await first).value).toEqual({ artifactId: a.id });

  // Nobody asks for notices during these three writes, so they must collapse into one for this
  // document, while each preview already shows the latest text.
  for (const content of ['One', 'Two', 'Three']) {
    await api.update({ id: a.id, content });
    expect(await api.preview({ id: a.id })).toMatchObject({ lines: [{ text: content }] });
  }
  await api.update({ id: b.id, name: 'B' });
  const told = [await updates.next(), await updates.next()];
  expect(told.map(({ value }): unknown => value)).toEqual([{ artifactId: a.id }, { artifactId: b.id }]);
  // A pending request has to end when the signal aborts, instead of waiting for a further write.
  const end = updates.next();
  stop.abort();
  expect((await end).done).toBe(true);
});

test('a warning goes with the passage that it is about', async () => {
  const content =
    'It weighs **40 kg**. See https://a.org/x and [cite:2].\n\n| Sign | Price |\n|---|---|\n| Brass | $140 |';
  const { id } = await create({ content });
  // The position in this list identifies a warning below. The first four each point at text in the
  // content; the last has no passage.
  const warnings = [
    { kind: 'unsupported_claim', excerpt: 'It weighs **40 kg**.', reason: 'No source' },
    { kind: 'unsupported_claim', excerpt: '| Brass | $140 |', reason: 'No source' },
    { kind: 'fabricated_url', url: 'https://a.org/x' },
    { kind: 'unresolved_citation', index: 2 },
    { kind: 'verifier_unavailable', reason: 'Budget' },
  ];
  getDb().update(artifacts).set({ warnings }).where(eq(artifacts.id, id)).run();
  // Changes add up, since each call edits the current content. It returns the positions of the
  // warnings that are left, matched by deep equality, so a warning that was altered would show as
  // -1.
  const kindsAfter = async (change: [string, string]) => {
    await api.update({ id, content: markdownOf((await read(id)).content, 'blocknote').replace(...change) });
    return (await read(id)).warnings?.map((warning) =>
      warnings.findIndex((one) => isDeepStrictEqual(one, warning)),
    );
  };
  expect(await kindsAfter(['weighs', 'weighs'])).toEqual([0, 1, 2, 3, 4]);
  // replace takes the first match, so '40' hits '40 kg' and not '$140', and only warning 0 goes.
  expect(await kindsAfter(['40', '45'])).toEqual([1, 2, 3, 4]);
  expect(await kindsAfter(['$140', '$150'])).toEqual([2, 3, 4]);
  expect(await kindsAfter(['https://a.org/x and [cite:2]', 'the list'])).toEqual([4]);
});
