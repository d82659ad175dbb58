import { expect, it } from 'vitest';
import { getDb, llmUsage } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { draftGuideline } from './draftGuideline.ts';
import { createGuideline, listGuidelines, toggleGuideline, updateGuideline } from './guidelines.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

const request = { workspaceId: 'w', intent: 'Always name the source of a figure' };
const draft = { name: 'cite-figures', rule: '1. Name the source.', activationMode: 'when_relevant' };

it('keeps rules that can be switched off', () => {
  const { id, ...rule } = createGuideline({ workspaceId: 'w', name: 'cite', rule: 'Cite.' });
  expect(rule).toMatchObject({ active: true, appliesTo: [], activationMode: 'when_relevant' });
  expect(toggleGuideline(id).active).toBe(false);
  // Switched off just above, so it is missing among the active ones and found both among the
  // inactive and without a filter.
  expect([listGuidelines('w', true), listGuidelines('w', false), listGuidelines('w')]).toMatchObject([
    [],
    [{ id }],
    [{ id }],
  ]);
  // The guideline stays switched off, because an update writes only the fields that it is given.
  expect(updateGuideline({ id, rule: 'Cite both.' })).toMatchObject({ rule: 'Cite both.', active: false });
  // An empty rule still counts as a change; the update matches no row, and the read after it gives
  // null.
  expect(updateGuideline({ id: 'none', rule: '' })).toBeNull();
  expect(() => toggleGuideline('none')).toThrow('Guideline none not found');
});

it('has a model draft a rule, and stores only what that cost', async () => {
  // The reply leaves out activationMode, yet the expected draft has 'when_relevant': the schema
  // fills it in.
  models.reply(JSON.stringify({ name: draft.name, rule: draft.rule }));
  expect(await Array.fromAsync(draftGuideline(request))).toEqual([
    { phase: 'generating' },
    { phase: 'ready', draft },
  ]);
  expect(models.requests).toMatchObject([{ prompt: request.intent }]);
  expect(getDb().select().from(llmUsage).all()).toMatchObject([
    { workspaceId: 'w', usageType: 'artifact_generate' },
  ]);
  expect(listGuidelines('w')).toEqual([]);
});

it('says what is missing when no model can be called', async () => {
  credentials.keys = {};
  await expect(draftGuideline(request).next()).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message: 'No LLM API key configured. Add one in Settings.',
  });
});

it('ends the model’s work when nobody waits for it any more', async () => {
  // The pause keeps the reply unfinished long enough for the abort to come in the middle of it.
  models.reply('{"name":', { pause: 3000 }, '"x"}');
  const controller = new AbortController();
  const drafting = draftGuideline(request, controller.signal);
  await drafting.next();
  const ready = drafting.next();
  await expect.poll(() => models.requests.length).toBe(1);
  controller.abort();
  await expect(ready).rejects.toThrow();
  await expect.poll(() => models.requests[0]?.abandoned).toBe(true);
});
