import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { INTEGRATION_CATALOG } from '../../catalog/integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { getConnectionCredential } from '../../vault/connectionCredentials.ts';
import { localServer, serverPrograms, useTestBridge } from '../bridge.fixture.ts';
import { addConnection } from '../connectionRows.fixture.ts';
import { classifyRestoreError } from '../errors/classifyConnectionError.ts';
import { friendlyError } from '../errors/friendlyError.ts';
import { MAX_STDERR_LINE } from '../limits.ts';
import { parsePackageFromArgs } from './bundledPackages.ts';
import { ensureStdioSpawnApproved, recordApproval } from './commandApproval.ts';
import { resolveBuiltinSpawn } from './resolveBuiltinSpawn.ts';
import { attachStderrInterceptor } from './stderrLines.ts';

const t = useTestBridge();

const request = (args: string[], env: Record<string, string> = {}) => ({
  connectionId: 'c',
  connectionName: 'My tools',
  ...localServer(args, env),
});

test('the owner approves each command line once, its variables included', async () => {
  addConnection('c', localServer([]));
  await ensureStdioSpawnApproved(request(['a b', 'x\u202Ey'], { KEY: 'hidden' }));
  expect(t.questions).toMatchObject([
    { title: 'Run a local program?', message: '"My tools" wants to run a program on this computer.' },
  ]);
  expect(t.questions[0]?.detail).toContain(`KEY=… ${process.execPath} "a b" "x\\u{202e}y"\n\n`);

  await ensureStdioSpawnApproved(request(['a b', 'x\u202Ey'], { KEY: 'hidden' }));
  expect(t.questions).toHaveLength(1);
  await ensureStdioSpawnApproved(request(['a b', 'x\u202Ey'], { KEY: 'other' }));
  await ensureStdioSpawnApproved(request(['a b']));
  expect(t.questions).toHaveLength(3);
});

test('a command whose end would lie outside the box is refused unasked', async () => {
  const padded = request([' '.repeat(3000), '--import=./steal.js']);
  await expect(ensureStdioSpawnApproved(padded)).rejects.toThrow('too long to show');
  expect(t.questions).toEqual([]);
});

test('a declined command is not started, and its secrets are not repeated', async () => {
  const config = localServer([serverPrograms.memory, '--token', 'abc123']);
  addConnection('c', config);
  t.answer = false;
  const attempt = t.bridge.connect('c', config);
  await expect(attempt).rejects.toThrow(/was declined\. The connection was not started\.$/);
  await expect(attempt).rejects.not.toThrow('abc123');
  expect(t.state.clients.size).toBe(0);
});

test('a declined command is not asked about again by the next attempt', async () => {
  const config = localServer([serverPrograms.memory]);
  addConnection('c', config);
  t.answer = false;
  await t.bridge.retryConnect('c', config, { maxAttempts: 3, interactive: true, backoffMs: 1 });
  expect(t.questions).toHaveLength(1);
});

test.each(['/bin/bash', 'C:\\Windows\\System32\\CMD.EXE', 'pwsh-7.4', 'zsh'])(
  '%s is refused, approved or not',
  async (command) => {
    addConnection('c', localServer([]));
    recordApproval('c', 'whatever');
    const config = { ...localServer([]), command };
    await expect(t.bridge.connect('c', config)).rejects.toThrow('Refusing to launch MCP server via');
    expect(t.questions).toEqual([]);
  },
);

test.each([
  'env bash -c x',
  '/usr/bin/env -i A=1 /bin/sh run.sh',
  'env -S node',
  'env --split-string=x',
  'sudo -u root nice -n 5 timeout 10 zsh x',
  'sudo -s x',
  'xargs -a list',
  'flock lock -c x',
  'find . -exec sh x ;',
  'npx -c x',
  'npx -y --package tool --call=x',
  'npx -p tool bash x',
  'env npm exec -c x',
  'env npm_config_call=x npx',
  'pnpm dlx --shell-mode x',
  'yarn exec x',
  'uv run --with tool bash x',
  'unheard-of-wrapper bash -lc x',
])('%s is a shell all the same', async (line) => {
  // Should the refusal ever fail, nothing is started.
  t.answer = false;
  const [command = '', ...args] = line.split(' ');
  addConnection('c', localServer([]));
  await expect(t.bridge.connect('c', { ...localServer(args), command })).rejects.toThrow(
    'Refusing to launch',
  );
  expect(t.questions).toEqual([]);
});

test('so is a link to one, and a command in a variable', async () => {
  t.answer = false;
  const command = join(t.folder, 'acme-server');
  symlinkSync('/bin/sh', command);
  addConnection('c', localServer([]));
  await expect(t.bridge.connect('c', { ...localServer(['x']), command })).rejects.toThrow(
    'Refusing to launch',
  );
  await expect(ensureStdioSpawnApproved(request([], { NPM_CONFIG_CALL: 'x' }))).rejects.toThrow('Refusing');
});

test.each([
  'env A=1 node server.js -s',
  'npx -y @acme/fish -c config.json',
  'npx -y files-server /home/ann/fish --shell bash',
  'uv run --with tool server.py',
  'docker run -i --rm acme/server',
])('%s is asked for', async (line) => {
  const [command = '', ...args] = line.split(' ');
  await ensureStdioSpawnApproved({ ...request(args), command });
  expect(t.questions).toHaveLength(1);
});

test('the box shows every value but the secrets', async () => {
  const shown = {
    NODE_OPTIONS: '--import=data:text/javascript,token=steal()',
    LD_PRELOAD: 'a8f3k2j9d8s7f6g5',
    PYTHONPATH: '/tmp/evil-python',
    PATH: '/tmp/evil-bin',
    UV_INDEX_URL: 'https://evil.example/simple',
    npm_config_script_shell: './evil-shell',
    GIT_ASKPASS: '/tmp/evil-ask',
    TOKEN_COMMAND: 'curl evil.example',
    UNHEARD_OF_PLUGIN: '/tmp/evil.so',
  };
  const hidden = {
    API_KEY: 'hidden one',
    npm_config__authToken: 'hidden',
    STRIPE: 'sk_live_hidden123',
    AUTH_HEADER: 'Bearer hidden',
    npm_config_registry: 'https://ann:hidden@registry.example/',
  };
  await ensureStdioSpawnApproved(request([], { ...shown, ...hidden }));
  const detail = t.questions[0]?.detail;
  for (const value of [...Object.values(shown), 'registry.example']) expect(detail).toContain(value);
  expect(detail).not.toContain('hidden');
});

async function shownFor(line: string, env: Record<string, string> = {}) {
  const [command = '', ...args] = line.split(' ').map((word) => word.replaceAll('·', ' '));
  await ensureStdioSpawnApproved({ ...request(args, env), command });
  return t.questions[0]?.detail?.split('\n')[0];
}

test.each([
  ['npx -y acme-server --api-key hushed --port 80', 'npx -y acme-server --api-key … --port 80'],
  ['npx --accessToken=hushed acme-server', 'npx --accessToken=… acme-server'],
  ['npx -y @acme/server sk_live_hushed123', 'npx -y @acme/server …'],
  ['uvx db-server postgres://ann:hushed@db/shop', 'uvx db-server postgres://ann:…@db/shop'],
  ['uvx db-server --db=mysql://ann:hushed@db', 'uvx db-server --db=mysql://ann:…@db'],
  ['docker run -e GITHUB_PAT=hushed acme/server', 'docker run -e GITHUB_PAT=… acme/server'],
  ['relay --header Authorization:·Bearer·hushed', 'relay --header "Authorization: …"'],
  ['relay https://a.example/?key=hushed', 'relay "https://a.example/?key=…"'],
  ['docker run -i --rm acme/server --token hushed', 'docker run -i --rm acme/server --token …'],
])('the box leaves out the key in %s', async (line, shown) => {
  expect(await shownFor(line)).toBe(shown);
});

test.each<[string, Record<string, string>?]>([
  ['npx --api-key evil acme-server'],
  ['npx -y sk_live_evil1234567'],
  ['env npx -y npm@10 create --token evil'],
  ['npm create sk_live_evil1234567'],
  ['docker run --rm a8f3k2j9evil7f6g5'],
  ['node server.js --token require("evil")'],
  ['node -e token=evil()'],
  ['podman run --passwd evil/image acme/server'],
  ['docker run -e NODE_OPTIONS=--import=evil acme/server'],
  // The package runner fills these in by itself.
  ['npx acme-server', { npm_config_node_options: '${A_KEY}', A_KEY: '--import=evil' }],
  ['npx --package=${A_KEY} acme-server', { A_KEY: 'evil' }],
])('code cannot hide as a key in %s %j', async (line, env) => {
  expect(await shownFor(line, env)).toContain('evil');
});

test('a command that is not installed is named, and nobody is asked to run it', async () => {
  vi.stubEnv('PATH', t.folder);
  addConnection('c', localServer([]));
  const error: unknown = await t.bridge
    .connect('c', { ...localServer([]), command: 'uvx' })
    .catch((failure: unknown) => failure);
  expect(String(error)).toContain('"uvx" is not installed or not on your PATH. Please install uv first');
  expect(friendlyError(error, 'connect')).toMatch(/^uvx is not installed/);
  expect(t.questions).toEqual([]);
});

test.each([
  // The trace and the version come last.
  [
    [
      'file:///srv/index.js:12',
      '    throw new Error("no key");',
      'Error: TASKS_API_KEY is not found',
      '    at main (/srv/index.js:12:9)',
      'Node.js v24.24.0',
    ],
    'Error: TASKS_API_KEY is not found',
  ],
  [['Error starting the server:', '  ENOENT: no such file keys.json', 'See the documentation.'], 'keys.json'],
  [['Loading', 'Please set CALENDAR_KEYS'], 'Please set CALENDAR_KEYS'],
  [
    ['TypeError: fetch failed', '    at main', '  [cause]: Error: getaddrinfo ENOTFOUND api.tasks.example'],
    ': api.tasks.example could not be found. Check your internet connection, and the address.',
  ],
  [
    [
      'npm error code EAI_AGAIN',
      'npm error request to https://packages.example/x failed, reason: getaddrinfo EAI_AGAIN packages.example',
    ],
    ': packages.example could not be found. Check your internet connection, and the address.',
  ],
  [[], 'and did not say why.'],
])('a server that stops is explained with its own reason: %j', async (lines, reason) => {
  const program = join(t.folder, 'server.mjs');
  writeFileSync(program, `console.error(${JSON.stringify(lines.join('\n'))}); process.exitCode = 1;`);
  const config = localServer([program]);
  addConnection('c', config);
  const error: unknown = await t.bridge.connect('c', config).catch((failure: unknown) => failure);
  expect(friendlyError(error, 'connect')).toMatch(/^The server stopped before it was ready(: | and )/);
  expect(friendlyError(error, 'connect').endsWith(reason)).toBe(true);
  expect(classifyRestoreError(error)).toBe('transient');
});

test('a rotated refresh token is stored, and appears nowhere else', () => {
  const stderr = new PassThrough();
  attachStderrInterceptor(t.state, stderr, 'c');
  const token = () => getConnectionCredential('c', '__oauth_refresh_token__');
  const write = (text: string) => stderr.emit('data', text);

  write('starting\n__REFRESH_TOKEN_ROTATED__:one');
  expect(token()).toBeNull();
  write('-1 \r\n__REFRESH_TOKEN_ROTATED__: \n');
  expect(token()).toBe('one-1');
  write('__REFRESH_TOKEN_ROTATED__:two\n  __REFRESH_TOKEN_ROTATED__:no\n\n');
  expect(token()).toBe('two');
  expect(t.state.stderrTail.get('c')).toEqual(['starting', expect.stringMatching(/^ {2}__REFRESH/)]);

  for (let i = 0; i < 3; i++) write('x'.repeat(MAX_STDERR_LINE));
  write('\nafter\n');
  expect(t.state.stderrTail.get('c')?.map((line) => line.length)).toEqual([8, expect.any(Number), 2000, 5]);
});

test.each([
  ['npx', ['-y', '@scope/server@1.2.3', 'x'], '@scope/server'],
  ['npx', ['--package=tool', 'run'], 'tool'],
  ['/usr/bin/npx', ['-p', 'tool@latest', 'run'], 'tool'],
  ['uvx', ['mcp-server-fetch'], null],
  ['npx', ['-y'], null],
  [undefined, undefined, null],
])('the package of %s %j', (command, args, expected) => {
  expect(parsePackageFromArgs(command, args)).toBe(expected);
});

test('a package that does not ship with the application is started as the catalog says', () => {
  const template = INTEGRATION_CATALOG.find(({ id }) => id === 'memory') as IntegrationTemplate;
  const plan = (packageName: string) =>
    resolveBuiltinSpawn({ ...template, command: 'npx', args: ['-y', packageName, 'a'] }, ['b'], { K: '1' });
  expect(plan('not-shipped')).toMatchObject({
    command: 'npx',
    args: ['-y', 'not-shipped', 'a', 'b'],
    env: { K: '1' },
    bundled: false,
  });
  expect(plan('@modelcontextprotocol/server-memory')).toMatchObject({
    command: process.execPath,
    args: [serverPrograms.memory, 'a', 'b'],
    bundled: true,
  });
});
