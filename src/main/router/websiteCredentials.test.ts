/*
 * Drives the website credentials router against a test database and a test keychain. The tests
 * save through the router and read back through its lists, which give names and fields but no
 * values. One credential is stored past the router, under a name that the router itself refuses,
 * to show that such entries stay out of the list.
 */
import { beforeEach, expect, test } from 'vitest';
import { storeNamedCredential } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, playbooks } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { websiteCredentialsRouter } from './websiteCredentials.ts';

useTestDatabase();
// Vitest runs a function returned from beforeEach as cleanup, so the keychain is taken back after
// each test.
beforeEach(() => provide(keychain, testKeychain()));

const caller = websiteCredentialsRouter.createCaller({});
const value = 'a long secret';

test('credentials are added, listed without values and deleted', async () => {
  // Must not show up in the list, and must not clash with mcpfoo below, although the two differ
  // just by a separator.
  storeNamedCredential('default', 'mcp:foo', 'apiKey', value);
  await caller.upsert({ name: 'samgov', field: 'password', value });
  await caller.upsert({ name: 'samgov', field: 'user', value });
  await caller.upsert({ name: 'mcpfoo', field: 'user', value });
  // Names and fields come sorted, not in the order of saving, and the two samgov saves are one
  // entry. The exact match would also fail if a value were listed.
  expect(await caller.list()).toEqual([
    { name: 'mcpfoo', fields: ['user'] },
    { name: 'samgov', fields: ['password', 'user'] },
  ]);
  await caller.delete({ name: 'samgov' });
  expect((await caller.list()).map(({ name }) => name)).toEqual(['mcpfoo']);
});

test('a new name that reads like an existing one is refused', async () => {
  await caller.upsert({ name: 'samgov', field: 'password', value });
  // Without case and separators Sam_Gov reads as samgov, so it is refused instead of becoming a
  // second credential.
  await expect(caller.upsert({ name: 'Sam_Gov', field: 'password', value })).rejects.toMatchObject({
    code: 'CONFLICT',
    message:
      'Credential name "Sam_Gov" collides with existing credential "samgov" (case- and separator-insensitive match). Pick the existing name or rename it first.',
  });
});

// The colon is refused in names and fields alike, and '7 chars' is seven characters long, one
// short of the minimum.
test.each([
  { input: { name: 'two words', field: 'f', value }, message: 'Name may only contain' },
  { input: { name: 'mcp:foo', field: 'f', value }, message: 'Name may only contain' },
  { input: { name: 'n', field: 'a:b', value }, message: 'Field may only contain' },
  {
    input: { name: 'n', field: 'f', value: '7 chars' },
    message: 'Credential value must be at least 8 characters',
  },
])('$input is refused', async ({ input, message }) => {
  await expect(caller.upsert(input)).rejects.toThrow(message);
  // A refused input must leave nothing behind.
  expect(await caller.list()).toEqual([]);
});

test('each credential names the playbooks of the default workspace that use it', async () => {
  const time = '2026-01-01';
  // Both playbooks hold the same text, so the workspace alone decides that just one is named.
  for (const [id, workspaceId] of Object.entries({ mine: 'default', other: 'w' })) {
    const instructions = `use_credential(name="samgov", field="password")`;
    getDb()
      .insert(playbooks)
      .values({ id, workspaceId, name: id, instructions, createdAt: time, lastModified: time })
      .run();
  }
  // No credential is saved in this test: the name is found in the playbook's instructions.
  expect(await caller.listUsage()).toEqual([{ name: 'samgov', playbooks: [{ id: 'mine', name: 'mine' }] }]);
});
