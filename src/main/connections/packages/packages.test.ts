/*
 * Tests the check of a version, the owner's approval, the update and the periodic checker
 * together, with a registry and an advisory database on loopback and an npx script that writes
 * down its arguments. The registries object is shared and set back before each test; a test
 * changes it to make a new release or advisory appear. Steps within a test build on each other, so
 * their order matters.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { useTestBridge } from '../bridge/bridge.fixture.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { installFromCatalog } from '../setup/installFromCatalog.ts';
import { updateToLatest } from '../setup/updateToLatest.ts';
import { checkPackageSecurity } from './checkPackageSecurity.ts';
import { connectionUpdateChecker } from './connectionUpdateChecker.ts';
import { installNpx, useCatalogEntry, useRegistries } from './registries.fixture.ts';

const t = useTestBridge();
const registries = useRegistries();
useCatalogEntry({ id: 'acme', name: 'Acme', command: 'npx', args: ['-y', 'acme-mcp'] });
/**
 * The id is that of the catalog entry above, which is how acme-mcp is found from a connection's
 * config.
 */
const config = { transport: 'builtin', integrationId: 'acme' } as const;
/**
 * The severity stays in capitals in the result; only the question to the owner puts it in lower
 * case.
 */
const LEAK = { id: 'GHSA-1', summary: 'Leaks files', database_specific: { severity: 'HIGH' } };

let started: () => string[];
beforeEach(() => {
  // Puts its script first on the PATH; the afterEach in useRegistries restores the variable.
  started = installNpx(t.folder);
});
afterEach(() => mcpBridge.disconnectAll());

const row = (id: string) => getDb().select().from(connections).where(eq(connections.id, id)).get();

test('a version is judged by what is known against it, not against earlier ones', async () => {
  // Only 1.0.0 has advisories while the latest is 2.0.0, so a query without the version would
  // wrongly bring them up.
  registries.advisories = { '1.0.0': [LEAK, { id: 'GHSA-2' }] };
  expect(await checkPackageSecurity('@acme/mcp')).toMatchObject({
    status: 'clean',
    latestVersion: '2.0.0',
    registryIntegrity: 'sha512-2.0.0',
    registryShasum: 'sum-2.0.0',
  });
  // The order shows that the version found in the registry goes into the advisory query.
  expect(registries.asked).toEqual([
    { path: '/%40acme%2Fmcp/latest' },
    { path: '/v1/query', body: { package: { name: '@acme/mcp', ecosystem: 'npm' }, version: '2.0.0' } },
  ]);
  // GHSA-2 has neither summary nor severity, so its id and "unknown" take their place.
  expect(await checkPackageSecurity('acme-mcp', '1.0.0')).toMatchObject({
    status: 'vulnerable',
    vulnerabilities: [
      { id: 'GHSA-1', severity: 'HIGH', summary: 'Leaks files' },
      { id: 'GHSA-2', severity: 'unknown', summary: 'GHSA-2' },
    ],
  });
});

test('outside failures are part of the answer', async () => {
  // The database refuses, yet the digest from the registry is kept.
  registries.advisoryStatus = 500;
  expect(await checkPackageSecurity('acme-mcp')).toMatchObject({
    status: 'unknown',
    registryIntegrity: 'sha512-2.0.0',
  });
  registries.advisoryStatus = 200;
  // Without a version the database returns the advisories of all versions. They are dropped, as
  // they may concern old ones only.
  registries.latest = null;
  registries.advisories = { '1.0.0': [LEAK] };
  expect(await checkPackageSecurity('acme-mcp')).toMatchObject({ status: 'unknown', vulnerabilities: [] });
  // Nothing is expected to listen there, so both requests fail and no facts about the package
  // remain.
  vi.stubEnv('TAVRIN_NPM_REGISTRY_URL', 'http://127.0.0.1:1');
  vi.stubEnv('TAVRIN_ADVISORY_URL', 'http://127.0.0.1:1');
  expect(await checkPackageSecurity('acme-mcp')).toEqual({
    status: 'offline',
    vulnerabilities: [],
    checkedAt: expect.any(String),
  });
});

test('a server is downloaded in the version that was checked, now and later', async () => {
  const { id } = await installFromCatalog('acme');
  expect(row(id)).toMatchObject({
    status: 'connected',
    installedVersion: '2.0.0',
    auditStatus: 'clean',
    packageDigest: 'sha512-2.0.0',
    npmPackage: 'acme-mcp',
  });
  // A newer release is out before the reconnect, but the recorded 2.0.0 is started again.
  registries.latest = '3.0.0';
  await mcpBridge.disconnect(id);
  await mcpBridge.connect(id, config);
  expect(started()).toEqual(['-y acme-mcp@2.0.0', '-y acme-mcp@2.0.0']);
  expect(t.questions).toEqual([]);
});

test('nothing vulnerable runs before the owner has agreed', async () => {
  registries.advisories = { '2.0.0': [LEAK] };
  t.answer = false;
  await expect(installFromCatalog('acme', { API_KEY: 'k' })).rejects.toThrow('Acme was not started.');
  expect(started()).toEqual([]);
  // A refused installation leaves no connection behind.
  expect(getDb().select().from(connections).all()).toEqual([]);
  expect(t.questions).toMatchObject([
    { detail: expect.stringContaining('GHSA-1 (high): Leaks files') as string, cancelLabel: 'Cancel' },
  ]);

  // May not ask, so it fails without adding a question. The two counted at the end are the refused
  // and the accepted installation.
  addConnection('background', config);
  await expect(mcpBridge.connect('background', config, { interactive: false })).rejects.toThrow(
    'needs your approval',
  );
  t.answer = true;
  const { id } = await installFromCatalog('acme');
  // The owner's consent lets it run but does not turn the status to clean.
  expect(row(id)?.auditStatus).toBe('vulnerable');
  expect(started()).toEqual(['-y acme-mcp@2.0.0']);
  expect(t.questions).toHaveLength(2);
});

test('an update is checked while the old server still runs, and taken back when it does not start', async () => {
  const { id } = await installFromCatalog('acme');
  registries.latest = '3.0.0';
  registries.advisories = { '3.0.0': [LEAK] };
  // The refusal comes before the running 2.0.0 is taken down, so the connection stays up.
  t.answer = false;
  await expect(updateToLatest(id)).rejects.toThrow('was not started');
  expect(mcpBridge.isConnected(id)).toBe(true);

  t.answer = true;
  expect(await updateToLatest(id)).toBeGreaterThan(0);
  expect(row(id)).toMatchObject({ installedVersion: '3.0.0', packageDigest: 'sha512-3.0.0' });

  registries.latest = '4.0.0';
  // Leaves only the first four characters of the folder's path as PATH, where no npx is found.
  // 4.0.0 passes its check but cannot start, and the row returns to 3.0.0 with the matching
  // digest.
  vi.stubEnv('PATH', t.folder.slice(0, 4));
  await expect(updateToLatest(id)).rejects.toThrow('npx is not installed');
  expect(row(id)).toMatchObject({
    status: 'error',
    installedVersion: '3.0.0',
    packageDigest: 'sha512-3.0.0',
  });
  addConnection('own', { transport: 'stdio', command: 'x', args: [], env: {} });
  await expect(updateToLatest('own')).rejects.toThrow('Not an integration-based connection');
});

test('the checker finds newer packages and leaves alone what was checked lately', async () => {
  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
  // The two times lie just on either side of the four-hour limit.
  addConnection('lately', config, { packageDigest: 'sha512-1.0.0', lastVersionCheck: hoursAgo(3.9) });
  addConnection('due', config, { packageDigest: 'sha512-1.0.0', lastVersionCheck: hoursAgo(4.1) });
  addConnection('gone', { transport: 'builtin', integrationId: 'no-longer-offered' });
  await connectionUpdateChecker.runAll();
  expect(row('due')).toMatchObject({
    latestVersion: '2.0.0',
    latestDigest: 'sha512-2.0.0',
    npmPackage: 'acme-mcp',
  });
  // Its digest is outdated too, so null shows that it was skipped and not found current.
  expect(row('lately')?.latestVersion).toBeNull();

  // Asked for directly, the same connection is checked despite the limit.
  expect(await connectionUpdateChecker.checkOne('lately')).toMatchObject({
    updateAvailable: true,
    latestVersion: '2.0.0',
  });
  await expect(connectionUpdateChecker.checkOne('gone')).rejects.toThrow('does not run a package');
  vi.stubEnv('TAVRIN_NPM_REGISTRY_URL', 'http://127.0.0.1:1');
  vi.stubEnv('TAVRIN_ADVISORY_URL', 'http://127.0.0.1:1');
  // Without a digest from the registry no update is claimed, but the 2.0.0 found before stays in
  // the row.
  expect(await connectionUpdateChecker.checkOne('due')).toMatchObject({ updateAvailable: false });
  expect(row('due')).toMatchObject({ auditStatus: 'offline', latestVersion: '2.0.0' });
});
