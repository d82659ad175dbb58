import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chownSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { Client } from 'pg';
import { expect, onTestFinished, test, type TestContext, vi } from 'vitest';
import { storeConnectionCredential } from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb } from '#main/db/index.ts';
import { createArtifact } from '#main/documents/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { createSourcedClaimTool } from '../claims/createSourcedClaimTool.ts';
import { sourcedClaimService } from '../claims/sourcedClaimService.ts';
import { addPostgresConnection, removeDatabaseConnection } from './databaseConnections.ts';
import { getAdapter } from './queryAdapters.ts';
import { queryPostgres } from './queryPostgres.ts';

useTestDatabase();

const ENDLESS = 'WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n FROM c)';
const PATIENCE_MS = 40_000;
const POSTGRES_VERSIONS = '/usr/lib/postgresql';
const NOBODY = 65_534;

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-sql-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

function sqliteFile(): string {
  const path = join(temporaryFolder(), 'books.db');
  new Database(path).exec('CREATE TABLE t (n); INSERT INTO t VALUES (1.5), (9007199254740993), (3)').close();
  return path;
}

test('a SQLite file is read up to the cap, and an endless query is stopped', async () => {
  const path = sqliteFile();
  const row = { workspaceId: 'w', name: 'Books', type: 'sqlite', createdAt: '' };
  getDb()
    .insert(connections)
    .values([
      { ...row, id: 'books', config: { path } as never },
      { ...row, id: 'bare', config: {} as never },
    ])
    .run();
  const { query } = getAdapter('sqlite');

  expect(await query('books', 'SELECT n FROM t;', { rowCap: 2 })).toEqual({
    rows: [{ n: 1.5 }, { n: '9007199254740993' }],
    rowCount: 3,
    truncated: true,
  });
  await expect(query('books', `${ENDLESS} SELECT COUNT(*) FROM c`, { timeoutMs: 1000 })).rejects.toThrow(
    'was stopped',
  );
  await expect(query('books', 'DROP TABLE t')).rejects.toThrow('SQL rejected: Only SELECT');
  await expect(query('none', 'SELECT 1')).rejects.toThrow('Connection not found: none');
  await expect(query('bare', 'SELECT 1')).rejects.toThrow('SQLite connection bare has no path configured.');
  rmSync(path);
  await expect(query('books', 'SELECT 1')).rejects.toThrow('unable to open');
  expect(existsSync(path)).toBe(false);
});

test('a query ends when the process that asked for it is killed', async () => {
  const path = sqliteFile();
  const job = {
    kind: 'sqlite',
    path,
    sql: `${ENDLESS} SELECT COUNT(*) FROM c, t`,
    rowCap: 1,
    timeoutMs: PATIENCE_MS,
  };
  const program = `const { runEngineJob } = await import('${new URL('../runEngineJob.ts', import.meta.url).href}');
    await runEngineJob(${JSON.stringify(job)}, null, { timeoutMs: 600_000 });`;
  const asker = spawn(process.execPath, ['--input-type=module', '-e', program], { stdio: 'ignore' });
  onTestFinished(() => void asker.kill('SIGKILL'));

  const database = new Database(path, { timeout: 0 });
  onTestFinished(() => void database.close());
  const lockOutReaders = () => database.exec('BEGIN EXCLUSIVE; ROLLBACK');
  await vi.waitFor(() => expect(lockOutReaders).toThrow('locked'), PATIENCE_MS);
  asker.kill('SIGKILL');
  await vi.waitFor(lockOutReaders, PATIENCE_MS);
});

/** A server of the test's own, on a socket in its folder. It refuses to run as root. */
async function startPostgres(skip: TestContext['skip']) {
  const version = existsSync(POSTGRES_VERSIONS) ? readdirSync(POSTGRES_VERSIONS).at(-1) : undefined;
  const programs = join(POSTGRES_VERSIONS, version ?? '', 'bin');
  skip(!existsSync(join(programs, 'initdb')), 'No PostgreSQL server is installed');
  const folder = temporaryFolder();
  const isRoot = process.getuid?.() === 0;
  if (isRoot) chownSync(folder, NOBODY, NOBODY);
  const options = { cwd: folder, stdio: 'ignore', ...(isRoot && { uid: NOBODY, gid: NOBODY }) } as const;
  execFileSync(
    join(programs, 'initdb'),
    ['-D', folder, '-U', 'owner', '-A', 'trust', '--no-sync', '--no-locale'],
    options,
  );
  const server = spawn(join(programs, 'postgres'), ['-D', folder, '-k', folder, '-h', '', '-F'], options);
  const connectionString = `postgresql://owner@/postgres?host=${folder}`;
  const admin = new Client({ connectionString });
  onTestFinished(async () => {
    await admin.end();
    server.kill('SIGINT');
    await once(server, 'exit');
  });
  await vi.waitFor(
    () => expect(readFileSync(join(folder, 'postmaster.pid'), 'utf8')).toMatch(/^ready/m),
    PATIENCE_MS,
  );
  await admin.connect();
  return { connectionString, admin, folder };
}

test('a Postgres server is read up to the cap, and nothing is written or left open', async ({ skip }) => {
  const { connectionString, admin } = await startPostgres(skip);
  await admin.query('CREATE SEQUENCE invoices');
  onTestFinished(provide(keychain, testKeychain()));
  storeConnectionCredential('books', 'POSTGRES_CONNECTION_STRING', connectionString);
  const { query } = getAdapter('postgres');

  const sql = "SELECT n::bigint, 1.50 AS total, DATE '2026-03-01' AS day FROM generate_series(1, 4500) n;";
  expect(await query('books', sql, { rowCap: 1 })).toEqual({
    rows: [{ n: 1, total: 1.5, day: '2026-03-01' }],
    rowCount: 4500,
    truncated: true,
  });
  await expect(query('books', "SELECT nextval('invoices')")).rejects.toThrow('read-only transaction');
  const smuggled = queryPostgres(connectionString, "SELECT 1; COMMIT; SELECT nextval('invoices')", {
    rowCap: 1,
    timeoutMs: PATIENCE_MS,
  });
  await expect(smuggled).rejects.toThrow('multiple commands');
  for (const slow of ['SELECT pg_sleep(600)', `${ENDLESS} SELECT n FROM c`]) {
    await expect(query('books', slow, { timeoutMs: 500 })).rejects.toThrow(/timeout|was stopped/);
  }
  await expect(query('none', 'SELECT 1')).rejects.toThrow('has no POSTGRES_CONNECTION_STRING credential.');

  const sessions = () => admin.query("SELECT 1 FROM pg_stat_activity WHERE backend_type = 'client backend'");
  await vi.waitFor(async () => expect((await sessions()).rowCount).toBe(1), PATIENCE_MS);
});

test("an agent's claim reads a connected Postgres, and can do nothing else there", async ({ skip }) => {
  const { connectionString, admin, folder } = await startPostgres(skip);
  await admin.query(`CREATE EXTENSION dblink; CREATE EXTENSION tablefunc;
    CREATE TABLE orders (amount numeric, system text); INSERT INTO orders VALUES (2.5), (4);
    CREATE FUNCTION turnover() RETURNS numeric LANGUAGE sql AS 'SELECT SUM(amount) FROM orders';
    SELECT lo_from_bytea(77, 'planted')`);
  onTestFinished(provide(keychain, testKeychain()));
  const { id: source } = await addPostgresConnection('w', 'Shop', connectionString);
  expect(JSON.stringify(getDb().select().from(connections).all())).not.toContain(folder);

  async function claim(sql: string, workspaceId = 'w') {
    const note = NewArtifactSchema.parse({ workspaceId, name: 'Report', type: 'note', content: 'Sales' });
    const input = { artifactId: createArtifact(note).id, kind: 'value', source, sql };
    const answer = await createSourcedClaimTool.execute(input, { ...toolContext(), workspaceId });
    return answer as { claimId: string; value?: unknown; error?: string };
  }
  const { claimId, value } = await claim(
    'SELECT turnover() FROM orders WHERE system IS NULL ORDER BY random()',
  );
  expect(value).toBe(6.5);
  expect((await claim('SELECT 1', 'other')).error).toContain('Connections: none');

  const hidden = "'SELECT 1, 1, pg_read' || '_file(''PG_VERSION'')'";
  for (const sql of [
    `SELECT dblink_exec('host=${folder} user=owner dbname=postgres', 'TRUNCATE orders')`,
    `SELECT lo_export(77, '${folder}/planted')`,
    "SELECT pg_create_physical_replication_slot('kept')::text",
    'SELECT pg_terminate_backend(0)',
    `SELECT pg_catalog."pg_read_file"('PG_VERSION')`,
    "SELECT ('PG_VERSION'::text).PG_READ_FILE",
    String.raw`SELECT U&"pg_read\005ffile"('PG_VERSION')`,
    `SELECT query_to_xml(${hidden}, true, true, '')`,
    `SELECT b FROM crosstab(${hidden}) AS t(a int, b text)`,
  ]) {
    expect.soft((await claim(sql)).error, sql).toContain('SQL rejected');
  }

  await admin.query('INSERT INTO orders VALUES (1)');
  expect((await sourcedClaimService.refresh(claimId)).computedValuePayload?.lastValue).toBe(7.5);
  removeDatabaseConnection(source);
  expect(await sourcedClaimService.refresh(claimId)).toMatchObject({
    status: 'error',
    computedValuePayload: { lastValue: 7.5 },
  });
});
