/*
 * Sends mail with attached documents through the real dispatch tool to a local server that stands
 * for both mail services. The PDF renderer alters the stored documents as it works, so a file
 * rendered after the owner's question would differ from the one rendered before it. The tests
 * compare what the owner was asked with what reached the server.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { storeConnectionCredential } from '#main/connections/vault/connectionCredentials.ts';
import { keychain, pageRenderer, type PageRenderer } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { startApi } from '#main/mcp-servers/common/serverProgram.fixture.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useOwner } from '#main/runtime/guards/misledAgent.fixture.ts';
import { addRun, SESSION, useTestRuntime } from '#main/runtime/runtime.fixture.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { chatGateStore } from '../gates/chatGateStore.ts';
import { mcpDispatchTool } from './mcpDispatchTool.ts';

const t = useTestRuntime();
const { models } = useModelStandIns();
let api: Awaited<ReturnType<typeof startApi>>;

beforeAll(async () => {
  api = await startApi(() => ({ body: { id: 'sent' } }));
});
afterAll(() => api.stop());
afterEach(() => mcpBridge.disconnectAll());
beforeEach(() => {
  // The server is shared by the tests of this file, so its record is emptied before each of them.
  api.requests.length = 0;
  for (const name of ['GOOGLE_API_URL', 'MS_GRAPH_URL']) vi.stubEnv(name, api.url);
  vi.stubEnv('MICROSOFT_365_OAUTH_CLIENT_ID', 'client');
  toolRegistry.register(mcpDispatchTool);
  // The first rendering sees “12 open” and gives “PDF with 12”. The update has no condition and
  // changes every document, so any later rendering gives “another PDF”. Finding “PDF with 12” in
  // the message therefore proves that it was rendered before the change.
  const toPdf = async (html: string) => {
    const paper = Buffer.from(html.includes('12 open') ? 'PDF with 12' : 'another PDF');
    // Somebody writes on while the owner still reads the question.
    getDb().update(artifacts).set({ content: 'Nothing is open.' }).run();
    return paper;
  };
  // Each entry undoes one registration; they are run when the test has finished.
  const withdraw = [
    provide(keychain, testKeychain()),
    provide(pageRenderer, { toPdf } as Partial<PageRenderer> as PageRenderer),
    () => toolRegistry.unregister(mcpDispatchTool.name),
  ];
  onTestFinished(() => {
    for (const stop of withdraw) stop();
  });
  const now = timestamp();
  const document = { type: 'report' as const, content: '12 open', createdAt: now, lastModified: now };
  getDb()
    .insert(artifacts)
    .values([
      { ...document, id: 'd1', workspaceId: 'w', name: 'Öffene Rechnungen' },
      { ...document, id: 'd2', workspaceId: 'other', name: 'Salaries' },
    ])
    .run();
  addRun({});
});

/** What the service was given: Gmail the whole message, Outlook its parts. */
const sentText = (): string =>
  api.requests
    .map(({ body }) => {
      // Gmail gets the message as base64url in `raw`, so it is decoded before it is searched. A
      // body without `raw` is searched as it stands.
      const { raw } = JSON.parse(body) as { raw?: string };
      return raw ? Buffer.from(raw, 'base64url').toString() : body;
    })
    .join('\n');

test.each([
  ['google-workspace', 'GOOGLE_ACCESS_TOKEN', 'gmail_send', "filename*=UTF-8''%C3%96ffene%20Rechnungen.pdf"],
  ['microsoft-365', 'MS_ACCESS_TOKEN', 'outlook_send_message', '"name":"Öffene Rechnungen.pdf"'],
])('a message through %s takes along the document that the owner saw named, and no other', async (...row) => {
  const [integrationId, token, tool, named] = row;
  const config = { transport: 'builtin' as const, integrationId };
  addConnection('c', config, { workspaceId: 'w', status: 'connected' });
  storeConnectionCredential('c', token, 'token');
  await mcpBridge.connect('c', config);
  const asked = useOwner('approve');
  const send = async (attach: string[]) => {
    const input = { to: 'books@tax.example', subject: 'Open invoices', body: 'Here they are.', attach };
    models.reply({ calls: [{ name: `mcp_c_${tool}`, input }] });
    models.reply('Done.');
    // The chat's id is left out, so the step belongs to the run alone.
    const { sessionId: _chat, ...step } = t.task({ type: 'playbook-step', runId: 'run' });
    await t.runtime.executeStep(step);
  };

  // d2 lies in another workspace. It is refused before the owner is asked, hence neither a
  // question nor a request.
  await send(['d2']);
  expect([asked, api.requests]).toEqual([[], []]);

  await send(['d1']);
  expect(asked).toMatchObject([
    {
      presentation: {
        facts: expect.arrayContaining([{ label: 'Files', text: 'Öffene Rechnungen.pdf', documents: ['d1'] }]),
      },
    },
  ]);
  expect(sentText()).toContain(named);
  // The content travels as base64 in both services, so the expected text is encoded in the same
  // way.
  expect(sentText()).toContain(btoa('PDF with 12'));
});

test('a document that has changed while Tavrin was closed does not leave by the yes for the old one', async () => {
  const config = { transport: 'builtin' as const, integrationId: 'google-workspace' };
  addConnection('c', config, { workspaceId: 'w', name: 'Google', status: 'connected' });
  storeConnectionCredential('c', 'GOOGLE_ACCESS_TOKEN', 'token');
  await mcpBridge.connect('c', config);
  const toolName = 'mcp_c_gmail_send';
  const args = { to: 'books@tax.example', subject: 'Invoices', body: 'Here they are.', attach: ['d1'] };
  // A real fingerprint is 16 hexadecimal digits, so this text can match none and the stored
  // question counts as one about another state of the document.
  const known = { effect: 'external_send', documents: { d1: 'the version of yesterday' } };
  const props = { toolName, args, connectionName: 'Google', known };
  chatGateStore.open({ sessionId: SESSION, inputId: 'q', panelType: 'tool_approval', props });
  const asked = useOwner('approve');
  models.reply('Done.');
  const ended = t.next('complete');
  // `repeats` names the stored question, so the owner's answer to “q” is the early approval of
  // this call.
  const callsToBegin = [{ id: 'again', name: toolName, input: args, repeats: 'q' }];
  await t.runtime.sendMessage(t.task({ callsToBegin }));
  await ended;
  // Two questions: the stored one, whose approval no longer suffices, and a new one that says why.
  expect(asked).toMatchObject([{ known }, { reason: expect.stringContaining('was changed') }]);
  expect(sentText()).toContain(btoa('PDF with 12'));
});
