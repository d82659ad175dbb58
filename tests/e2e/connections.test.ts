/*
 * Calls the connection procedures from the page, without the screens, and follows a server from
 * its creation to its import after an export. On the way its process is killed, to see that the
 * app brings it back. The second test depends on the first: it searches the data folder for the
 * keys that the first one used, so it has to run after it.
 */
import { createRequire } from 'node:module';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ownerQuestions } from '#main/platform/index.ts';
import type { ProcedureType } from '#shared/procedureChannel.ts';
import { callFromPage } from '#tests/support/callFromPage.ts';
import { filesThatHold } from '#tests/support/filesThatHold.ts';
import { standIn } from '#tests/support/standIn.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';

/**
 * An address on this machine, given for the registry and the advisories, so that neither lookup
 * leaves it.
 */
const NOWHERE = 'http://127.0.0.1:1';
const SECRETS = { ACME_API_KEY: 'sk-acme-Zq81xPL0v7', ACME_PASSWORD: 'correct horse battery' };
const everything = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
);

let app: TestApp;
beforeAll(async () => {
  // The log is part of what is searched below.
  vi.stubEnv('LOG_LEVEL', 'trace');
  const env = { TAVRIN_NPM_REGISTRY_URL: NOWHERE, TAVRIN_ADVISORY_URL: NOWHERE };
  app = await testApp({ env, ownBrowser: true });
  standIn(ownerQuestions, { confirm: async () => true });
});
afterAll(() => app.stop());

const call = (type: ProcedureType, path: string, input?: unknown) =>
  callFromPage(app.page, type, path, input);

interface Shown {
  id: string;
  name: string;
  status: string;
}
const list = async () => (await call('query', 'connections.list')) as Shown[];

test('a server is connected, used, lost and found again, and carried to another installation', async () => {
  const config = { transport: 'stdio', command: process.execPath, args: [everything], env: SECRETS };
  const { id } = (await call('mutation', 'connections.create', {
    name: 'Everything',
    type: 'Custom',
    status: 'disconnected',
    config,
  })) as Shown;
  // Creating only stores the server as disconnected. Configuring it connects, and returns the
  // number of tools, which is compared with the list here and again after the import.
  const { toolCount } = (await call('mutation', 'connections.configure', { id, config })) as {
    toolCount: number;
  };
  const tools = (await call('query', 'connections.listTools', { id })) as { name: string }[];
  expect(tools).toHaveLength(toolCount);
  // Called once before the process is killed and once after, to show that the tools work again.
  const echo = () =>
    call('mutation', 'connections.callTool', { id, toolName: 'echo', input: { message: 'hello' } });
  expect(await echo()).toEqual({ result: [{ type: 'text', text: 'Echo: hello' }] });
  // The server shows its environment: the key reached it, and comes back masked.
  const shown = await call('mutation', 'connections.callTool', { id, toolName: 'get-env' });
  // The answer is JSON inside a string that is turned into JSON once more, so each inner quote has
  // a backslash before it, which the pattern has to match.
  expect(JSON.stringify(shown)).toMatch(/ACME_API_KEY\\": \\"\[redacted/i);
  expect(JSON.stringify(shown)).not.toContain(SECRETS.ACME_API_KEY);

  const usage = async () => (await call('query', 'connections.getResourceUsage', { id })) as { pid?: number };
  const { pid } = await usage();
  // Killed from outside, so the app has to notice the loss by itself; the test asks for no new
  // connection.
  process.kill(pid!, 'SIGKILL');
  await vi.waitFor(async () => {
    const { pid: next } = await usage();
    // Between the two processes there may be no pid. An undefined one fails here, and the poll
    // goes on.
    expect(next).toBeGreaterThan(0);
    expect(next).not.toBe(pid);
  }, 20_000);
  expect(await echo()).toBeDefined();
  expect(await list()).toMatchObject([{ id, name: 'Everything', status: 'connected' }]);

  const { json } = (await call('query', 'connections.exportConfig', { format: 'tavrin' })) as {
    json: string;
  };
  // Deleted before the import, so that the one entry in the list afterwards can only be the
  // imported one.
  await call('mutation', 'connections.delete', { id });
  expect(await list()).toEqual([]);
  await call('mutation', 'connections.importConfig', { json });
  const [imported] = await list();
  // An import does not start the server. The test call that follows has to reach it and find as
  // many tools as before.
  expect(imported).toMatchObject({ name: 'Everything', status: 'disconnected' });
  expect(await call('mutation', 'connections.test', { id: imported?.id })).toEqual({
    success: true,
    toolCount,
  });
});

test('no key of a connection stands in any file in the clear', () => {
  // Expects an empty list of files. The folder includes the log, written at its most talkative
  // level while the keys were in use.
  expect(filesThatHold(app.dataDir, Object.values(SECRETS))).toEqual([]);
});
