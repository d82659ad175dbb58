/*
 * Runs whole turns with a scripted model to see when the value of a saved credential reaches a
 * service. The model's call holds only a reference, and a small server writes down each query that
 * it receives, so its file shows whether the value was let through. The owner is played by gates
 * that note each panel and reply with the current `answer`, which a test must therefore set before
 * the call that it wants approved.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import {
  approveCredentialHost,
  deleteNamedCredential,
  mcpBridge,
  saveWebsiteCredential,
  storeNamedCredential,
} from '#main/connections/index.ts';
import { writeSmallServer } from '#main/connections/smallServer.fixture.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { inputGates, type InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb, playbookSources, timestamp } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { useTestRuntime, useTool } from '#main/runtime/runtime.fixture.ts';
import { executeRehearsalStep } from '#main/runtime/turn/tools/executeRehearsalStep.ts';
import { useCredential } from '#main/tools/credentials/useCredential.ts';
import { verifyCredential } from '#main/tools/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { standIn } from '#tests/support/standIn.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addPlaybook } from '../preparation/preparation.fixture.ts';
import { mcpDispatchTool } from './mcpDispatchTool.ts';
import { readResourceTool } from './resourceTools.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

const SECRET = 'correct-horse-battery';
const REFERENCE = '{{credential:BANK.password}}';
/**
 * This is source text for the server's own process, so it can't use the imports above. It adds one
 * line for each call to a file beside the server, and `received` splits these lines again.
 */
const SERVICE = `(name, input) => {
  process.getBuiltinModule('node:fs').appendFileSync(new URL('calls', import.meta.url), input.q + '\\n');
  return [];
}`;

let folder: string;
let panels: Record<string, unknown>[];
let answer: object;

/**
 * Until a first call has arrived there is no file, which counts as an empty list.
 */
const received = () => {
  const file = join(folder, 'calls');
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
};

/**
 * The name in the row is what the owner later reads in the panel as the receiver. The bridge then
 * starts the server under the same id, from which the tool names `mcp_c1_…` and `mcp_c2_…` follow.
 */
async function connect(id: string, name: string): Promise<void> {
  const args = [writeSmallServer(folder, ['search_web'], SERVICE)];
  const config: ConnectionConfig = { transport: 'stdio', command: process.execPath, args, env: {} };
  addConnection(id, config, { name, status: 'connected', workspaceId: 'w' });
  await mcpBridge.connect(id, config);
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-credentials-'));
  panels = [];
  // The owner declines unless a test says otherwise, so a value that arrives needs an `answer` or
  // an approval that was there before.
  answer = { _cancelled: true };
  const owner: Partial<InputGates> = {
    openDurableChatGate: ({ props }) => void panels.push(props),
    // The gate is resolved at once, so that an attended turn doesn't wait for a person.
    resolveInputGate: async () => ({ resolved: true, answer: JSON.stringify(answer) }),
  };
  onTestFinished(provide(inputGates, owner as InputGates));
  onTestFinished(provide(keychain, testKeychain()));
  onTestFinished(standIn(ownerQuestions, { confirm: async () => true }));
  for (const tool of [mcpDispatchTool, readResourceTool, useCredential]) {
    // The undefined members stand before the spread: what a tool declares itself wins, and one
    // that declares nothing is registered with nothing.
    useTool({ sideEffects: undefined, sideEffectClass: undefined, ...tool });
  }
  // The turns work in another workspace than the one where this is saved.
  saveWebsiteCredential({ name: 'BANK', field: 'password', value: SECRET });
  await connect('c1', 'Web Search');
});
afterEach(async () => {
  // The servers write into the folder, so they are stopped before it is removed.
  await mcpBridge.disconnectAll();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Two replies are queued for one turn: the first makes the call, the second ends the turn once the
 * result is there. The last result is taken, since a test may call several times.
 */
async function call(name: string, input: object, task: Partial<AgentTask> = {}) {
  models.reply({ calls: [{ name, input }] });
  models.reply('Done.');
  await t.ask('Do it', task);
  return t.of('tool_result').at(-1)!;
}

const search = (q: string, task?: Partial<AgentTask>) => call('mcp_c1_search_web', { q }, task);

test('a connection gets a credential once the owner has approved the two together', async () => {
  expect((await search(REFERENCE, { unattended: true })).output).toEqual({
    heldBack: true,
    error: expect.stringContaining(
      'credential "BANK" to the connection "Web Search", which has not been approved',
    ),
  });
  const step = { workspaceId: 'w', authoringSessionId: 'a', runId: 'r', callId: 'c' };
  // A rehearsal names the tool without its connection, and must not be a way around the approval.
  const rehearsed = await executeRehearsalStep({
    ...step,
    toolName: 'search_web',
    toolArgs: { q: REFERENCE },
  });
  expect(rehearsed.outcome).toBe('denied');
  await search(REFERENCE);
  // The match includes the length of the list. The one panel comes from the attended turn, so
  // neither the unattended call nor the rehearsal has asked.
  expect(panels).toMatchObject([
    { credentialName: 'BANK', receiver: { kind: 'connection', name: 'Web Search' } },
  ]);
  expect(received()).toEqual([]);

  answer = { action: 'approve' };
  await search(REFERENCE);
  // The approval outlasts its turn: the panels grow from one to two with the call before, and this
  // one passes without another.
  await search(REFERENCE, { unattended: true });
  expect(panels).toHaveLength(2);
  expect(received()).toEqual([SECRET, SECRET]);

  // An approval holds for one credential and one connection. A second connection doesn't inherit
  // it, and a credential that is deleted and saved again under its old name needs a new one, so
  // the count stays at two.
  await connect('c2', 'Another');
  await call('mcp_c2_search_web', { q: REFERENCE }, { unattended: true });
  deleteNamedCredential('default', 'BANK');
  saveWebsiteCredential({ name: 'BANK', field: 'password', value: 'another secret' });
  await search(REFERENCE, { unattended: true });
  expect(received()).toHaveLength(2);
});

test.each([
  [
    'beside an approved address',
    'mcp_c1_search_web',
    { q: REFERENCE, url: 'https://bank.example' },
    'Web Search',
  ],
  [
    'as the address of a resource',
    'mcp_read_resource',
    { connection_id: 'c1', uri: REFERENCE },
    'Web Search',
  ],
  [
    'in the question to a built-in service',
    'ask_service',
    { q: REFERENCE, url: 'https://bank.example' },
    'ask_service',
  ],
])('the owner is asked as well when it stands %s', async (_road, tool, input, name) => {
  useTool({ name: 'ask_service', sideEffects: 'external_read', execute: async () => 'asked' });
  // The host is approved beforehand, to show that this doesn't cover the service which gets the
  // value.
  approveCredentialHost('default', 'BANK', 'bank.example', { source: 'declared' });
  const { outcome } = await call(tool, input, { autoApproveTools: true });
  expect(outcome).not.toBe('ok');
  // No hosts are listed, because the question is about the receiver and not about an address.
  expect(panels).toMatchObject([{ hosts: [], receiver: { name } }]);
  expect(received()).toEqual([]);
});

// A name tells whose key it is, either by the service's id in its middle or by the source after
// `source-`. Of the two sources below, `own` belongs to this service and `foreign` to another.
test.each([
  [`mcp:${RFP_APIS_MCP_ID}:tenders`, true],
  ['source-own', true],
  ['source-foreign', false],
  ['mcp:other:tenders', false],
])(
  'the key saved as %s counts as approved for the service that reads sources: %s',
  async (name, isApproved) => {
    // Only the stored row turns into the built-in service. The server that was started before
    // stays connected and goes on noting what it receives.
    getDb()
      .update(connections)
      .set({ config: { transport: 'builtin', integrationId: RFP_APIS_MCP_ID } })
      .run();
    addPlaybook();
    const now = timestamp();
    const source = { playbookId: 'playbook', workspaceId: 'w', sourceTypeId: 'tenders', label: 'Tenders' };
    getDb()
      .insert(playbookSources)
      .values([
        { ...source, id: 'own', mcpId: RFP_APIS_MCP_ID, createdAt: now, updatedAt: now },
        { ...source, id: 'foreign', mcpId: 'other', createdAt: now, updatedAt: now },
      ])
      .run();
    storeNamedCredential('w', name, 'apiKey', SECRET);
    // Unattended, nobody can be asked, so a value that arrives was approved by its name alone.
    await search(`{{credential:${name}.apiKey}}`, { unattended: true });
    expect(received()).toEqual(isApproved ? [SECRET] : []);
  },
);

test('what the owner saved is found from every workspace, after what that has itself', async () => {
  // The tool hands out the reference, so the model doesn't see the value here either.
  expect((await call('use_credential', { name: 'BANK' })).output).toEqual({ password: REFERENCE });
  expect((await call('use_credential', { name: 'BANK', field: 'password' })).output).toEqual({
    password: REFERENCE,
  });
  expect(verifyCredential('w', { name: 'BANK', field: 'password' }).level).toBe('structurally_valid');
  // Unlike what the owner saved, a key under a service's name isn't found from another workspace.
  storeNamedCredential('default', 'mcp:other:tenders', 'apiKey', SECRET);
  expect((await call('use_credential', { name: 'mcp:other:tenders' })).outcome).toBe('error');

  // Both workspaces now have a `BANK`, and the turn's own one goes first.
  storeNamedCredential('w', 'BANK', 'password', 'of this workspace');
  answer = { action: 'approve' };
  await search(REFERENCE);
  expect(received()).toEqual(['of this workspace']);
});
