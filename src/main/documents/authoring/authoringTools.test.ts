/*
 * Drives the authoring tools by name, from a brief over an outline to drafted sections, and checks
 * both their answers and what the database then holds. `outlined` brings a document to the outline
 * phase and hands back functions bound to it. `stored` reads the artifact without a filter, so
 * each test works with a single one. Several tests leave a last section undrafted on purpose,
 * because a finished document accepts no more drafts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { artifacts, entityVersions, getDb } from '#main/db/index.ts';
import { eventBus, markdownToDocument } from '#main/lib/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { documentToMarkdownLossy, parseDocumentJson } from '#shared/documents/index.ts';
import { ArtifactSchema, contentTimeOf, type DocumentOutline } from '#shared/schemas/artifact.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { buildArtifactListProjection, documentTools, writeArtifactContent } from '../index.ts';

useTestDatabase();
// Spies and the fake clock are global and would otherwise reach into the next test.
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

interface Answer {
  id: string;
  error?: string;
  outline: DocumentOutline;
  allDrafted: boolean;
}

/**
 * The cast covers refusals too, which is why `error` is optional in `Answer`. A name that matches
 * no tool yields undefined.
 */
const call = async (name: string, input: Record<string, unknown>, context = toolContext()) =>
  (await documentTools.find((tool) => tool.name === name)?.execute(input, context)) as Answer;

/**
 * Parsing also checks that the stored row fits the shared schema.
 */
const stored = () => ArtifactSchema.parse(getDb().select().from(artifacts).get());
const linesOf = (content: string) => documentToMarkdownLossy(parseDocumentJson(content)).split('\n');
const versions = () =>
  getDb()
    .select()
    .from(entityVersions)
    .all()
    .map(({ snapshot }) => (JSON.parse(snapshot) as { content: string }).content);

/**
 * Every section is sent with the same id `mine`, and the drafts use the ids from the answer. They
 * can reach separate sections only if the tool gives out ids of its own.
 */
async function outlined(...titles: string[]) {
  const { id: artifactId } = await call('create_document_spec', { name: 'Plan' });
  const sections = titles.map((title) => ({ id: 'mine', title }));
  const { outline } = await call('create_document_outline', { artifactId, sections });
  const ids = outline.sections.map(({ id }) => id);
  return {
    artifactId,
    ids,
    draft: (at: number, content: string) =>
      call('draft_document_section', { artifactId, sectionId: ids[at], content }),
    update: (...operations: object[]) => call('update_document_outline', { artifactId, operations }),
  };
}

test('a document goes from its brief to review, in the order of its outline', async () => {
  const emit = vi.spyOn(eventBus, 'emit');
  const { draft, update } = await outlined('Market overview', 'Costs', 'Next steps');
  await draft(2, 'Sign.');
  // The text opens with its section's own title, in other case and with markup. The expected
  // document shows that heading once.
  expect(await draft(0, '\n# **Market Overview** #\n\nOne.\n\nTwo.')).toMatchObject({ allDrafted: false });
  expect((await update({ op: 'remove' })).error).toBe(
    'Artifact must be in "outline" lifecycle phase to update the outline (current: drafting)',
  );
  // Taken before the middle section is added, to show later that the blocks around it stay exactly
  // as they were.
  const before = parseDocumentJson(stored().content).blocks;
  // The heading inside this text equals the title of another section. It is expected one level
  // lower, as `###`, so that it does not pass for that section's heading.
  expect(await draft(1, '## Next steps\n\nFlour.')).toMatchObject({
    sectionTitle: 'Costs',
    allDrafted: true,
  });

  expect(linesOf(stored().content)).toEqual([
    '## Market overview',
    'One.',
    'Two.',
    '## Costs',
    '### Next steps',
    'Flour.',
    '## Next steps',
    'Sign.',
  ]);
  expect(parseDocumentJson(stored().content).blocks).toEqual(expect.arrayContaining(before));
  // Each phase appears once although three sections were drafted: the second draft leaves the
  // phase at `drafting` and sends no event.
  expect(emit.mock.calls.map(([event]) => ('lifecycle' in event ? event.lifecycle : event.type))).toEqual([
    'artifact.created',
    'outline',
    'drafting',
    'review',
  ]);
  expect((await draft(1, 'Again.')).error).toBe(
    'Artifact must be in "outline" or "drafting" lifecycle phase (current: review)',
  );
  // No draft replaced earlier text, so there was nothing to keep as a version.
  expect(versions()).toEqual([]);
});

test('the brief is stored and shown in the chat, and another workspace cannot touch it', async () => {
  const context = toolContext();
  const result = await call(
    'create_document_spec',
    { name: 'Plan', tone: 'warm', purpose: '', sources: 'mail' },
    context,
  );
  expect(stored()).toMatchObject({ lifecycle: 'spec', createdBySessionId: 'chat' });
  // The empty purpose is gone, the missing texts are filled with empty strings, and the single
  // source has become a list.
  expect(stored().spec).toEqual({ audience: '', tone: 'warm', estimatedLength: '', sources: ['mail'] });
  expect(context.trace).toEqual([{ type: 'structured_output', entityType: 'artifact', data: result }]);
  expect(context.createdArtifacts.get('Plan')).toBe(result.id);
  const stranger = { ...toolContext(), workspaceId: 'other' };
  expect(await call('create_document_outline', { artifactId: result.id, sections: [{}] }, stranger)).toEqual({
    error: `Artifact not found: ${result.id}`,
  });
});

test('operations on an outline apply in order, or not at all', async () => {
  const {
    ids: [a, b, c],
    update,
  } = await outlined('A', 'B', 'C');
  // From A, B, C: adding gives A, New, B, C. Index -3 is clamped to the start: C, A, New, B. Index
  // 99 is clamped to the end: C, New, B, A. Removing B leaves C, New, A. The edit ignores the
  // empty title and stores the key point 1 as text.
  const { outline } = await update(
    { op: 'add', afterSectionId: a, section: { title: 'New' } },
    { op: 'reorder', sectionId: c, toIndex: -3 },
    { op: 'reorder', sectionId: a, toIndex: 99 },
    { op: 'remove', sectionId: b },
    { op: 'edit', sectionId: c, section: { title: '', keyPoints: [1] } },
  );
  expect(
    outline.sections.map(({ order, title, keyPoints }) => `${order}${title}${keyPoints.join()}`),
  ).toEqual(['0C1', '1New', '2A']);

  // Each faulty operation follows a valid removal of A, so it stands at index 1, as the last
  // message shows. If the removal were kept, the comparison after the loop would fail.
  for (const [operation, error] of [
    [{ op: 'add', afterSectionId: 'gone', section: { title: 'X' } }, 'Section not found: gone'],
    [{ op: 'add', section: {} }, 'add operation requires section.title'],
    [{ op: 'reorder', sectionId: c, toIndex: null }, 'reorder operation requires toIndex'],
    [{ op: 'edit' }, 'edit operation requires sectionId'],
    [{ op: 'swap' }, 'operations.1.op must be one of: add, remove, reorder, edit'],
  ] as const) {
    expect(await update({ op: 'remove', sectionId: a }, operation)).toEqual({ error });
  }
  expect(stored().outline).toEqual(outline);
});

test("all that the owner wrote, saved or not, outlives the next section's draft", async () => {
  // `Close` stays undrafted, so the document does not go to review before `Price` is written.
  const { draft } = await outlined('Offer', 'Terms', 'Price', 'Close');
  await draft(0, 'Bread.');
  await draft(1, 'Weekly.');
  // Against the drafts, the owner has added a greeting, renamed the first heading, changed
  // `Weekly.` to `Daily!`, added a section of their own and begun `Price` by hand.
  const typed = [
    'Dear Ms Ames,',
    '## Our offer',
    'Bread.',
    '## Terms',
    'Daily!',
    '## My aside',
    'Ovens.',
    '## Price',
    'Ask Tom.',
  ];
  getDb()
    .update(artifacts)
    .set({
      draftContent: JSON.stringify(markdownToDocument(typed.join('\n\n'))),
      draftContentFormat: 'blocknote',
    })
    .run();
  await draft(2, '4 dollars.');
  // The new text goes below what already stands under `Price`, and the heading is not repeated.
  expect(linesOf(stored().content)).toEqual([...typed, '4 dollars.']);
  expect(getDb().select().from(artifacts).get()).toMatchObject({
    draftContent: null,
    draftContentFormat: null,
  });
});

test('sections of one title keep their own texts, and a text that is drafted again stays as a version', async () => {
  // Three equal titles mean that the heading alone cannot tell which text belongs to which
  // section. `End` keeps the document open for the second draft of section 1.
  const { draft } = await outlined('Example', 'Example', 'Example', 'End');
  await draft(2, 'Third.');
  await draft(0, 'First.');
  await draft(1, 'Second.\n\n## Detail\n\nOld.');
  const before = stored().content;
  // Replaces the whole earlier text of that section, with its `Detail` part, and leaves the two
  // neighbours of the same title alone.
  await draft(1, 'Better.');
  expect(linesOf(stored().content)).toEqual([
    '## Example',
    'First.',
    '## Example',
    'Better.',
    '## Example',
    'Third.',
  ]);
  // Only the redraft made a version, and it holds the full document from just before.
  expect(versions()).toEqual([before]);
});

test('every content write has a later time, within one millisecond too, and keeps an unsaved edit', async () => {
  // Only `Date` is faked, so the clock stands still while timers and promises run as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-01T00:00:00.000Z') });
  const { artifactId } = await outlined('A');
  getDb().update(artifacts).set({ draftContent: 'typed', warnings: [] }).run();
  const listed = () => getDb().select(buildArtifactListProjection()).from(artifacts).get();
  expect(listed()?.hasDraft).toBe(true);

  const times = [contentTimeOf(stored())];
  for (const content of ['one', 'twö'])
    times.push(writeArtifactContent(getDb(), artifactId, { content }).contentModifiedAt);
  // The clock has not moved, yet each write is one millisecond later than the one before.
  expect(times.map((time) => time.slice(-4))).toEqual(['000Z', '001Z', '002Z']);
  // `twö` counts as 3 characters, although it takes 4 bytes in UTF-8.
  expect(listed()).toMatchObject({
    contentModifiedAt: times[2],
    warnings: [],
    hasDraft: false,
    contentLength: 3,
  });
  expect(listed()).not.toHaveProperty('content');
  // The first write kept the unsaved edit as a version and cleared it, so the second had none to
  // keep.
  expect(versions()).toEqual(['typed']);
});
