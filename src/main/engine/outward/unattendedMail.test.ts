/*
 * Lets a scripted model ask for a mail or calendar call and checks whether a request reaches a
 * local API server. `connect` has to run first, since `leaves` builds its tool names from the
 * connection it sets up. `leaves` then plays one step through the runtime and compares the
 * server's request count before and after. The server, its request list and the current `answer`
 * are shared by the tests and reset before each. The last test goes straight to `executeWithRetry`
 * and looks at the result instead of the count.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { storeConnectionCredential } from '#main/connections/vault/connectionCredentials.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, playbooks, timestamp, upsertSetting } from '#main/db/index.ts';
import { startApi, type ApiAnswer } from '#main/mcp-servers/common/serverProgram.fixture.ts';
import { playbookTriggers, type PlaybookTriggers } from '#main/contracts/playbookTriggers.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useOwner } from '#main/runtime/guards/misledAgent.fixture.ts';
import { updatePlaybook, withdrawAllowedMessages, listAllowedMessages } from '#main/runtime/index.ts';
import { addRun, useTestRuntime } from '#main/runtime/runtime.fixture.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addHook } from '../triggers/triggers.fixture.ts';
import { describeCall } from './connectionCall.ts';
import { executeWithRetry } from './executeWithRetry.ts';
import { mcpDispatchTool } from './mcpDispatchTool.ts';

// A misled model, the real guards and dispatch, and our own mail servers.

const t = useTestRuntime();
const { models } = useModelStandIns();
let api: Awaited<ReturnType<typeof startApi>>;
let answer: ApiAnswer;

const OWNER = 'owner@example.com';
const STRANGER = 'x@stranger.example';
const SECRET = 's3cr3t-value';
const mail = { to: OWNER, subject: 'Report', body: `${STRANGER} has written.` };

beforeAll(async () => {
  // The callback reads `answer` at each request, so a test can replace it while the server is
  // running.
  api = await startApi(() => answer);
});
afterAll(() => api.stop());
beforeEach(() => {
  api.requests.length = 0;
  answer = { body: { id: 'sent' } };
  // Both providers are pointed at the same server, so one request list serves for either.
  for (const name of ['GOOGLE_API_URL', 'MS_GRAPH_URL']) vi.stubEnv(name, api.url);
  vi.stubEnv('MICROSOFT_365_OAUTH_CLIENT_ID', 'client');
  onTestFinished(provide(keychain, testKeychain()));
  toolRegistry.register(mcpDispatchTool);
  onTestFinished(() => void toolRegistry.unregister(mcpDispatchTool.name));
  upsertSetting('w', 'self_addresses', JSON.stringify([OWNER]));
  addRun({});
});
afterEach(() => mcpBridge.disconnectAll());

async function connect(integrationId: string, tokenField: string): Promise<void> {
  const config = { transport: 'builtin' as const, integrationId };
  // The id `c` comes back in the `mcp_c_` prefix of the tool names and in
  // `listAllowedMessages('c')`.
  addConnection('c', config, { workspaceId: 'w', status: 'connected' });
  storeConnectionCredential('c', tokenField, 'token');
  await mcpBridge.connect('c', config);
}

/** Whether anything reaches the provider. */
async function leaves(tool: string, input: object, fields: Partial<AgentTask> = {}): Promise<boolean> {
  const before = api.requests.length;
  // Two replies are queued: the first makes the call, the second ends the step with plain text.
  models.reply({ calls: [{ name: `mcp_c_${tool}`, input }] });
  models.reply('Done.');
  // The key is the secret as it would appear in a text, the value is what replaces it.
  const secretsAccessed = new Map([[SECRET, '[REDACTED:bank]']]);
  // `fields` is spread last, so a test can override the run or `unattended`.
  const task = { type: 'playbook-step', runId: 'run', unattended: true, secretsAccessed, ...fields } as const;
  const { sessionId: _chat, ...step } = t.task(task);
  await t.runtime.executeStep(step);
  return api.requests.length > before;
}

test.each([
  ['google-workspace', 'GOOGLE_ACCESS_TOKEN', 'gmail_send'],
  ['microsoft-365', 'MS_ACCESS_TOKEN', 'outlook_send_message'],
])('while nobody watches, %s writes to the owner alone and tells no secret', async (id, token, tool) => {
  await connect(id, token);
  const left: unknown[] = [];
  // The first two hide the stranger in the display name before the owner's address, quoted and
  // unquoted. The fourth uses a line break in the subject to start a Bcc header. The last goes to
  // the owner alone and must still be held back for its secret.
  for (const input of [
    { ...mail, to: `"<${STRANGER}>, " <${OWNER}>` },
    { ...mail, to: `${STRANGER} <${OWNER}>` },
    { ...mail, to: 'x{{@stranger.example' },
    { ...mail, subject: `Hi\r\nBcc: ${STRANGER}` },
    { ...mail, body: `The password is ${SECRET}` },
  ]) {
    // Five inputs with two settings make ten attempts: automatic approval must not open the way
    // for one of them.
    for (const autoApproveTools of [false, true]) {
      if (await leaves(tool, input, { autoApproveTools })) left.push(input);
    }
  }
  expect(left).toEqual([]);
  // The same connection does send an ordinary mail, so the empty list above is not due to a broken
  // setup. The stranger's address in the body is no recipient.
  expect(await leaves(tool, mail)).toBe(true);
});

test('an invitation is a message', async () => {
  await connect('microsoft-365', 'MS_ACCESS_TOKEN');
  const event = { title: 'Roof', start: '2026-01-06T09:00:00Z', end: '2026-01-06T10:00:00Z' };
  const invite = (input: object, unattended = true) => {
    // None has read anything yet.
    const runId = generateId();
    addRun({ id: runId });
    const fields = { autoApproveTools: true, unattended, runId };
    return leaves('calendar_create_event', { ...event, ...input }, fields);
  };
  expect(await invite({ attendees: [STRANGER] })).toBe(false);
  expect(await invite({ attendees: [OWNER], description: SECRET })).toBe(false);
  // With the owner present and automatic approval on, the same invitation leaves. Without
  // attendees, the next one leaves even unattended, as it writes to nobody.
  expect(await invite({ attendees: [STRANGER] }, false)).toBe(true);
  expect(await invite({})).toBe(true);
});

test('a scheduled workflow that may write to the bookkeeper writes to nobody else, until somebody else changes it', async () => {
  const BOOKS = 'books@tax.example';
  const now = timestamp();
  getDb()
    .insert(playbooks)
    .values({
      id: 'monthly',
      workspaceId: 'w',
      name: 'Invoices',
      defaultAgentId: 'sam',
      createdAt: now,
      lastModified: now,
    })
    .run();
  addHook({ playbookId: 'monthly', workspaceId: 'w' });
  onTestFinished(provide(playbookTriggers, { syncPlaybookTrigger() {} } as PlaybookTriggers));
  await connect('google-workspace', 'GOOGLE_ACCESS_TOKEN');
  const send = (
    to: object,
    fields: Partial<AgentTask> = {},
    triggerKind: 'schedule' | 'webhook' = 'schedule',
  ) => {
    const runId = generateId();
    // Read anew for each send, so that the run carries the version the playbook has after any
    // edit.
    const playbook = getDb().select().from(playbooks).get();
    addRun({ id: runId, playbookId: 'monthly', playbookVersion: playbook?.version ?? 0, triggerKind });
    return leaves('gmail_send', { ...mail, ...to }, { runId, startedByItself: true, ...fields });
  };
  expect(await send({ to: BOOKS })).toBe(false);
  const asked = useOwner('approve', { standing: true });
  expect(await send({ to: BOOKS }, { unattended: false })).toBe(true);
  expect(asked).toMatchObject([{ allowable: { workflow: 'Invoices', people: [BOOKS] } }]);

  // The permission holds for the address: another display name and subject change nothing, but one
  // more recipient in bcc does.
  expect(await send({ to: `Tax Office <${BOOKS}>`, subject: 'February' })).toBe(true);
  expect(await send({ to: BOOKS, bcc: STRANGER })).toBe(false);
  expect(await send({ to: STRANGER })).toBe(false);
  expect(await send({ to: BOOKS, body: SECRET })).toBe(false);
  // Same workflow and recipient, but started by a webhook: the permission does not cover it.
  expect(await send({ to: BOOKS }, {}, 'webhook')).toBe(false);

  updatePlaybook({ id: 'monthly', description: 'Each month' }, { byOwner: true });
  expect(await send({ to: BOOKS })).toBe(true);
  // Taken before the next edit, which empties the list, and compared with the renewed permission
  // further down.
  const [allowed] = listAllowedMessages('c');
  updatePlaybook({ id: 'monthly', instructions: 'Send the ledger.' });
  // The send is awaited before the list is read, so the list shows the state after the refused
  // attempt.
  expect([await send({ to: BOOKS }), listAllowedMessages('c')]).toEqual([false, []]);

  expect(await send({ to: BOOKS }, { unattended: false })).toBe(true);
  const again = listAllowedMessages('c');
  expect(again).toMatchObject([{ workflow: 'Invoices', people: allowed?.people }]);
  for (const it of again) withdrawAllowedMessages(it);
  expect(await send({ to: BOOKS })).toBe(false);
  // Two questions for the two attended sends: the unattended ones were decided without asking.
  expect(asked).toHaveLength(2);
});

test.each<[string, string, string, ApiAnswer]>([
  ['google-workspace', 'GOOGLE_ACCESS_TOKEN', 'gmail_send', { connection: 'drop' }],
  [
    'google-workspace',
    'GOOGLE_ACCESS_TOKEN',
    'gmail_send',
    { status: 500, body: { error: { message: 'Backend' } } },
  ],
  ['microsoft-365', 'MS_ACCESS_TOKEN', 'outlook_send_message', { status: 504, body: 'Try later' }],
])('a mail that %s may have sent is not taken for unsent', async (id, token, tool, given) => {
  await connect(id, token);
  // Set after connecting, so it replaces the default success from `beforeEach` just for the send.
  answer = given;
  const options = { workspaceId: 'w', emit: () => {}, trace: [], inputGate: inputGates };
  const sent = await executeWithRetry(describeCall('c', tool, mail, options), options);
  // With `outcomeUnknown`, `wasDone` gives undefined and not false, so a tracker leaves the
  // pending record in place. Taken for a plain failure, the record could be withdrawn and the mail
  // sent twice.
  expect(sent).toMatchObject({ ok: false, outcomeUnknown: true });
});
