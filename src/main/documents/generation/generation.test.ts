/*
 * Drives planning, drafting, slide writing and the coherence pass through the module's public
 * functions, with a test database and scripted model answers. Answers are queued with models.reply
 * before they are needed and are used up in order, so how many a test queues says how many calls
 * it expects. models.requests keeps what was sent, which lets a test check the prompts as well as
 * the events. Streams are read through drain, and stored artifacts are read back to see what was
 * really written.
 */
import { describe, expect, test } from 'vitest';
import { entityVersions, getDb, llmUsage } from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { type NewArtifact, plainTextOf } from '#shared/documents/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { SlideContentRequestSchema } from '#shared/schemas/generation.ts';
import { getDefaultTheme, marpToPresentation } from '#shared/slides/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  coherencePass,
  createArtifact,
  draftSections,
  extractSectionContent,
  generateDocumentPlan,
  generateSlideContent,
  generateSpreadsheetPlan,
  planDocument,
  requireArtifact,
  updateArtifact,
} from '../index.ts';

// Both have to start afresh for each test: some look at models.requests[0] or count all rows of
// llmUsage, and leftovers would upset them.
useTestDatabase();
const { models } = useModelStandIns();

const workspaceId = 'w';
const request = { intent: 'A quote for signs', workspaceId };
const json = (value: object) => JSON.stringify(value);
/**
 * Queues one complete JSON answer per object. Several arguments to a single models.reply are
 * instead the parts of one answer, such as its text followed by CUT.
 */
const reply = (...answers: object[]) => answers.forEach((answer) => models.reply(json(answer)));
const CUT = { cutOff: true };

/**
 * Reads a stream to its end and returns an error as text, so that a test can still see the events
 * that came before it. The failure key is absent on success, which the checks for no failure rely
 * on.
 */
async function drain<Event>(stream: AsyncGenerator<Event>) {
  const events: Event[] = [];
  try {
    for await (const event of stream) events.push(event);
    return { events };
  } catch (error) {
    return { events, failure: (error as Error).message };
  }
}

describe('a document', () => {
  const spec = { name: 'Quote', audience: 'Bakery', tone: 'Warm', estimatedLength: '1 page' };
  // The status and the order are wrong on purpose for a section that nobody has written yet. The
  // plan has to come out with 'pending' and 0 all the same.
  const outline = { sections: [{ id: 'a', title: 'Price', status: 'drafted', order: 7 }] };
  // The guidelines share no words with a request for signs. Activated always, they are found
  // regardless.
  const addGuideline = (title: string, content: string) =>
    addKnowledgeDoc({
      workspaceId,
      title,
      content,
      folder: KNOWLEDGE_FOLDERS.guidelines,
      activationMode: 'always',
    });

  test('is planned with its context even when the questions cannot be used', async () => {
    addGuideline('Tone', 'Be brief.');
    const tooMany = {
      questions: Array.from({ length: 4 }, () => ({ question: 'Who?', options: ['A', 'B'] })),
    };
    // Queued twice because an answer that does not fit the schema is asked for once more. Only
    // after the second does planDocument settle for no questions.
    reply(tooMany, tooMany);
    expect(await planDocument(request)).toMatchObject({
      writingContext: { guidelines: [{ name: 'Tone' }] },
      questions: [],
    });
  });

  test("is outlined from the owner's answers, without what they left out, and all of it is still to write", async () => {
    addGuideline('Tone', 'Be brief.');
    addGuideline('Humour', 'Tell jokes.');
    reply({ questions: [] });
    const { guidelines } = (await planDocument(request)).writingContext;
    // The ids come from planDocument's own result, which is how an owner learns what there is to
    // leave out.
    const excludedContextIds = guidelines.filter(({ name }) => name === 'Humour').map(({ id }) => id);
    // The questions were asked with both guidelines in the prompt, so the search for jokes below
    // must begin after that request.
    const asked = models.requests.length;
    // Two answers are enough here: as something is excluded, no model gathers the context. The
    // next test, which excludes nothing, has to queue one more in front.
    reply(spec, outline);
    const { events } = await drain(
      generateDocumentPlan({
        ...request,
        clarifications: { 'Who?': 'A bakery' },
        additionalContext: ' Brass, 900 dollars ',
        excludedContextIds,
      }),
    );
    expect(events).toMatchObject([
      { phase: 'gathering-context' },
      { phase: 'generating-spec' },
      { phase: 'spec-ready', spec },
      { phase: 'generating-outline' },
      { phase: 'outline-ready', outline: { sections: [{ status: 'pending', order: 0 }] } },
    ]);
    const [forSpec, forOutline] = models.requests.slice(-2);
    // The extra remark arrives without the blanks around it, and each part stands in a paragraph
    // of its own.
    expect(forSpec?.prompt).toBe(
      'A quote for signs\n\nClarifications:\nQ: Who?\nA: A bakery\n\nAdditional context: Brass, 900 dollars',
    );
    // The pattern also fixes the order: the owner's request comes before the context in the
    // outline's prompt.
    expect(JSON.stringify(forOutline?.body)).toMatch(/900 dollars.*Be brief/);

    // Saved with the same exclusions in its spec, because drafting starts from the stored artifact
    // and knows nothing of the request above.
    const { id } = createArtifact({
      workspaceId,
      name: 'Quote',
      type: 'document',
      content: '',
      lifecycle: 'outline',
      spec: { ...spec, sources: [], excludedContextIds },
      outline: {
        sections: [
          {
            id: 'a',
            title: 'Price',
            description: '',
            keyPoints: [],
            dataSources: [],
            status: 'pending',
            order: 0,
          },
        ],
      },
    } as NewArtifact);
    models.reply('Nine hundred dollars.');
    expect(await drain(draftSections({ artifactId: id }))).not.toHaveProperty('failure');
    expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('Be brief');
    // A model that may search would find it.
    const sent = JSON.stringify(models.requests.slice(asked).map(({ body }) => body));
    expect(sent).not.toMatch(/Tell jokes|search_workspace/);
    const usage = getDb().select().from(llmUsage).all();
    // One each for the questions, the spec, the outline and the section. A gathering call would
    // make it five.
    expect(usage.filter(({ usageType }) => usageType === 'artifact_generate')).toHaveLength(4);
  });
});

test('what a model gathers for an outline serves its sections too, until the workspace knows more', async () => {
  // The purpose is what ties the kept context to the artifact: it is handed over with the context
  // and stored in the spec. The artifact below has another name than the spec, so the name cannot
  // be the link.
  const spec = { name: 'Offer', audience: '', tone: '', estimatedLength: '', purpose: 'Win the bakery' };
  const section = { description: '', keyPoints: [], dataSources: [], status: 'pending' };
  const sections = ['a', 'b'].map((id, order) => ({ ...section, id, title: id, order }));
  // The first answer is the gathered context, and the spec and the outline follow.
  models.reply('A sign costs $900.');
  reply(spec, { sections });
  await drain(generateDocumentPlan(request));
  const { id: artifactId } = createArtifact({
    workspaceId,
    name: 'Offer for the bakery',
    type: 'document',
    content: '',
    lifecycle: 'outline',
    spec: { ...spec, sources: [] },
    outline: { sections },
  } as NewArtifact);

  const before = models.requests.length;
  models.reply('Nine hundred dollars.');
  await drain(draftSections({ artifactId, sectionId: 'a' }));
  // A single new request means that the section was written straight from the kept context,
  // without gathering again.
  expect(models.requests).toHaveLength(before + 1);
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('A sign costs $900.');

  // New knowledge makes the kept context stale. The next section therefore takes two answers, one
  // for gathering and one for its text.
  addKnowledgeDoc({ workspaceId, title: 'Prices', content: 'A sign costs $950.', folder: 'Prices' });
  models.reply('A sign costs $950.');
  models.reply('Nine hundred and fifty.');
  await drain(draftSections({ artifactId, sectionId: 'b' }));
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain('A sign costs $950.');
});

describe('a spreadsheet', () => {
  const columns = [{ field: 'amount', headerName: 'Amount', type: 'currency' }];
  const spec = { name: 'Quotes', sheets: [{ name: 'Open', columns }], rowEstimate: 2 };
  const sheet = { name: 'Open', columns, rows: [{ amount: 1 }] };
  // The key differs from the field "amount" only in its capital letter, which is enough for the
  // row to fit no column.
  const astray = json({ sheets: [{ ...sheet, rows: [{ Amount: 1 }] }] });

  // Each inner list is one call of models.reply. The unfit rows are queued twice because they are
  // asked for again, while an answer that is cut off or dropped fails at once.
  test.each([
    ['were cut off', [[json({ sheets: [sheet] }), CUT]], /cut off/],
    ['fit no column', [[astray], [astray]], /could not be used/],
    ['never arrive', [['{"sheets":', { drop: true as const }]], /dropped/],
  ])('has no outline when its rows %s', async (_, answers, reason) => {
    reply(spec);
    for (const parts of answers) models.reply(...parts);
    const { events, failure } = await drain(generateSpreadsheetPlan(request));
    // The stream ends before 'outline-ready', so no half of a table ever reaches the owner. The
    // spec has been reported by then.
    expect(events.map(({ phase }) => phase)).toEqual(['generating-spec', 'spec-ready', 'generating-outline']);
    expect(failure).toMatch(reason);
  });

  test('that the owner gives up ends its call and reports nothing', async () => {
    const owner = new AbortController();
    // The answer begins and never ends, so the call is still open when the owner gives up.
    models.reply('{', { stall: true });
    const drained = drain(generateSpreadsheetPlan(request, owner.signal));
    // Without this wait the abort could come before the request was sent, and the test would not
    // show that a running call is ended.
    await expect.poll(() => models.requests.length).toBe(1);
    owner.abort();
    // The error that the abort causes must not come out as a failure, and no later phase may be
    // announced.
    expect(await drained).toEqual({ events: [{ phase: 'generating-spec' }] });
    await expect.poll(() => models.requests[0]?.abandoned).toBe(true);
  });
});

test('a deck is taken out of its code fence, and refused when it is cut off or lacks slides', async () => {
  const slides = ['One', 'Two'].map((title, order) => ({ id: title, title, layout: 'content', order }));
  const plan = SlideContentRequestSchema.parse({
    workspaceId,
    spec: { name: 'Review', audience: '', tone: '', slideCount: 2, visualStyle: getDefaultTheme() },
    outline: { slides },
  });
  const content = '# One\n\n---\n\n# Two';
  models.reply(`\`\`\`markdown\n${content}\n\`\`\``);
  expect(await generateSlideContent(plan)).toEqual({ content });
  // The text is complete, so the mark of being cut off is alone the reason for the refusal.
  models.reply(content, CUT);
  await expect(generateSlideContent(plan)).rejects.toThrow('cut off');
  // This counts as one slide, so only 2 - 1 = 1 is lacking, which is not more than half. It is
  // refused because neither planned title occurs in it.
  models.reply('I cannot help with that.');
  await expect(generateSlideContent(plan)).rejects.toThrow('did not write all');
});

test('a slide that the model left out is made from the outline', async () => {
  const slides = ['One', 'Two', 'Three'].map((title, order) => ({
    id: title,
    title,
    keyPoints: [`${title} matters`],
    layout: 'content',
    order,
  }));
  const plan = SlideContentRequestSchema.parse({
    workspaceId,
    spec: { name: 'Review', audience: '', tone: '', slideCount: 3, visualStyle: getDefaultTheme() },
    outline: { slides },
  });
  // Two of three slides, one with its title at level 2, which still counts as the title. Only Two
  // has to be filled in.
  models.reply('---\ntheme: x\n---\n\n## One\n- a\n\n---\n\n# Three');
  const { content } = await generateSlideContent(plan);
  expect(marpToPresentation(content).slides).toHaveLength(3);
  // The new slide stands between its neighbours, and its key point has become a bullet.
  expect(content).toMatch(/One[^]*# Two\n- Two matters[^]*Three/);
});

test.each([
  ['Costs (net.)', 'Low\n### Detail\nMore'],
  ['Empty', ''],
  ['Last', 'End'],
  ['Detail', undefined],
])('the section %s of a markdown text', (title, body) => {
  // The brackets and the dot of the first title would mean something else in a pattern, and blanks
  // follow it. A level-3 heading stays within its section and is not found as one itself. An empty
  // section gives an empty string, a missing one undefined.
  const markdown = '## Costs (net.)  \nLow\n### Detail\nMore\n\n## Empty\n## Last\nEnd\n';
  expect(extractSectionContent(markdown, title)).toBe(body);
});

describe('the coherence pass', () => {
  const text = (words: string) => ({ type: 'text', text: words, styles: {} });
  const block = (id: string, words: string, more = {}) => ({
    id,
    type: 'paragraph',
    content: [text(words)],
    ...more,
  });
  const link = { type: 'link', href: 'https://example.com', content: [text('Prices')] };
  // One block for each case: a heading, plain prose, a parent with two children, and a paragraph
  // that holds a link.
  const blocks = [
    block('h', 'Title', { type: 'heading', props: { level: 2 } }),
    block('a', 'Rough.'),
    block('parent', '', { children: [block('b', 'Again.'), block('child', 'Nested.')] }),
    block('link', '', { content: [link] }),
  ];
  const content = json({ schemaVersion: 1, blocks });
  const store = (fields: Partial<NewArtifact> = {}) =>
    createArtifact({ workspaceId, name: 'Plan', type: 'document', lifecycle: 'review', content, ...fields })
      .id;
  const rewrite = (id: string) => ({ op: 'update_block', id, content: 'Smooth.' });
  const textOf = (id: string) => plainTextOf(requireArtifact(id).content, 'blocknote');

  test('edits prose, spares headings, links and children, and keeps the text before it', async () => {
    const id = store();
    // Of the three ids only b may go: h is a heading, and removing parent would take its children
    // along.
    const removal = { op: 'remove_blocks', ids: ['b', 'h', 'parent'] };
    reply({ edits: [...['a', 'h', 'link', 'missing'].map(rewrite), removal] });
    // The rewrite of a and the removal of b are the two edits that count. Those of the heading,
    // the link and the unknown id are passed over without failing the rest.
    expect(await coherencePass({ id, workspaceId })).toEqual({ editCount: 2, changed: true });
    expect(models.requests[0]?.prompt).toMatch(/^\[h\] heading L2: Title\n\[a\] paragraph: Rough.\n\[b\] /);
    expect(textOf(id)).toBe('Title\nSmooth.\nNested.\nPrices');
    // The rough text has to survive in the stored versions, so that the owner can go back to it.
    expect(JSON.stringify(getDb().select().from(entityVersions).all())).toContain('Rough.');
  });

  test('gives way to a save that lands while the model runs', async () => {
    const id = store();
    const saved = Promise.withResolvers<void>();
    // The answer is held back until the promise resolves, which leaves time for a save in between.
    models.reply({ pause: saved.promise }, json({ edits: [rewrite('a')] }));
    // Not awaited, so that the pass is under way when the owner's text is saved. It must then end
    // in a conflict and leave that text alone.
    const pass = coherencePass({ id, workspaceId });
    updateArtifact({ id, content: 'Mine.' });
    saved.resolve();
    await expect(pass).rejects.toMatchObject({ code: 'CONFLICT' });
    expect(textOf(id)).toBe('Mine.');
  });

  test.each([
    [{ lifecycle: 'drafting' as const }, 'current: drafting'],
    [{ workspaceId: 'other' }, 'Artifact not found'],
    [{ type: 'html' as const, content: '<p>Hi</p>' }, 'not in the editable block format'],
    [{}, 'cut off'],
  ])('writes nothing with %j', async (fields, reason) => {
    const id = store(fields);
    const before = requireArtifact(id);
    // Only this case gets as far as the model. The other three are refused beforehand and need no
    // answer.
    if (reason === 'cut off') models.reply(json({ edits: [rewrite('a')] }), CUT);
    await expect(coherencePass({ id, workspaceId })).rejects.toThrow(reason);
    expect(requireArtifact(id)).toEqual(before);
  });
});
