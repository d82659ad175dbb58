import { expect, it, onTestFinished, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { keepMailboxAddresses } from './mailboxAddresses.ts';
import { resolveSelfAddresses } from './recipients.ts';

useTestDatabase();

it('counts the addresses of the connected mailboxes as the owner’s, as long as they are there', async () => {
  const add = (id: string, integrationId: string) => {
    const config = { transport: 'builtin', integrationId } as const;
    const row = { id, workspaceId: 'w', name: id, type: 'Test', config, createdAt: timestamp() };
    getDb().insert(connections).values(row).run();
  };
  add('work', 'google-workspace');
  add('books', 'quickbooks');
  const callTool = vi
    .spyOn(mcpBridge, 'callTool')
    .mockResolvedValue([{ type: 'text', text: '{"account":"ada@signworks.example","historyId":"7"}' }]);
  onTestFinished(() => callTool.mockRestore());
  onTestFinished(keepMailboxAddresses());
  for (const connectionId of ['work', 'books'])
    eventBus.emit({ type: 'connection.connected', connectionId, toolCount: 1 });
  await vi.waitFor(() => expect(resolveSelfAddresses('w')).toEqual(['ada@signworks.example']));
  expect(callTool).toHaveBeenCalledOnce();
  getDb().delete(connections).run();
  expect(resolveSelfAddresses('w')).toEqual([]);
});
