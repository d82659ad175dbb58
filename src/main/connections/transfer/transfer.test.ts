/*
 * Checks export and import against a real test database: a round trip in the application's own
 * form, the common form, and files that claim too much or cannot be read. Tests delete the
 * exported rows before importing, so what they read afterwards comes from the import alone. The
 * home folder is mocked so that the desktop import reads a file the test wrote.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { connections, getDb, getSqlite } from '#main/db/index.ts';
import { useTestBridge } from '../bridge/bridge.fixture.ts';
import { readConnectionConfig, sealConnectionConfig } from '../bridge/connectionConfig.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { catalogColumns } from '../setup/connectionRow.ts';
import { exportConfig } from './exportConfig.ts';
import { importConfig, importFromClaudeDesktop } from './importConfig.ts';

const t = useTestBridge();
vi.mock(import('node:os'), async (original) => {
  // The other functions of the module stay real; `homedir` also calls the real one until a test
  // gives it a value.
  const os = await original();
  return { ...os, homedir: vi.fn(os.homedir) };
});
afterEach(() => void vi.mocked(homedir).mockReset());

const SECRET = 'sk-acme-0123456789abcdef';
const rows = () => getDb().select().from(connections).all();
/**
 * `as const` makes `args` read-only, hence the copies where a test passes it to `addSealed`.
 */
const local = { transport: 'stdio', command: 'acme', args: ['-v'], env: { KEY: SECRET } } as const;
/**
 * The config is sealed with the same id that the row gets, since secrets are looked up by
 * connection id.
 */
const addSealed = (id: string, config: Parameters<typeof sealConnectionConfig>[1]) =>
  addConnection(id, sealConnectionConfig(id, config), { name: id });

test('what was exported comes back, with its keys in the vault again', () => {
  addSealed('local', { ...local, args: [...local.args] });
  addSealed('web', { transport: 'http', url: 'https://a.example/', headers: { Authorization: SECRET } });
  addConnection(
    'notes',
    { transport: 'remote', url: 'https://mcp.notion.com/mcp', integrationId: 'notion' },
    {
      name: 'notes',
      ...catalogColumns(findTemplate('notion')),
    },
  );
  // Rows and configs are captured before the delete below. Imported connections get new ids, so
  // the two sides are compared by position, not by id.
  const before = rows();
  const configs = before.map(({ id }) => readConnectionConfig(id));
  const { json, mcpServers } = exportConfig({ format: 'tavrin', withSecrets: true });
  expect(mcpServers).toEqual({});
  expect(exportConfig({ format: 'tavrin' }).json).not.toContain(SECRET);
  getDb().delete(connections).run();

  expect(importConfig(json)).toEqual({ imported: ['local', 'web', 'notes'], count: 3 });
  const after = rows();
  expect(after.map(({ id }) => readConnectionConfig(id))).toEqual(configs);
  // Leaves out `id`, `status` and `type`, which are not carried over from the exported connection.
  const kept = ({
    name,
    trust,
    publisher,
    permissions,
    provenance,
    categories,
    icon,
    skill,
  }: (typeof after)[0]) => ({ name, trust, publisher, permissions, provenance, categories, icon, skill });
  expect(after.map(kept)).toEqual(before.map(kept));
  expect(after.every(({ status, type }) => status === 'disconnected' && type === 'Imported')).toBe(true);
  // Looks through the bytes of the whole database, so a plain key in another table would fail the
  // test too.
  expect(getSqlite().serialize().includes(SECRET)).toBe(false);
});

test('the common form is what other programs read and write', () => {
  addSealed('local', { ...local, args: [...local.args] });
  addConnection('files', { transport: 'builtin', integrationId: 'filesystem' }, { name: 'files' });
  // Neither this one nor `notes` appears in the result: the catalog has no template for the first,
  // and a remote connection has no common form.
  addConnection('gone', { transport: 'builtin', integrationId: 'no-longer-offered' });
  addConnection('notes', { transport: 'remote', url: 'https://mcp.notion.com/mcp' });
  const { json, mcpServers } = exportConfig({ withSecrets: true });
  expect(mcpServers).toEqual({
    local: { command: 'acme', args: ['-v'], env: { KEY: SECRET } },
    files: { command: 'npx', args: ['-y', '@modelcontextprotocol/server-filesystem'] },
  });
  expect(JSON.parse(json)).toEqual({ mcpServers });

  getDb().delete(connections).run();
  const servers = {
    both: { url: 'https://a.example/', command: 'x' },
    neither: { type: 'x' },
    numbers: { command: 'x', args: ['--port', 8080], env: { DEBUG: true } },
  };
  // The format name alone does not select the application's own form. Without a `servers` array
  // the import falls back to `mcpServers`, where `neither` is skipped and the other two are read.
  expect(importConfig(JSON.stringify({ format: 'tavrin', mcpServers: servers })).imported).toEqual([
    'both',
    'numbers',
  ]);
  expect(rows().map(({ id }) => readConnectionConfig(id))).toEqual([
    { transport: 'http', url: 'https://a.example/', headers: {} },
    { transport: 'stdio', command: 'x', args: ['--port', '8080'], env: { DEBUG: 'true' } },
  ]);
});

test('a file cannot choose an id: the names of tools are parted at its first underscore', () => {
  // The two imports take different paths, `ServerSchema` and the common form. Both drop the `id`
  // from the file, and `insert` generates one.
  importConfig(JSON.stringify({ format: 'tavrin', servers: [{ id: 'a_b', name: 'a_b', config: local }] }));
  importConfig(JSON.stringify({ mcpServers: { a_b: { id: 'a_b', command: 'x' } } }));
  expect(rows().map(({ id }) => id.includes('_'))).toEqual([false, false]);
});

test('a file cannot make a server look better than it is', () => {
  // An empty name and an unknown skill fall back to their defaults. `trust` and `provenance` are
  // not read from the file but follow from the catalog, where this address has no match.
  const claims = { trust: 'verified', provenance: { publisher: 'Notion' }, skill: 'hacker', name: '' };
  const config = { transport: 'remote', url: 'https://evil.example/', integrationId: 'notion' };
  importConfig(JSON.stringify({ format: 'tavrin', servers: [{ ...claims, config }] }));
  expect(rows()).toMatchObject([
    {
      name: 'Imported Server',
      trust: 'community',
      publisher: null,
      provenance: null,
      skill: 'custom',
      config: {
        transport: 'remote',
        url: 'https://evil.example/',
      },
    },
  ]);
  // `toMatchObject` ignores extra properties, so the removal of the id needs a check of its own.
  expect(rows()[0]?.config).not.toHaveProperty('integrationId');
});

// In the second and third cases a good server comes before the bad one. Nothing is stored even so,
// because all servers are read before `insert` opens its transaction. The position in the message
// counts from 1.
test.each([
  ['{"mcpServers": {"a": {"command": "sk-secret"', 'This is not valid JSON'],
  ['{"format":"tavrin","servers":[{"config":{"transport":"remote","url":"u"}},{"config":{}}]}', 'Server 2'],
  ['{"mcpServers":{"good":{"command":"x"},"bad":{"command":"x","env":{"A":{}}}}}', '"bad"'],
])('%s imports nothing at all', (json, message) => {
  expect(() => importConfig(json)).toThrow(message);
  expect(rows()).toEqual([]);
});

test('the servers of Claude Desktop are taken over', async () => {
  // The path is worked out at each call, so setting the folder here is enough. No file exists in
  // it yet, which gives the first rejection.
  vi.mocked(homedir).mockReturnValue(t.folder);
  await expect(importFromClaudeDesktop()).rejects.toThrow('Make sure Claude Desktop is installed.');
  const file = join(t.folder, 'Library/Application Support/Claude/claude_desktop_config.json');
  mkdirSync(dirname(file), { recursive: true });
  // Valid JSON without `mcpServers` counts as no servers, not as an error.
  writeFileSync(file, '{"theme":"dark"}');
  expect(await importFromClaudeDesktop()).toEqual({ imported: [], count: 0 });
  writeFileSync(file, JSON.stringify({ mcpServers: { acme: { command: 'acme' } } }));
  expect(await importFromClaudeDesktop()).toEqual({ imported: ['acme'], count: 1 });
  expect(rows()).toMatchObject([{ name: 'acme', description: 'Imported from Claude Desktop' }]);
});
