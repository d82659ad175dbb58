/*
 * Checks which names count as prompts, and what a renaming run stores and reports, against a test
 * database and scripted model replies. Each run starts from three prompt-like names and one proper
 * title. Replies are matched to playbooks by order alone, so they are queued in the order of
 * PROMPTS before the run starts.
 */
import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { getDb, playbooks } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { looksLikeRawPrompt, regenerateNames } from './regenerateNames.ts';

useTestDatabase();
const { models } = useModelStandIns();

/**
 * Alphabetical, because each name is also the row's id and names() sorts by id.
 */
const PROMPTS = ['Can you report the cash', 'I want to know who owes us money', 'Please sort my mails'];

function addPlaybooks(): void {
  const time = '2026-01-01';
  for (const name of [...PROMPTS, 'Weekly Cash Report']) {
    getDb()
      .insert(playbooks)
      .values({ id: name, workspaceId: 'w', name, createdAt: time, lastModified: time })
      .run();
  }
}
const names = () =>
  getDb()
    .select({ name: playbooks.name })
    .from(playbooks)
    .orderBy(playbooks.id)
    .all()
    .map(({ name }) => name);

// The third name is caught by its 72 characters, over the limit of 60, the fourth by its line
// break, the fifth by its opening words.
it.each([
  ['Chase Unpaid Invoices', false],
  ['High-Value Orders: Weekly Review', false],
  ['Every Monday look at the bank account and tell me what came in last week', true],
  ['Report\nwith all customers', true],
  ['help me find new suppliers', true],
])('%j reads like a prompt: %s', (name, expected) => {
  expect(looksLikeRawPrompt(name)).toBe(expected);
});

it('renames one after the other, goes on after a failure and leaves the owner’s own name alone', async () => {
  addPlaybooks();
  models.reply('{"name":"Cash Report"}');
  models.reply({ fail: 'invalidKey' });
  // The pause holds the third answer back, so the owner's new name is stored before the model's
  // title arrives.
  models.reply({ pause: 300 }, '{"name":"Mail Sorting"}');
  const renaming = regenerateNames('w');
  await expect.poll(() => models.requests.length).toBe(3);
  getDb().update(playbooks).set({ name: 'My mails' }).where(eq(playbooks.id, PROMPTS[2]!)).run();

  // Skipped is 3 scanned - 1 renamed - 1 failed = 1: the playbook whose name no longer matched.
  expect(await renaming).toMatchObject({
    scanned: 3,
    renamed: 1,
    skipped: 1,
    proposals: [{ newName: 'Cash Report' }, { newName: null }, { newName: 'Mail Sorting' }],
    errors: [{ playbookId: PROMPTS[1], message: expect.any(String) as string }],
  });
  expect(names()).toEqual(['Cash Report', PROMPTS[1], 'My mails', 'Weekly Cash Report']);
});

it('only proposes in a dry run', async () => {
  addPlaybooks();
  for (const _ of PROMPTS) models.reply('{"name":"Better"}');
  expect(await regenerateNames('w', true)).toMatchObject({ renamed: 0, skipped: 3 });
  expect(names()).toEqual([...PROMPTS, 'Weekly Cash Report']);
});
