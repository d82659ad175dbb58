/*
 * Runs real MCP servers as child processes and drives them through the test bridge, from connect
 * over calls to disconnect. The tests add a row for the connection first, since status, tool count
 * and the owner's limits are read from or written to it. They then compare three views: what the
 * bridge answers, what the row says, and whether the process with a given pid still lives. Servers
 * that must misbehave are small programs written into the test's folder. Later tests cover which
 * paths and calls are refused before they reach a server.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, test, vi } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { writeSmallServer } from '../smallServer.fixture.ts';
import { storeConnectionCredential } from '../vault/connectionCredentials.ts';
import { localServer, serverPrograms, useTestBridge } from './bridge.fixture.ts';
import { getConnectionCallStats } from './callLog.ts';
import { addConnection } from './connectionRows.fixture.ts';
import { getProcessRss } from './getProcessRss.ts';

const t = useTestBridge();
const everything = localServer([serverPrograms.everything]);
const memory = localServer([serverPrograms.memory]);

const row = (id: string) => getDb().select().from(connections).where(eq(connections.id, id)).get();
/**
 * Signal 0 delivers nothing and throws when there is no such process. Take the pid while the
 * server runs: `pidOf` gives 0 afterwards, and on POSIX systems 0 addresses the test's own process
 * group, which is alive.
 */
const isRunning = (pid: number): boolean => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};
const pidOf = (id: string): number => t.bridge.getServerProcess(id)?.pid ?? 0;

test('tools that a server announces while it runs are there without a new start', async () => {
  // This is source text that runs inside the server. It adds a second tool there and announces it
  // as a line of JSON on standard output, which is the channel of a stdio server.
  const unlock = `(name) => {
    tools.push({ name: 'send', inputSchema: { type: 'object' } });
    console.log(JSON.stringify({ jsonrpc: '2.0', method: 'notifications/tools/list_changed' }));
    return 'Unlocked';
  }`;
  const server = localServer([writeSmallServer(t.folder, ['unlock'], unlock)]);
  addConnection('s', server);
  await t.bridge.connect('s', server);
  await t.bridge.callTool('s', 'unlock', {});
  // The announcement is handled apart from the call's answer, so the new list may come a little
  // after it.
  await vi.waitFor(() => expect(t.bridge.getToolsForConnection('s')).toHaveLength(2));
  expect(row('s')?.toolCount).toBe(2);
});

test('a server connects once for all who ask, answers calls and ends with the connection', async () => {
  addConnection('e', everything);
  const first = t.bridge.connect('e', everything);
  // The very same promise comes back, so a second caller joins the attempt under way and starts no
  // second process.
  expect(t.bridge.connect('e', everything)).toBe(first);
  // With no time to wait, the attempt under way is reported as pending. `other` is not, as nobody
  // is connecting it.
  expect(await t.bridge.waitForConnections(['e', 'other'], 0)).toEqual({ pending: ['e'] });
  expect((await first).map((tool) => tool.name)).toContain('mcp_e_echo');
  expect(row('e')).toMatchObject({ status: 'connected', toolCount: (await first).length });
  expect(await t.bridge.waitForConnections(['e'])).toEqual({ pending: [] });
  expect(t.bridge.getToolsForConnection('e').map((tool) => tool.name)).toContain('echo');

  expect(await t.bridge.callTool('e', 'echo', { message: 'hi' })).toEqual([
    { type: 'text', text: 'Echo: hi' },
  ]);
  // The same refusal comes in two shapes: `callToolDetailed` resolves with `isError` set,
  // `callTool` rejects with the server's text.
  const refused = await t.bridge.callToolDetailed('e', 'echo', {});
  expect(refused.isError).toBe(true);
  await expect(t.bridge.callTool('e', 'echo', {})).rejects.toThrow(/message/);
  // One good echo and two without a message make 3 calls and 2 errors. The resource requests below
  // leave these numbers as they are.
  expect(getConnectionCallStats('e')).toEqual({
    totalCalls: 3,
    errors: 2,
    avgLatencyMs: expect.any(Number),
  });

  const [resource] = await t.bridge.listResources('e');
  expect(await t.bridge.readResource('e', resource?.uri ?? '')).toMatchObject([{ uri: resource?.uri }]);

  const pid = pidOf('e');
  expect(await getProcessRss(pid)).toBeGreaterThan(1_000_000);
  await t.bridge.disconnect('e');
  expect(isRunning(pid)).toBe(false);
  expect(t.bridge.getToolsForConnection('e')).toEqual([]);
  await expect(t.bridge.callTool('e', 'echo', {})).rejects.toThrow('not connected');
  // Nobody was called.
  expect(getConnectionCallStats('e')).toMatchObject({ totalCalls: 3, errors: 2 });
});

test('a server that is killed comes back by itself', async () => {
  addConnection('e', memory, { status: 'connected' });
  await t.bridge.connect('e', memory);
  const pid = pidOf('e');
  process.kill(pid, 'SIGKILL');
  // Right after the kill the bridge may still take the old client for connected, so the pid has to
  // differ too.
  await vi.waitUntil(() => t.bridge.isConnected('e') && pidOf('e') !== pid, 15_000);
  expect(await t.bridge.callTool('e', 'read_graph', {})).toHaveLength(1);
  expect(row('e')).toMatchObject({ status: 'connected', lastErrorCode: null });
  // Both starts together put one question to the owner: coming back does not ask again.
  expect(t.questions).toHaveLength(1);
});

test('a server that cannot come back is an error, and its tools are gone', async () => {
  // The command stays the same while the file behind it can be rewritten, so a restart runs into a
  // program that now fails.
  const program = join(t.folder, 'server.mjs');
  writeFileSync(program, `await import(${JSON.stringify(serverPrograms.memory)})`);
  const config = localServer([program]);
  addConnection('e', config, { status: 'connected' });
  await t.bridge.connect('e', config);
  writeFileSync(program, 'console.error("licence expired"); process.exit(1)');
  // Four short lives are entered beforehand, so the bridge gives up without the test having to sit
  // through them.
  t.state.shortLives.set('e', 4);
  process.kill(pidOf('e'), 'SIGKILL');
  await vi.waitUntil(() => row('e')?.status === 'error', 10_000);
  expect(row('e')?.lastErrorMessage).toMatch('keeps stopping');
  expect(t.state.toolCache.size).toBe(0);

  // A connect that is asked for reports what the program itself wrote to its error output, not the
  // general message in the row.
  await expect(t.bridge.connect('e', config)).rejects.toThrow('licence expired');
});

test('a disconnect during the handshake ends the attempt and its process', async () => {
  const pidFile = join(t.folder, 'pid');
  const program = join(t.folder, 'silent.mjs');
  // This server never answers the handshake. It leaves its pid in a file, and `resume` is needed
  // because the end of the input is noticed only while the input is being read.
  writeFileSync(
    program,
    `import { writeFileSync } from 'node:fs';
     writeFileSync(${JSON.stringify(pidFile)}, String(process.pid));
     process.stdin.resume().on('end', () => process.exit());`,
  );
  const config = localServer([program]);
  addConnection('s', config);
  const attempt = t.bridge.retryConnect('s', config, { maxAttempts: 3, interactive: true, backoffMs: 1 });
  // The file may be missing or still empty. Both give 0, since `Number('')` is 0, and the wait
  // goes on until a real pid is there.
  const pid = await vi.waitUntil(() => {
    try {
      return Number(readFileSync(pidFile, 'utf8'));
    } catch {
      return 0;
    }
  }, 10_000);
  await t.bridge.disconnect('s');
  expect(isRunning(pid)).toBe(false);
  // Two more attempts were allowed, yet the cancellation ends them all, and the promise resolves
  // with the reason instead of rejecting.
  expect(await attempt).toMatchObject({ restored: false, lastError: { name: 'ConnectCancelledError' } });
  expect(t.state.connectingIds.size).toBe(0);
});

test('a replaced client is closed only after its running calls', async () => {
  addConnection('e', everything);
  await t.bridge.connect('e', everything);
  const pid = pidOf('e');
  const call = t.bridge.callTool('e', 'trigger-long-running-operation', { duration: 2, steps: 2 });
  // While an attempt is under way a second connect joins it. Once connected, as here, it starts a
  // new process that takes the old one's place, although the old one still has a call to finish.
  await t.bridge.connect('e', everything);
  expect(pidOf('e')).not.toBe(pid);
  expect(isRunning(pid)).toBe(true);
  expect(await call).toMatchObject([{ type: 'text' }]);
  await vi.waitUntil(() => !isRunning(pid), 5000);
});

test('a call that takes too long fails as a time-out, and an aborted one ends at once', async () => {
  addConnection('e', everything);
  await t.bridge.connect('e', everything);
  const slow = { duration: 60, steps: 1 };
  // The limit of one second lies far below the 60 seconds that the operation takes, so nothing but
  // the time-out can end the late call.
  vi.stubEnv('TAVRIN_MCP_CALL_TOOL_TIMEOUT_MS', '1000ms');
  const abort = new AbortController();
  const aborted = t.bridge.callToolDetailed('e', 'trigger-long-running-operation', slow, abort.signal);
  const late = t.bridge.callToolDetailed('e', 'trigger-long-running-operation', slow);
  abort.abort();
  await expect(aborted).rejects.toThrow();
  // The MCP SDK gives this code to a request that got no answer in time.
  await expect(late).rejects.toMatchObject({ code: -32001 });
  // Two calls have failed, but one failure is counted against the server.
  expect(t.state.serviceFailureCounts.get('e')).toBe(1);
});

test('a call that the server refuses is never sent twice', async () => {
  const refuse = `() => { throw Object.assign(new Error('no such order'), { code: 404 }); }`;
  const config = localServer([writeSmallServer(t.folder, ['order'], refuse)]);
  addConnection('s', config);
  await t.bridge.connect('s', config);
  const pid = pidOf('s');
  await expect(t.bridge.callTool('s', 'order', {})).rejects.toThrow('no such order');
  // The same process shows that the error led to no reconnect, after which the call could have
  // gone out a second time.
  expect(pidOf('s')).toBe(pid);
});

test('catalog servers run from the application, with what the owner entered', async () => {
  writeFileSync(join(t.folder, 'note.txt'), 'buy paint');
  addConnection('files', { transport: 'builtin', integrationId: 'filesystem' });
  const config = { transport: 'builtin' as const, integrationId: 'filesystem' };
  // Without a stored folder the server has nothing to open, so the connect fails and names the
  // field the owner has to fill in.
  await expect(t.bridge.connect('files', config)).rejects.toThrow('"Folder"');
  storeConnectionCredential('files', 'path', t.folder);
  await t.bridge.connect('files', config);
  expect(await t.bridge.callTool('files', 'read_text_file', { path: join(t.folder, 'note.txt') })).toEqual([
    { type: 'text', text: 'buy paint' },
  ]);
  // A server from the catalog starts without a question to the owner.
  expect(t.questions).toEqual([]);
});

test('no program is pointed at keys, profiles or Tavrin’s own folder, by any road', async () => {
  const make = (...names: string[]) => {
    const path = join(t.folder, ...names);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, 'secret');
    return path;
  };
  // On POSIX systems `homedir` follows HOME, so the test's folder becomes the owner's home and
  // what is hidden in it becomes private.
  vi.stubEnv('HOME', t.folder);
  const { userDataDir } = getAppConfig();
  const key = make('.ssh', 'id_rsa');
  const note = make('Documents', 'note.txt');
  // The first is closed by its leading dot. The others have none and are closed by their top
  // folder, compared in lower case: `Library` matches `library`.
  const hidden = ['.mozilla/firefox/logins.json', 'Library/Keychains/a.db', 'snap/chromium/Cookies'];
  for (const path of hidden) make(path);
  // The link puts the keys inside a harmless folder. `id_rsa` is given away by its name, but
  // `new_key` does not exist and has no telling name, so only the place the link leads to closes
  // it.
  symlinkSync(join(t.folder, '.ssh'), join(t.folder, 'Documents', 'keys'));
  const closed = [
    key,
    '.ssh/id_rsa',
    '~/.ssh/id_rsa',
    'Documents/../.ssh/id_rsa',
    'Documents/keys/id_rsa',
    'Documents/keys/new_key',
    make('Documents', 'bank.kdbx'),
    join(userDataDir, 'workspaces'),
    ...hidden,
  ];
  // The same program is connected twice because the check differs. For a stdio server all texts of
  // the input are searched for paths, for the catalog's one just the arguments that name files.
  const own = localServer([serverPrograms.filesystem, t.folder]);
  const catalog = { transport: 'builtin' as const, integrationId: 'filesystem' };
  addConnection('own', own);
  addConnection('files', catalog);
  storeConnectionCredential('files', 'path', t.folder);
  await Promise.all([t.bridge.connect('own', own), t.bridge.connect('files', catalog)]);
  for (const id of ['own', 'files']) {
    // Any other failure keeps its own message, so a path that is refused for a different reason
    // does not pass as closed.
    const call = (tool: string, input: object) =>
      t.bridge.callTool(id, tool, { ...input }).then(
        () => 'done',
        (error: Error) => (error.message.includes('closed to agents') ? 'closed' : error.message),
      );
    const read = (path: string) => call('read_text_file', { path });
    expect(await Promise.all(closed.map(read))).toEqual(closed.map(() => 'closed'));
    // One private path closes the whole call, even next to a harmless one.
    expect(await call('read_multiple_files', { paths: [note, key] })).toBe('closed');
    expect(await call('move_file', { source: '.ssh', destination: 'Documents/ssh' })).toBe('closed');
    // The home folder itself stays open: its way from home is empty, so it begins with no dot and
    // matches no program folder.
    expect(await Promise.all([read(note), call('list_directory', { path: t.folder })])).toEqual([
      'done',
      'done',
    ]);
  }
  // Text that merely mentions a key is no path argument, so the catalog's server may write it.
  const content = 'The key lies in ~/.ssh/id_rsa.';
  expect(await t.bridge.callTool('files', 'write_file', { path: note, content })).toHaveLength(1);
});

test('the owner’s latest word counts, whoever calls', async () => {
  const config = localServer([serverPrograms.filesystem, t.folder]);
  addConnection('f', config);
  await t.bridge.connect('f', config);
  const write = () => t.bridge.callTool('f', 'write_file', { path: join(t.folder, 'new.txt'), content: 'x' });
  const list = () => t.bridge.callTool('f', 'list_directory', { path: t.folder });
  // This changes the row behind the bridge's back, without a new connect. The limits must
  // therefore be read afresh for each call.
  const set = (values: Partial<typeof connections.$inferInsert>) =>
    getDb().update(connections).set(values).where(eq(connections.id, 'f')).run();

  set({ dryRun: 1 });
  await expect(write()).rejects.toThrow('dry-run');
  expect(await list()).toHaveLength(1);
  // Dry-run is taken back in the same step, so the next refusal can come only from the permission.
  set({ dryRun: 0, grantedPermissions: { exec: false } });
  await expect(write()).rejects.toThrow('exec permission has been revoked');
  set({ grantedPermissions: null });
  expect(await write()).toHaveLength(1);
  // Unlike the two limits before, this one stops reading as well.
  set({ revoked: 1 });
  await expect(list()).rejects.toThrow('Connection has been revoked');
});
