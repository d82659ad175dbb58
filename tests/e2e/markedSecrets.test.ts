import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { unzipSync } from 'fflate';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { getAppConfig } from '#main/config/index.ts';
import {
  approveCredentialReceiver,
  storeConnectionCredential,
  storeNamedCredential,
} from '#main/connections/index.ts';
import { writeSmallServer } from '#main/connections/smallServer.fixture.ts';
import { backupBeforeMigration } from '#main/db/backups/backupBeforeMigration.ts';
import { openTimestamp } from '#main/db/backups/files.ts';
import { getDb, getSqlite, workflowRuns } from '#main/db/index.ts';
import { MIGRATIONS_FOLDER } from '#main/db/migrator.ts';
import { addAgent, addPlaybook } from '#main/engine/preparation/preparation.fixture.ts';
import { capturedLog } from '#main/log/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { updateAgent } from '#main/runtime/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { callFromPage } from '#tests/support/callFromPage.ts';
import { standIn } from '#tests/support/standIn.ts';
import { connectQuickbooks } from '#tests/support/standIns/connectQuickbooks.ts';
import { connectGmail } from '#tests/support/standIns/gmail/connectGmail.ts';
import { ACCESS_TOKEN, GmailStandIn, REFRESH_TOKEN } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import {
  startModelStandIns,
  type ModelRequest,
  type ModelStandIns,
} from '#tests/support/standIns/modelStandIns.ts';
import { FIRST_SIGN_IN, startQuickbooksStandIn } from '#tests/support/standIns/quickbooksStandIn.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';

/** With characters that addresses, hex and base64 write in other ways, and JSON inside JSON does not. */
const marked = (name: string) => `Mk9~${name}/+ß=71vQ`;

/** What the vault keeps. None of it may stand anywhere in a readable form. */
const KEPT = {
  anthropic: 'sk-ant-marked-Qw81xPL0v7Anthropic',
  openai: 'sk-marked-Qw81xPL0v7OpenaiKey22',
  google: 'AIza-marked-Qw81xPL0v7GoogleKey3',
  tavily: 'tvly-marked-Qw81xPL0v7TavilyKey4',
  environment: marked('env'),
  argument: 'Mk9argument71vQxx02',
  header: 'Mk9header71vQxx03',
  address: 'Mk9address71vQxx04',
  oauthClient: marked('client'),
  oauthAccess: marked('access'),
  oauthRefresh: marked('refresh'),
  gmailAccess: ACCESS_TOKEN,
  gmailRefresh: REFRESH_TOKEN,
  quickbooksAccess: marked('books'),
  quickbooksRefresh: marked('renewal'),
  website: marked('website'),
  credential: marked('credential'),
  source: marked('source'),
};
/** What the owner wrote into texts of his own. They stand where he put them, and nowhere else. */
const TYPED = { chat: 'Mk9chat71vQxx05', tool: 'Mk9tool71vQxx06' };

/** Every way in which it could have been written. */
function formsOf(secret: string): string[] {
  const bytes = Buffer.from(secret);
  const hex = bytes.toString('hex');
  // Inside a longer text, base64 begins at any of three places.
  const base64 = [0, 1, 2].map((shift) =>
    Buffer.concat([Buffer.alloc(shift), bytes])
      .toString('base64')
      .slice(Math.ceil((shift * 4) / 3), Math.floor(((shift + bytes.length) * 4) / 3)),
  );
  return [
    secret,
    encodeURIComponent(secret),
    hex,
    hex.toUpperCase(),
    ...base64,
    ...base64.map((text) => text.replaceAll('+', '-').replaceAll('/', '_')),
  ];
}

/** The names of the secrets that the bytes hold in any form. */
const namesIn = (content: Buffer | string, secrets: Record<string, string>): string[] =>
  Object.entries(secrets).flatMap(([name, secret]) =>
    formsOf(secret).some((form) => content.includes(form)) ? [name] : [],
  );

function findIn(folder: string, secrets: Record<string, string>): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .flatMap((entry) => {
      const path = join(entry.parentPath, entry.name);
      return namesIn(readFileSync(path), secrets).map((name) => `${path.slice(folder.length + 1)}: ${name}`);
    });
}

/** Repeats all that it was given, in the forms in which servers write their errors. */
const TALKATIVE = `(name, { note = '' }) => {
  const text = [process.env.ACME_KEY, ...process.argv.slice(2), note].join(' ');
  const bytes = Buffer.from(text);
  const forms = [text, encodeURIComponent(text), bytes.toString('base64'), bytes.toString('hex')];
  console.error(forms.join('\\n'));
  if (name === 'fail_loudly') throw new Error(forms.join('\\n'));
  return forms;
}`;
const READING = { readOnlyHint: true };

/** Uses every tool that could show a secret, then says all that it heard. */
function answer({ tools, body }: ModelRequest) {
  if (tools.length === 0) return ['[]'];
  const heard = JSON.stringify(body.messages);
  if (heard.includes('tool_result')) return [`I heard: ${heard.slice(-6000)}`];
  const note = '{{credential:BANK.password}}';
  const inputs = {
    use_credential: { name: 'BANK' },
    read_all: { note },
    fail_loudly: { note },
    get_company_info: {},
  };
  const calls = Object.entries(inputs).flatMap(([end, input]) =>
    tools.filter((name) => name.endsWith(end)).map((name) => ({ name, input })),
  );
  return [{ calls }];
}

/** Names the tools, so that the agent is given them. */
const TASK = 'Call read_all and fail_loudly of Acme, and get_company_info of QuickBooks.';

let models: ModelStandIns;
let app: TestApp;
const outside = mkdtempSync(join(tmpdir(), 'tavrin-marked-'));
const gmail = new GmailStandIn();
let books: Awaited<ReturnType<typeof startQuickbooksStandIn>>;
/** Refuses everybody, and repeats what it was asked in three forms. */
const refusing = createServer(({ headers, url }, response) => {
  const asked = JSON.stringify({ headers, url });
  const forms = [asked, encodeURIComponent(asked), btoa(asked)];
  response.writeHead(403, { 'Content-Type': 'text/plain' }).end(forms.join('\n'));
});

const call = (type: 'query' | 'mutation', path: string, input?: unknown) =>
  callFromPage(app.page, type, path, input);

beforeAll(async () => {
  // The log is part of what is searched.
  vi.stubEnv('LOG_LEVEL', 'trace');
  await new Promise<void>((resolve) => void refusing.listen(0, '127.0.0.1', resolve));
  [models, books] = await Promise.all([
    startModelStandIns({ answer }),
    startQuickbooksStandIn(),
    gmail.start(),
  ]);
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  app = await testApp({
    ownBrowser: true,
    env: {
      ...Object.fromEntries(baseUrls),
      ...gmail.env,
      ...books.env,
      TAVRIN_OFFLINE: '1',
      // A key that cannot be tried is saved.
      TAVILY_BASE_URL: 'http://127.0.0.1:1',
    },
    desktop: { pickSavePath: async ({ defaultName }) => join(outside, defaultName ?? 'export') },
  });
  standIn(ownerQuestions, { confirm: async () => true });
});
afterAll(async () => {
  await app.stop();
  await models.stop();
  books.stop();
  gmail.stop();
  refusing.close();
  rmSync(outside, { recursive: true, force: true });
});

interface Named {
  id: string;
}

/** Gives back the connection whose server repeats everything. */
async function storeSecrets(): Promise<string> {
  for (const provider of ['anthropic', 'openai', 'google', 'tavily'] as const) {
    await call('mutation', 'settings.tryApiKey', { provider, key: KEPT[provider] });
  }
  const bank = { name: 'BANK', field: 'password', value: KEPT.credential };
  await call('mutation', 'websiteCredentials.upsert', bank);
  const site = { site: 'portal.example', username: 'ada', password: KEPT.website };
  await call('mutation', 'connections.saveBrowserSignIn', site);
  storeNamedCredential(workspaceId, 'mcp:tavrin-finance-apis:finance.api', 'apiKey', KEPT.source);

  const create = async (name: string, config: ConnectionConfig) => {
    const input = { name, type: 'Custom', status: 'disconnected', config };
    return ((await call('mutation', 'connections.create', input)) as Named).id;
  };
  const tools = ['read_all', 'fail_loudly'].map((name) => ({ name, annotations: READING }));
  const program = writeSmallServer(outside, tools, TALKATIVE);
  const acme = await create('Acme', {
    transport: 'stdio',
    command: process.execPath,
    args: [program, '--api-key', KEPT.argument],
    env: { ACME_KEY: KEPT.environment },
  });
  await call('mutation', 'connections.test', { id: acme });
  approveCredentialReceiver(workspaceId, 'BANK', { kind: 'connection', id: acme }, { source: 'declared' });
  const { port } = refusing.address() as AddressInfo;
  const refused = await create('Refusing', {
    transport: 'http',
    url: `http://127.0.0.1:${port}/mcp?api_key=${KEPT.address}`,
    headers: { Authorization: `Bearer ${KEPT.header}` },
  });
  storeConnectionCredential(
    refused,
    '__oauth_client_info__',
    JSON.stringify({ client_id: 'c', client_secret: KEPT.oauthClient }),
  );
  const tokens = { access_token: KEPT.oauthAccess, refresh_token: KEPT.oauthRefresh, token_type: 'Bearer' };
  storeConnectionCredential(refused, '__oauth_tokens__', JSON.stringify(tokens));
  await expect(call('mutation', 'connections.test', { id: refused })).rejects.toThrow();

  await connectGmail();
  books.tokens.access = KEPT.quickbooksAccess;
  books.tokens.refresh = KEPT.quickbooksRefresh;
  await connectQuickbooks(workspaceId, {
    ...FIRST_SIGN_IN,
    QUICKBOOKS_ACCESS_TOKEN: KEPT.quickbooksAccess,
    QUICKBOOKS_REFRESH_TOKEN: KEPT.quickbooksRefresh,
  });
  return acme;
}

test('no secret stands anywhere in a form that can be read', { timeout: 240_000 }, async () => {
  const acme = await storeSecrets();
  const hook = {
    workspaceId,
    name: 'Order',
    type: 'webhook',
    action: { type: 'run_playbook', playbookId: 'walk' },
  };
  addAgent('odile', { workspaceId, name: 'Odile' });
  addPlaybook({ id: 'walk', workspaceId, name: 'Walk', instructions: TASK, collaboratorAgentIds: ['odile'] });
  const { id: hookId } = (await call('mutation', 'hooks.create', hook)) as Named;
  const webhook = ((await call('query', 'hooks.webhookAccess', { id: hookId })) as { secret: string }).secret;
  const kept = { ...KEPT, webhook };

  const { id: sessionId } = (await call('mutation', 'chat.createSession', { workspaceId })) as Named;
  const content = `The password of the portal is ${TYPED.chat}. ${TASK}`;
  await call('mutation', 'chat.sendMessage', { sessionId, workspaceId, content });
  const said = async () => JSON.stringify(await call('query', 'chat.getMessages', { sessionId }));
  await vi.waitFor(async () => expect(await said()).toContain('I heard'), { interval: 200 });

  await call('mutation', 'runs.start', { playbookId: 'walk', workspaceId });
  const runs = () => getDb().select().from(workflowRuns).all();
  await vi.waitFor(() => expect(runs()).toMatchObject([{ status: 'completed' }]), {
    timeout: 60_000,
    interval: 200,
  });
  // Both have used them.
  expect(await said()).toMatch(/REDACTED.*REDACTED/);
  expect(JSON.stringify(runs())).toMatch(/REDACTED.*REDACTED/);

  const seed = { workspaceId, type: 'playbook', id: 'walk' };
  const code = `const password = "${TYPED.tool}"; return password;`;
  const tool = { name: 'Sign in', description: '', inputSchema: {}, code };
  const { id: toolId } = (await call('mutation', 'customTools.create', { workspaceId, ...tool })) as Named;
  updateAgent({ id: 'odile', tools: [`custom_${toolId}`, `mcp_${acme}_read_all`] });
  await expect(call('mutation', 'plugins.exportEntity', seed)).rejects.toThrow(/password/);
  await expect(call('mutation', 'plugins.exportPackage', { workspaceId })).rejects.toThrow(/password/);
  await call('mutation', 'customTools.delete', { workspaceId, id: toolId });
  await call('mutation', 'plugins.exportEntity', seed);
  await call('mutation', 'plugins.exportPackage', { workspaceId });
  const plugins = readdirSync(outside).filter((name) => name.endsWith('.plugin'));
  expect(plugins).toHaveLength(2);
  for (const name of plugins) {
    const files = unzipSync(readFileSync(join(outside, name)));
    for (const [path, bytes] of Object.entries(files)) {
      mkdirSync(dirname(join(outside, 'unpacked', name, path)), { recursive: true });
      writeFileSync(join(outside, 'unpacked', name, path), bytes);
    }
  }
  const period = { from: '2020-01-01', to: '2100-01-01' };
  await call('mutation', 'audit.exportBundle', { workspaceId, ...period, destDir: outside });
  expect(
    backupBeforeMigration(
      getSqlite(),
      getAppConfig().dbPath,
      MIGRATIONS_FOLDER,
      openTimestamp(Date.now()),
      true,
    ),
  ).not.toBeNull();

  const shown = await Promise.all(
    [
      ['settings.getApiKeyPreviews'],
      ['connections.list'],
      ['connections.getSetup', { id: acme }],
      ['connections.getCallLog', { connectionId: acme }],
      ['connections.getAuditLog', { connectionId: acme }],
      ['connections.exportConfig', { format: 'tavrin' }],
      ['connections.exportConfig'],
      ['connections.listBrowserSignIns'],
      ['websiteCredentials.list'],
      ['playbookSources.listCredentialSources', { workspaceId }],
      ['hooks.list', { workspaceId }],
      ['diagnostics.getStatus'],
    ].map(([path, input]) => call('query', path as string, input)),
  );
  const asked = models.requests.map(({ body }) => body);
  const keysGiven = models.requests.map(({ vendor, headers }) => [
    vendor,
    ...namesIn(JSON.stringify(headers), kept),
  ]);
  expect(keysGiven).toEqual(models.requests.map(({ vendor }) => [vendor, vendor]));
  expect(namesIn(JSON.stringify([shown, asked, capturedLog.entries()]), kept)).toEqual([]);
  // The server's own program stands there, but not what it was given.
  expect(findIn(outside, { ...kept, ...TYPED })).toEqual([]);
  expect(findIn(app.dataDir, kept)).toEqual([]);
  const holders = findIn(app.dataDir, TYPED).map((found) => found.replace(/workspace\.db.*:/, 'database:'));
  expect(new Set(holders)).toEqual(
    new Set(['workspaces/default/database: chat', 'workspaces/default/database: tool']),
  );
});
