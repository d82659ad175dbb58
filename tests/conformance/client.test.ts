/*
 * Runs the protocol's conformance suite once against the real `mcpBridge`, then gives each listed
 * scenario a test of its own. The suite runs as a separate process and starts a small client
 * program per scenario, which posts its errand to an HTTP server in this process. There
 * `useServer` drives the bridge and the result lands in `outcomes`. The tests only read that map
 * and the check files in the temporary folder, so they depend on `beforeAll` having finished.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { LOOPBACK_ONLY, readBody } from '#main/connections/bridge/remoteServers.fixture.ts';
import { mcpBridge, ReauthRequiredError } from '#main/connections/index.ts';
import { desktop, keychain, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { generateId } from '#shared/ids.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';

/** The others need elicitation, client credentials, cross-app access or a published client document. */
const SCENARIOS = [
  'initialize',
  'tools_call',
  'sse-retry',
  'auth/metadata-default',
  'auth/metadata-var1',
  'auth/metadata-var2',
  'auth/metadata-var3',
  'auth/scope-from-www-authenticate',
  'auth/scope-from-scopes-supported',
  'auth/scope-omitted-when-undefined',
  'auth/scope-step-up',
  'auth/scope-retry-limit',
  'auth/token-endpoint-auth-basic',
  'auth/token-endpoint-auth-post',
  'auth/token-endpoint-auth-none',
  'auth/pre-registration',
  'auth/2025-03-26-oauth-metadata-backcompat',
  'auth/2025-03-26-oauth-endpoint-fallback',
  'auth/resource-mismatch',
  'auth/offline-access-scope',
  'auth/offline-access-not-supported',
];

/** Their servers must not be got through to. */
const REFUSALS: Record<string, string> = {
  'auth/scope-retry-limit': 'requires re-authorization',
  'auth/resource-mismatch': 'does not match',
};

/**
 * What the small client program posts. `context` is absent when the suite sets none, because JSON
 * leaves out undefined values.
 */
interface Errand {
  scenario: string;
  url: string;
  context?: string;
}

/**
 * The part of an entry in checks.json that the tests read.
 */
interface Check {
  id: string;
  status: string;
  details?: { tooEarly?: boolean };
}

/**
 * Only the path is resolved, since the suite is started as a program and not imported.
 */
const suite = createRequire(import.meta.url).resolve('@modelcontextprotocol/conformance/dist/index.js');
const folder = mkdtempSync(join(tmpdir(), 'tavrin-conformance-'));
/**
 * By scenario: "done", or the error as text, which `REFUSALS` is matched against.
 */
const outcomes = new Map<string, string>();

/** What an owner does: connect, use the tools, and connect again when told to sign in. */
async function useServer({ url, context }: Errand): Promise<void> {
  // A fresh id for each errand keeps the scenarios' connections apart.
  const id = generateId();
  const given = JSON.parse(context ?? '{}') as { client_id?: string; client_secret?: string };
  const config: ConnectionConfig = { transport: 'remote', url };
  // Only scenarios that hand over a registered client come in here; the others connect with
  // nothing but the url.
  if (given.client_id) {
    Object.assign(config, { oauthClientId: given.client_id, integrationId: 'judged' });
    vi.stubEnv('JUDGED_OAUTH_CLIENT_ID', given.client_id);
    vi.stubEnv('JUDGED_OAUTH_CLIENT_SECRET', given.client_secret);
  }
  addConnection(id, config);
  try {
    await mcpBridge.connect(id, config);
    for (const { name } of mcpBridge.getToolsForConnection(id)) {
      const call = () => mcpBridge.callTool(id, name, { a: 2, b: 3 });
      // Only a demand to sign in again leads to a new connection, and the call is then tried just
      // once more. A second refusal is thrown and becomes the outcome, so a server that keeps
      // asking cannot hold the run in a loop.
      await call().catch(async (error: unknown) => {
        if (!(error instanceof ReauthRequiredError)) throw error;
        await mcpBridge.connect(id, config, { anew: true });
        await call();
      });
    }
  } finally {
    // Runs after a failure too, so no connection outlives its errand.
    await mcpBridge.disconnect(id);
  }
}

// The suite starts a client program for each scenario. That one only hands its errand to this process.
beforeAll(async () => {
  setConnection(createTestDatabase(), true);
  provide(keychain, testKeychain());
  // Fetching the address stands in for the owner's browser: the sign-in page is requested and its
  // redirects are followed without anyone clicking.
  provide(desktop, { openExternal: (url: string) => fetch(url) } as unknown as Desktop);
  const errands = createServer((request, response) => {
    void readBody(request).then(async (body) => {
      const errand = JSON.parse(body) as Errand;
      // The suite is started with all its scenarios, so the ones not listed are answered at once
      // without connecting.
      if (SCENARIOS.includes(errand.scenario)) {
        // A failure is turned into text here instead of being thrown; otherwise the response would
        // never end and the client program would wait for it.
        outcomes.set(errand.scenario, await useServer(errand).then(() => 'done', String));
      }
      response.end();
    });
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the port written into the client program is known only from
  // here on.
  await once(errands, 'listening');
  writeFileSync(
    join(folder, 'client.cjs'),
    `const { MCP_CONFORMANCE_SCENARIO: scenario, MCP_CONFORMANCE_CONTEXT: context } = process.env;
    require('node:http')
      .request('http://127.0.0.1:${(errands.address() as AddressInfo).port}', { method: 'POST', agent: false }, (answer) => answer.resume())
      .end(JSON.stringify({ scenario, context, url: process.argv[2] }));`,
  );
  const options = ['--suite', 'all', '--timeout', '150000', '--output-dir', 'results'];
  // The quotes keep a program path with blanks in one piece. `client.cjs` is found because the
  // suite runs in the temporary folder.
  const command = ['--command', `"${process.execPath}" client.cjs`];
  const judge = spawn(
    process.execPath,
    ['--import', LOOPBACK_ONLY, suite, 'client', ...options, ...command],
    {
      cwd: folder,
      stdio: 'ignore',
    },
  );
  // The exit code is not looked at, since scenarios outside the list may fail; each listed one is
  // judged by its own files.
  await once(judge, 'exit');
  errands.close();
});

afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test.each(SCENARIOS)('the suite of the protocol passes %s', (scenario) => {
  expect(outcomes.get(scenario)).toContain(REFUSALS[scenario] ?? 'done');
  // Where no result matches, the path is the folder itself and reading it throws, so a scenario
  // that never ran fails its test.
  const [file = ''] = globSync(`results/${scenario}-2*/checks.json`, { cwd: folder });
  const checks = JSON.parse(readFileSync(join(folder, file), 'utf8')) as Check[];
  // Coming back late says how busy this machine is; coming back early would be a fault.
  const judged = checks.filter(
    ({ id, details }) => id !== 'client-sse-retry-timing' || details?.tooEarly !== false,
  );
  expect(judged.filter(({ status }) => status === 'FAILURE' || status === 'WARNING')).toEqual([]);
  // Without this, a scenario with no checks at all would pass.
  expect(judged.some(({ status }) => status === 'SUCCESS')).toBe(true);
});
