/*
 * Runs the setup functions together against a test database and small local server processes:
 * adding, configuring, installing, testing and removing connections. Most tests go through the
 * same functions as the application and then look at the row, the bridge, the events or the vault.
 * Some write or delete rows directly, to get a state that those functions would not leave. The
 * fixtures are rebuilt before each test, and every connection is closed after it, so that no
 * server process outlives its test.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AuditEvent, connections, getDb, getSqlite } from '#main/db/index.ts';
import { roomBindings } from '#main/contracts/roomBindings.ts';
import { provide } from '#main/contracts/service.ts';
import { eventBus, holdOf, holdWork } from '#main/lib/index.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { withOAuthFlowLock } from '../authorization/oauthFlowLock.ts';
import { localServer, useTestBridge } from '../bridge/bridge.fixture.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { readConnectionConfig, STORED_SECRET } from '../bridge/connectionConfig.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { useCatalogEntry, useRegistries } from '../packages/registries.fixture.ts';
import { getConnectionCredential } from '../vault/connectionCredentials.ts';
import { writeSmallServer } from '../smallServer.fixture.ts';
import { configureConnection } from './configureConnection.ts';
import { installFromCatalog } from './installFromCatalog.ts';
import { listConnectionEvents, logAuditEvent } from './logAuditEvent.ts';
import {
  createConnection,
  listConnections,
  removeConnection,
  testConnection,
  updateToolSettings,
} from './ownerConnections.ts';

const t = useTestBridge();
const registries = useRegistries();
const acme = useCatalogEntry({ id: 'acme', command: process.execPath });
let server: ReturnType<typeof localServer>;
beforeEach(() => {
  // Both the catalog entry and the local server start this one program, which offers the tools
  // `echo` and `erase`.
  const program = writeSmallServer(t.folder, ['echo', 'erase']);
  acme.args = [program];
  server = localServer([program], { ACME_KEY: SECRET });
});
afterEach(() => mcpBridge.disconnectAll());

/**
 * Used further up in beforeEach, which works because that callback runs only after the module has
 * been evaluated. The text is distinctive, so finding it anywhere in an answer or in the database
 * means the key got out.
 */
const SECRET = 'sk-acme-0123456789abcdef';
/**
 * Gives undefined for a missing row, where requireConnection would throw, so tests can also check
 * that a row is gone.
 */
const row = (id: string) => getDb().select().from(connections).where(eq(connections.id, id)).get();
const newConnection = (config: Parameters<typeof createConnection>[0]['config']) =>
  createConnection({ name: 'Acme', type: 'Custom', description: '', status: 'disconnected', config });

test('a service that was removed and is added again is found by the workflows that name it', async () => {
  const { id } = await installFromCatalog('acme');
  const { id: second } = await installFromCatalog('acme');
  for (const causeId of [id, second])
    holdWork('w', { kind: 'hook', workId: causeId }, { cause: 'connection', causeId, reason: 'Signed out.' });
  // The order matters. While the first connection still exists, the removal of the second is
  // reported as final. Once the first goes too, none is left for the service, and its id is
  // remembered instead.
  await removeConnection(second);
  await removeConnection(id);
  // The second one never comes back, so what has waited for it has to see whether it can do without.
  expect(holdOf({ kind: 'hook', workId: second })).toMatchObject({ cause: 'missing' });
  // Still waiting for the connection, because its id may come back.
  expect(holdOf({ kind: 'hook', workId: id })).toMatchObject({ cause: 'connection', causeId: id });
  // The first installation uses up the remembered id. The next finds the service connected and
  // nothing remembered, so it gets a fresh one.
  expect((await installFromCatalog('acme')).id).toBe(id);
  expect((await installFromCatalog('acme')).id).not.toBe(id);
});

test('a local server is added, connected and reconfigured, and its keys never come back', async () => {
  const invalidate = vi.fn();
  const takeBack = provide(roomBindings, {
    invalidateProgramRoomSetupBindingsForConnection: invalidate,
    forgetConnectionInRooms: () => {},
  });
  const connected = vi.fn();
  eventBus.on('connection.connected', connected);

  const { id, config } = newConnection(server);
  // The answer already shows a reference in place of the key, before anything was connected.
  expect(config).toMatchObject({ env: { ACME_KEY: STORED_SECRET } });
  const toolCount = await configureConnection({ id, config: server });
  expect(row(id)).toMatchObject({ status: 'connected', toolCount, skill: 'custom', trust: 'community' });
  expect(connected).toHaveBeenCalledWith({ type: 'connection.connected', connectionId: id, toolCount });
  expect(listConnectionEvents(id, 50)).toMatchObject([
    { eventType: 'connect', details: `${toolCount} tools` },
  ]);
  expect(invalidate).toHaveBeenCalledOnce();

  const [shown] = listConnections();
  // Sends back exactly what the window was shown. The reference in it has to lead to the stored
  // key again, or the next line would find the placeholder instead.
  await configureConnection({ id, config: shown?.config });
  expect(readConnectionConfig(id)).toEqual(server);
  expect(JSON.stringify(listConnections())).not.toContain(SECRET);
  // Searches the raw bytes of the whole database, so a copy of the key in any other table would be
  // found as well.
  expect(getSqlite().serialize().includes(SECRET)).toBe(false);
  eventBus.off('connection.connected', connected);
  takeBack();
});

test('a key that an older row holds in the clear is hidden and survives a change of the settings', async () => {
  // Writes the row directly and so skips the sealing that createConnection does.
  addConnection('old', server);
  expect(JSON.stringify(listConnections())).not.toContain(SECRET);
  // The configuration sent back holds a reference, while the row still holds the key itself. It
  // only works because configureConnection seals the previous configuration before the new one.
  await configureConnection({ id: 'old', config: listConnections()[0]?.config });
  expect(readConnectionConfig('old')).toEqual(server);
  expect(JSON.stringify(row('old'))).not.toContain(SECRET);
});

test('a connection that fails says why, and keeps the reason', async () => {
  // This program writes to its error output and ends, and that text has to turn up in the error
  // the caller gets.
  const { id } = newConnection(localServer(['-e', 'console.error("licence expired")']));
  await expect(testConnection(id)).rejects.toThrow('licence expired');
  expect(row(id)).toMatchObject({ status: 'error', lastErrorCode: 'generic' });
  // A command that does not exist gets a code of its own, apart from a server that started and
  // then failed.
  const { id: missing } = newConnection({ transport: 'stdio', command: 'acme-not-there', args: [], env: {} });
  await expect(testConnection(missing)).rejects.toThrow('acme-not-there is not installed');
  expect(row(missing)?.lastErrorCode).toBe('command_not_found');
  // Fails in requireConnection, before any lock is taken or status written.
  await expect(testConnection('none')).rejects.toThrow('Connection not found');
});

test('changed settings count at once, and nothing goes on with the old ones', async () => {
  // Keeps its input open but never answers, so connecting to it stays pending until something
  // closes it.
  const silent = localServer(['-e', 'process.stdin.resume()']);
  const { id } = newConnection(silent);
  // The connect call starts first and hangs; configuring the same connection then has to close it
  // and bring up the new server.
  await Promise.all([
    expect(mcpBridge.connect(id, silent, { interactive: false })).rejects.toThrow('was closed before'),
    configureConnection({ id, config: server }),
  ]);
  expect(await mcpBridge.callTool(id, 'echo', { a: 1 })).toHaveLength(1);

  const broken = localServer(['-e', 'console.error("licence expired")']);
  await expect(configureConnection({ id, config: broken })).rejects.toThrow('licence expired');
  expect(row(id)?.status).toBe('error');
  // After a failed change the connection is down; the server that worked before is not kept
  // running under settings that no longer hold.
  expect(mcpBridge.isConnected(id)).toBe(false);

  // The row is deleted while the connection is still being made, so the bridge must notice at the
  // end that there is nothing left to connect.
  const removed = mcpBridge.connect(id, server);
  getDb().delete(connections).where(eq(connections.id, id)).run();
  await expect(removed).rejects.toThrow('was closed before it was ready');
  expect(mcpBridge.isConnected(id)).toBe(false);
});

test('what may run unasked was allowed to one server, not to whatever takes its place', async () => {
  const { id } = newConnection(server);
  updateToolSettings(id, { disabledTools: [], autoApprovalTools: ['*'] });
  // Only the key differs. A local server is told apart by its command and arguments, so this
  // counts as the same one and the approval stays.
  await configureConnection({ id, config: { ...server, env: { ACME_KEY: 'another-key' } } });
  expect(mcpBridge.isToolAutoApproved(id, 'erase')).toBe(true);
  // Other arguments make it another server, even though it too has a tool called `erase`. The
  // approval is cleared, so the old `*` does not reach the new tool.
  const other = localServer([writeSmallServer(t.folder, ['erase']), '--other']);
  await configureConnection({ id, config: other });
  expect(mcpBridge.isToolAutoApproved(id, 'erase')).toBe(false);
});

test('one sign-in or change of a connection at a time', async () => {
  const { id } = newConnection(server);
  // A promise that the test settles itself keeps the lock taken for as long as needed.
  const { promise, resolve } = Promise.withResolvers<string>();
  const flow = withOAuthFlowLock(id, () => promise);
  await expect(configureConnection({ id, config: server })).rejects.toThrow('already in progress');
  // The refused call never got to the row, which still has the status it was created with.
  expect(row(id)?.status).toBe('disconnected');
  resolve('done');
  expect(await flow).toBe('done');
  // A flow that fails has to give the lock back too, which the next line proves by taking it
  // again.
  await expect(withOAuthFlowLock(id, () => Promise.reject(new Error('x')))).rejects.toThrow('x');
  expect(await withOAuthFlowLock(id, async () => 1)).toBe(1);
});

test('an entry of the catalog is installed with what the catalog says of it', async () => {
  const { id, toolCount } = await installFromCatalog('acme', { ACME_KEY: SECRET });
  expect(row(id)).toMatchObject({
    workspaceId: 'default',
    config: { transport: 'builtin', integrationId: 'acme' },
    status: 'connected',
    toolCount,
    skill: 'data',
    trust: 'partner',
    publisher: 'Acme',
    npmPackage: null,
    grantedPermissions: { network: true },
  });
  expect(listConnectionEvents(id, 1)).toMatchObject([{ eventType: 'install', details: 'acme' }]);
  // The entry names a program and no package, so no registry had to be asked.
  expect(registries.asked).toEqual([]);
  // An unknown id throws before a row is stored, unlike the failure below, which leaves one.
  await expect(installFromCatalog('no-such')).rejects.toThrow('Unknown integration: no-such');
  // Needs a key that was not given.
  await expect(installFromCatalog('tavily')).rejects.toThrow('API key');
  // The installation threw and gave no id, so the row is found by its type, which is the name of
  // the catalog entry.
  const failed = getDb().select().from(connections).where(eq(connections.type, 'Tavily')).get();
  expect(failed).toMatchObject({
    status: 'error',
    lastErrorMessage: expect.stringContaining('API key') as string,
  });
  // No event either, because `install` is logged only after the connection is up.
  expect(listConnectionEvents(failed?.id ?? '', 1)).toEqual([]);
});

test('a package that ships with the application is checked in the version that ships', async () => {
  const { id } = await installFromCatalog('memory');
  // The check goes on in the background after the installation has answered, so its result has to
  // be waited for.
  await vi.waitUntil(() => row(id)?.auditStatus === 'clean');
  const { installedVersion, packageDigest } = row(id) ?? {};
  expect(installedVersion).toBeNull();
  expect(packageDigest).toMatch(/^sha512-\d/);
  expect(packageDigest).not.toBe('sha512-2.0.0');
});

test("the owner's settings of tools count at once, and a removed connection leaves nothing", async () => {
  const { id } = await installFromCatalog('acme', { ACME_KEY: SECRET });
  expect(mcpBridge.isToolAutoApproved(id, 'erase')).toBe(false);
  // No reconnect follows: updateToolSettings clears the permission cache, and both the approval
  // and the hidden tool show at the next question.
  updateToolSettings(id, { disabledTools: ['echo'], autoApprovalTools: ['*'] });
  expect(mcpBridge.isToolAutoApproved(id, 'erase')).toBe(true);
  expect(mcpBridge.getCachedTools().map(({ name }) => name)).not.toContain(`mcp_${id}_echo`);

  await removeConnection(id);
  expect(row(id)).toBeUndefined();
  expect(mcpBridge.isConnected(id)).toBe(false);
  expect(getConnectionCredential(id, 'ACME_KEY')).toBeNull();
  // Events are kept in a table of their own and are still listed by the id after the row is gone.
  expect(listConnectionEvents(id, 5).map(({ eventType }) => eventType)).toContain('uninstall');
});

test('what happens to connections is kept for the owner and for the audit log', () => {
  const audited: AuditEvent[] = [];
  // Records the event and answers null in one expression, for both ways of auditing.
  const record = (_workspaceId: string, event: AuditEvent) => (audited.push(event), null);
  const takeBack = replaceAuditTrail({ auditLenient: record, auditStrict: record });
  logAuditEvent('c', 'connect', '12 tools');
  // Without details a refusal falls back to a fixed reason. It is filed under the install action,
  // with the outcome telling the two apart.
  logAuditEvent('c', 'package.refused');
  takeBack();
  // Both events are in the table as well, since it is written separately from the replaced audit
  // trail.
  expect(listConnectionEvents('c', 5)).toHaveLength(2);
  expect(audited).toMatchObject([
    { action: 'connection.connect', outcome: 'success', objectName: '12 tools', reason: null },
    { action: 'connection.install', outcome: 'failure', reason: 'Integrity check failed' },
  ]);
});
