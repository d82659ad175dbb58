/*
 * Runs the writing code against a test database, with the model's answers scripted through
 * `models.reply` and its requests kept in `models.requests`. A case stores the one document `doc`
 * or a guideline, queues the answers in the order in which the code will ask for them, makes the
 * call, then reads back the row, its versions or the requests. The writing context, the check for
 * a stuck tool loop, rewrites and accepted block edits are covered in turn.
 */
import { describe, expect, test } from 'vitest';
import { artifacts, entityVersions, getDb, llmUsage, timestamp, upsertSetting } from '#main/db/index.ts';
import { prepareArtifactContent } from '#main/files/index.ts';
import { addKnowledgeDoc, insertMemoryItem } from '#main/knowledge/index.ts';
import { modelForDrafts, recordUsage } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { markdownOf, parseDocumentJson } from '#shared/documents/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import type { AiAssistInput } from '#shared/schemas/aiAssist.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  aiAssist,
  applyBlockEdit,
  requireArtifact,
  resolveWritingContext,
  saveArtifactDraft,
  writeArtifactContent,
} from '../index.ts';
import { detectStuck } from './runToolLoop.ts';

useTestDatabase();
const { models } = useModelStandIns();

/**
 * The id is fixed, so a test can store one document, which the helpers below look up as `doc`.
 * Prepared content is spread after `fields` and wins over any content given there. The row is read
 * back, so callers compare with what the database holds.
 */
function store(content: string, fields: Partial<typeof artifacts.$inferInsert> = {}) {
  const row = { id: 'doc', workspaceId: 'w', name: 'Plan', type: 'document' as const, ...fields };
  getDb()
    .insert(artifacts)
    .values({
      ...row,
      ...prepareArtifactContent({ type: row.type, content }),
      createdAt: timestamp(),
      lastModified: timestamp(),
    })
    .run();
  return requireArtifact('doc');
}
const versions = () =>
  getDb()
    .select()
    .from(entityVersions)
    .all()
    .map(({ changeSummary }) => changeSummary);
/**
 * `always` matters here: the intent used below, "A letter", shares no word with these guidelines,
 * and still they have to turn up.
 */
const addGuideline = (title: string, content: string) =>
  addKnowledgeDoc({
    workspaceId: 'w',
    title,
    content,
    folder: KNOWLEDGE_FOLDERS.guidelines,
    activationMode: 'always',
  });

describe('the writing context', () => {
  // Without exclusions the model searches for itself. A non-empty set sends the call straight to
  // retrieval.
  const resolve = (excludedIds?: Set<string>) =>
    resolveWritingContext({ intent: 'A letter', workspaceId: 'w', model: modelForDrafts('w'), excludedIds });
  const search = { calls: [{ name: 'search_workspace', input: { query: 'tone' } }] };
  // What `formatWritingContext` makes of one guideline and nothing else. Comparing the whole text
  // tells retrieval apart from a model's brief.
  const RETRIEVED =
    'RELEVANT CONTEXT (use these guidelines and preferences to tailor your writing):\n\n### Guidelines\n- **Tone**: Be brief.';

  test('is the brief of a model that searched the workspace', async () => {
    addGuideline('Tone', 'Be brief.');
    // One call to a tool that is offered and one to a tool that is not. The unknown one must come
    // back to the model as an error result and leave the loop running, so that the second reply is
    // asked for.
    models.reply({ calls: [...search.calls, { name: 'edit', input: {} }] });
    models.reply(' CONTEXT BRIEF: short. ');
    expect(await resolve()).toBe('CONTEXT BRIEF: short.');
    // Both results travel in the second request, in the order of the calls. JSON escapes line
    // breaks, so `.*` can span the whole body.
    expect(JSON.stringify(models.requests[1]?.body)).toMatch(/Be brief.*unknown tool: edit/);
    expect(getDb().select().from(llmUsage).all()).toMatchObject([
      { usageType: 'context_retrieval' },
      { usageType: 'context_retrieval' },
    ]);
  });

  test('holds what the owner has forbidden, whatever that model has looked for', async () => {
    const content = 'Ben’s uncle must not learn where he is.';
    insertMemoryItem({ workspaceId: 'w', type: 'preference', source: 'agent', content, forbids: true });
    models.reply('CONTEXT BRIEF: short.');
    // The model has made no search at all, so the second paragraph can only come from
    // `whatOwnerTold`, which is joined to the brief after a blank line.
    expect(await resolve()).toMatch(
      /^CONTEXT BRIEF: short\.\n\n.*\n- .*lists of names included: Ben’s uncle/s,
    );
  });

  test.each([
    ['turns', 3, 10],
    ['money', 1, 100_000],
  ])('is asked for without tools once the %s have run out', async (_, turns, inputTokens) => {
    // Every turn still asks for a search, so the loop ends by its limit and not by an answer.
    // Three turns reach the turn limit; a single one with 100,000 input tokens is enough to pass
    // the 0.05 USD. The words "Let me look." must not end up as the brief.
    for (let turn = 0; turn < turns; turn++)
      models.reply('Let me look.', search, { usage: { inputTokens, outputTokens: 1 } });
    models.reply('Forced.');
    expect(await resolve()).toBe('Forced.');
    // For the turns case this is [2, 2, 2, 0], for the money case [2, 0]: both tools on each
    // searching turn, then one request that leaves the model nothing to do but write.
    expect(models.requests.map(({ tools }) => tools.length)).toEqual([...Array<number>(turns).fill(2), 0]);
  });

  test.each([['No specific workspace context found.'], [{ fail: 'invalidKey' as const }]])(
    'is retrieved when the model answers %j',
    async (part) => {
      addGuideline('Tone', 'Be brief.');
      models.reply(part);
      expect(await resolve()).toBe(RETRIEVED);
      // Neither a clear "nothing found" nor a failed first call is followed by a request for a
      // forced brief.
      expect(models.requests).toHaveLength(1);
    },
  );

  test('costs nothing over the monthly budget, and leaves out what the owner excluded', async () => {
    const tone = addGuideline('Tone', 'Be brief.');
    const { id } = addGuideline('Other', 'Rhyme.');
    recordUsage({ workspaceId: 'w', model: modelForDrafts('w'), inputTokens: 1e6, outputTokens: 1e6 });
    upsertSetting('w', 'monthly_budget_usd', '0.01');
    expect(await resolve(new Set([id]))).toBe(RETRIEVED);
    // With each guideline excluded no section is left, and the result is undefined instead of a
    // heading with nothing under it.
    expect(await resolve(new Set([id, tone.id]))).toBeUndefined();
    expect(models.requests).toEqual([]);
  });
});

// Each call is a tool letter and an input digit. Three equal calls count as stuck even with
// another between them, as do five calls of one tool with differing inputs, and three rounds of
// a-b alternation. Four of one tool followed by two of another are still fine.
test.each([
  ['a1 b1 a1 a1', 'repeated identical call'],
  ['a1 a2 a3 a4 a5', 'same tool too often'],
  ['a1 b1 a2 b2 a3 b3', 'oscillating between two tools'],
  ['a1 a2 a3 a4 b1 b2', undefined],
])('the calls %s: %s', (calls, verdict) => {
  expect(detectStuck(calls.split(' ').map((call) => ({ name: call[0]!, inputHash: call[1]! })))).toBe(
    verdict,
  );
});

describe('a rewrite', () => {
  const assist = (input: Partial<AiAssistInput> = {}) =>
    aiAssist({ artifactId: 'doc', action: 'improve_writing', ...input });
  const draft = () => requireArtifact('doc').draftContent;

  test('reads markdown with its claims, and becomes the draft without losing the one before', async () => {
    const before = store('# Plan\n\nWe sold {{claim:k1}} units.');
    addGuideline('Tone', 'Be brief.');
    // Leaves an unsaved draft in place, which the rewrite is going to replace. The prompt checked
    // below holds the stored text, not this one.
    saveArtifactDraft('doc', 'Typed');
    models.reply('Sold: {{claim:k1|inline}}\n', { usage: { inputTokens: 7, outputTokens: 3 } });

    expect(await assist()).toMatchObject({
      tokenUsage: { input: 7, output: 3 },
      baseContentTime: contentTimeOf(before),
    });
    expect(models.requests[0]?.prompt).toBe('# Plan\n\nWe sold {{claim:k1|inline}} units.');
    // The first request is the rewrite itself and already carries the guideline, so no gathering
    // request went before it.
    expect(JSON.stringify(models.requests[0]?.body)).toContain('**Tone**: Be brief.');
    // The claim token in the answer has to become an inline element with its id again, not stay as
    // plain text.
    expect(parseDocumentJson(draft()!).blocks[0]?.content).toMatchObject([
      { text: 'Sold: ' },
      { props: { id: 'k1' } },
    ]);
    // A rewrite touches `draftContent` alone. The stored text stays, and the versions keep what
    // the rewrite pushed aside, the typed draft included.
    expect(requireArtifact('doc').content).toBe(before.content);
    expect(versions()).toEqual(['Before: improve_writing', 'Unsaved edits']);
  });

  // A selection, a summary and a preview are answers to show, not a new whole text. An answer of
  // nothing but white space would wipe the document if it became the draft.
  test.each<[Partial<AiAssistInput>, string]>([
    [{ selection: 'Text' }, 'Better'],
    [{ action: 'summarize' }, 'Short'],
    [{ action: 'custom', customPrompt: 'Continue', previewOnly: true }, 'More'],
    [{}, ' \n'],
  ])('%j answered with %j is no draft', async (input, answer) => {
    store('Text');
    models.reply(answer);
    expect((await assist(input)).result).toBe(answer.trim());
    expect(draft()).toBeNull();
  });

  test('does not hide what was written while the model ran', async () => {
    store('Text');
    models.reply('Better');
    // Not awaited on purpose: the newer text has to be written while the rewrite is still under
    // way. The rewrite then reports the time of the text it started from, which no longer matches
    // the row.
    const running = assist();
    writeArtifactContent(getDb(), 'doc', prepareArtifactContent({ type: 'document', content: 'Newer' }));
    expect((await running).baseContentTime).not.toBe(contentTimeOf(requireArtifact('doc')));
    expect(draft()).toBeNull();
  });

  test.each([
    [['Half a', { cutOff: true }], 'too long'],
    [[{ fail: 'invalidKey' as const }], 'LLM call failed.'],
  ])('that ends in %j writes nothing', async (parts, message) => {
    store('Text');
    models.reply(...parts);
    await expect(assist()).rejects.toThrow(message);
    // No version either: a failed rewrite leaves no trace in the history.
    expect([draft(), versions()]).toEqual([null, []]);
  });

  test.each<[string, Parameters<typeof store>[1], Partial<AiAssistInput>, string]>([
    ['', { lifecycle: 'outline' }, {}, 'still in the outline phase'],
    ['', {}, {}, 'Artifact content is empty.'],
    ['Text', {}, { action: 'custom', customPrompt: ' ' }, 'requires a prompt'],
    ['# Deck', { type: 'slides' }, {}, 'Only a text'],
  ])('of %j (%j, %j) is refused', async (content, fields, input, message) => {
    store(content, fields);
    await expect(assist(input)).rejects.toThrow(message);
  });
});

test('accepted text replaces its block in the window’s live document', () => {
  store('Stored');
  // The window's document differs from the stored "Stored". The edit works on the content that is
  // passed in, so "Typed", which was never saved, survives in the result.
  const { content: expectedContent } = prepareArtifactContent({ type: 'document', content: 'Old\n\nTyped' });
  const [target, other] = parseDocumentJson(expectedContent).blocks;
  const accept = (changes = {}) =>
    applyBlockEdit({
      artifactId: 'doc',
      originGhostBlockId: 'ghost',
      targetBlockId: target!.id,
      expectedContent,
      replacementBlocks: [{ type: 'paragraph', content: 'New' }],
      ...changes,
    });
  // The ghost block must not be part of the content handed over; here the id of a real block is
  // passed in its place and refused.
  expect(() => accept({ originGhostBlockId: other!.id })).toThrow('originGhostBlockId is present');
  expect(() => accept({ targetBlockId: 'x' })).toThrow(
    'Block edit failed: replace_blocks: anchor id "x" not found',
  );
  // Replacing a block by itself is an error, not a silent success. As the three refused calls
  // write no version, the list at the end holds one entry.
  expect(() => accept({ replacementBlocks: [target] })).toThrow('produced no change');

  const { content, contentModifiedAt } = accept();
  expect(requireArtifact('doc')).toMatchObject({ content, contentModifiedAt });
  expect(markdownOf(content, 'blocknote')).toBe('New\n\nTyped');
  expect(versions()).toEqual(['Before: accepted AI text']);
});
