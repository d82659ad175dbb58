/*
 * Checks that connected mailboxes are asked for their address, that these addresses count as the
 * owner's, and that several mailboxes get names that tell them apart. The bridge is mocked, while
 * connections and settings live in a test database. A test inserts a connection, emits the event
 * that it is connected and then waits, because the address is noted in the background. Each test
 * undoes its spy and its event listener when it finishes.
 */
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
  // No mailbox, so its event must not lead to a call; the single expected call belongs to "work".
  add('books', 'quickbooks');
  const callTool = vi
    .spyOn(mcpBridge, 'callTool')
    .mockResolvedValue([{ type: 'text', text: '{"account":"ada@signworks.example","historyId":"7"}' }]);
  onTestFinished(() => callTool.mockRestore());
  onTestFinished(keepMailboxAddresses());
  for (const connectionId of ['work', 'books'])
    eventBus.emit({ type: 'connection.connected', connectionId, toolCount: 1 });
  // The listener does not wait for the mailbox's reply, so the address turns up some time after
  // the event.
  await vi.waitFor(() => expect(resolveSelfAddresses('w')).toEqual(['ada@signworks.example']));
  expect(callTool).toHaveBeenCalledOnce();
  // The noted address stays in the settings. It stops counting because addresses are looked up for
  // existing connections.
  getDb().delete(connections).run();
  expect(resolveSelfAddresses('w')).toEqual([]);
});

it('names several mailboxes by their addresses, but none that the owner has named', async () => {
  const accounts: Record<string, string> = {
    a: 'ada@signworks.example',
    b: 'ada@home.example',
    c: 'c@c.example',
  };
  // `accounts` is read when the call is made, so changing an entry later acts like signing in to
  // another account.
  const callTool = vi.spyOn(mcpBridge, 'callTool').mockImplementation(async (id) => {
    await Promise.resolve();
    return [{ type: 'text', text: JSON.stringify({ account: accounts[id] }) }];
  });
  onTestFinished(() => callTool.mockRestore());
  onTestFinished(keepMailboxAddresses());
  const config = { transport: 'builtin', integrationId: 'google-workspace' } as const;
  const names = () =>
    getDb()
      .select({ name: connections.name })
      .from(connections)
      .orderBy(connections.id)
      .all()
      .map(({ name }) => name);
  const connect = async (id: string, name?: string) => {
    // Without a name no row is added: an existing connection connects again.
    if (name) {
      const row = { id, workspaceId: 'w', name, type: 'Test', config, createdAt: timestamp() };
      getDb().insert(connections).values(row).run();
    }
    eventBus.emit({ type: 'connection.connected', connectionId: id, toolCount: 1 });
    // The address is stored and the names are adjusted without a pause in between, so once the
    // address shows, the names are final too.
    await vi.waitFor(() => expect(resolveSelfAddresses('w')).toContain(accounts[id]));
  };
  await connect('a', 'Google Workspace');
  // A single mailbox keeps the plain name of its service.
  expect(names()).toEqual(['Google Workspace']);
  // The second one makes the plain name ambiguous, so both are renamed, the first included.
  await connect('b', 'Google Workspace');
  await connect('c', 'The shop');
  const work = 'Google Workspace (ada@signworks.example)';
  expect(names()).toEqual([work, 'Google Workspace (ada@home.example)', 'The shop']);
  // The old name of "b" contains its former address. It is still recognised as a given name, not
  // the owner's choice, and follows the new account.
  accounts.b = 'ada@club.example';
  await connect('b');
  expect(names()).toEqual([work, 'Google Workspace (ada@club.example)', 'The shop']);
});
