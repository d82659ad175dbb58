/*
 * Inserts a connection with only its required fields and checks which of the row's columns pass
 * through the schema shared with the window.
 */
import { expect, it } from 'vitest';
import { ConnectionSchema } from '#shared/schemas/connection.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { connections } from './connections.ts';

it('gives the window what a new connection holds, but not which command the owner approved', () => {
  const { db } = createTestDatabase();
  const config = { transport: 'stdio' as const, command: 'server', args: ['--now'], env: {} };
  db.insert(connections)
    .values({ id: 'a', workspaceId: 'w', name: 'A', type: 'Imported', config, createdAt: 'now' })
    .run();
  const row = db.select().from(connections).get();
  const { skill, approvedCommandHash, lastUsed, ...rest } = row ?? expect.fail('The connection is not there');

  expect([skill, approvedCommandHash, lastUsed]).toEqual(['custom', null, null]);
  // `rest` lacks the three columns taken out above, so the parse must drop `skill` and
  // `approvedCommandHash`; `lastUsed` goes in as undefined instead of null.
  expect(ConnectionSchema.parse({ ...row, lastUsed: lastUsed ?? undefined })).toEqual(rest);
});
