import { expect, it, onTestFinished, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { storeConnectionCredential } from '#main/connections/vault/connectionCredentials.ts';
import { getDb, runSteps, timestamp } from '#main/db/index.ts';
import { startApi } from '#main/mcp-servers/common/serverProgram.fixture.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { recordSendCommitted, recordSendPending, runSendStream } from '../outward/sendRecords.ts';
import { readRun } from '../runs.ts';
import { settleOwnAnswers } from './heldMessages.ts';

useTestDatabase();
const gmail = useGmail();

const HOUR = 3_600_000;
const ANNA = 'Anna <anna@berg.example>';

/** An answer to Anna that a run has held back an hour ago. */
function holdAnswer(tool: string, inReplyTo: string): string {
  const input = { to: ANNA, subject: 'Re: Is it ready?', body: 'It is.', inReplyTo };
  // The status and the held-back input make this a run that waits for the owner. Its start time is
  // the moment from which isAnsweredAlready looks for answers in the same mailbox, so one written
  // now counts and one written two hours ago does not.
  const runId = storeQueuedRun({
    status: 'completed_with_errors',
    startTime: timestamp(Date.now() - HOUR),
    playbookSnapshot: {},
    inputs: { [HELD_BACK_INPUT_KEY]: true },
  });
  // Call and result share the id '1', so that the rejected result leads back to the input with the
  // addressee and the message being answered.
  const eventLog = [
    { type: 'tool_call', tool, input, id: '1' },
    { type: 'tool_result', tool, output: { error: 'Held', heldBack: true }, id: '1', outcome: 'rejected' },
  ];
  getDb().insert(runSteps).values({ id: runId, runId, name: 'Write', type: 'action', eventLog }).run();
  return runId;
}

it.each<[string, { to: string; at: number; byTavrin?: true }, string]>([
  ['takes away what the owner has answered himself', { to: ANNA, at: 0 }, 'completed'],
  ['keeps what he had written before it', { to: ANNA, at: -2 * HOUR }, 'completed_with_errors'],
  ['keeps it when he has asked somebody else', { to: 'bob@berg.example', at: 0 }, 'completed_with_errors'],
  [
    'keeps it when Tavrin has answered her next mail',
    { to: ANNA, at: 0, byTavrin: true },
    'completed_with_errors',
  ],
])('%s', async (_, { to, at, byTavrin }, status) => {
  const mail = gmail.mailbox.receive({ from: ANNA, subject: 'Is it ready?', at: Date.now() - 3 * HOUR });
  const tool = `mcp_${GMAIL_CONNECTION}_gmail_send`;
  const runId = holdAnswer(tool, mail.id);
  await settleOwnAnswers();
  expect(readRun(runId)?.status).toBe('completed_with_errors');

  gmail.mailbox.ownerWrites({ inReplyTo: mail, to, text: 'Yes, come by.', at: Date.now() + at });
  if (byTavrin) {
    // This send answers a different mail, so it must not settle the held one. It moves the start
    // of the search to a minute after itself, which leaves out the mail written at `at`: Tavrin's
    // own sends lie in the same folder as the owner's.
    const meta = { tool, addressee: 'anna@berg.example', answers: 'another-mail' };
    recordSendPending('w', { stream: runSendStream('other'), keyHash: 'k' }, meta);
  }
  await settleOwnAnswers();
  expect(readRun(runId)?.status).toBe(status);
});

/**
 * The capital A differs from the address in the held input, so these tests also need addresses to
 * match regardless of case.
 */
const sentToAnna = () => ({
  sentDateTime: timestamp(),
  toRecipients: [{ emailAddress: { address: 'Anna@berg.example' } }],
});

/** An Outlook whose one mail is `m1`. */
async function connectOutlook(sent: object[], header?: string): Promise<void> {
  const graph = await startApi(({ path, query, headers }) => {
    if (path.endsWith('/sentitems/messages')) return { body: { value: sent } };
    const mail = { id: 'm1', conversationId: 'c1', internetMessageId: header };
    // Finds the mail by its header only when the filter names exactly that header, as the search
    // for a copy from another mailbox has to.
    if (path === '/v1.0/me/messages')
      return { body: { value: query.$filter === `internetMessageId eq '${header}'` ? [mail] : [] } };
    // Only this kind of id outlives a move to another folder.
    const isFound = path === '/v1.0/me/messages/m1' && headers.prefer?.includes('IdType="ImmutableId"');
    return isFound ? { body: mail } : undefined;
  });
  onTestFinished(graph.stop);
  vi.stubEnv('MS_GRAPH_URL', graph.url);
  vi.stubEnv('MICROSOFT_365_OAUTH_CLIENT_ID', 'client');
  const config = { transport: 'builtin' as const, integrationId: 'microsoft-365' };
  addConnection('outlook', config, { workspaceId: 'default', status: 'connected' });
  storeConnectionCredential('outlook', 'MS_ACCESS_TOKEN', 'token');
  // Until the bridge knows the tools of this connection, askMailbox returns undefined and the held
  // answer would simply go on waiting.
  await mcpBridge.connect('outlook', config);
  onTestFinished(() => mcpBridge.disconnect('outlook'));
}

/**
 * The connection id is read from the tool name, so the part after `mcp_` must be the id given to
 * addConnection.
 */
const OUTLOOK_SEND = 'mcp_outlook_outlook_send_message';

it('sees it in Outlook too, where he has filed the mail away meanwhile', async () => {
  await connectOutlook([sentToAnna()]);
  const runId = holdAnswer(OUTLOOK_SEND, 'm1');
  await settleOwnAnswers();
  expect(readRun(runId)?.status).toBe('completed');
});

it.each<[string, 'gmail' | 'outlook', boolean]>([
  ['the owner in Gmail', 'outlook', false],
  ['Tavrin in Gmail, days ago', 'outlook', true],
  ['the owner in Outlook', 'gmail', false],
])('a mail to both mailboxes needs no second answer once it has one from %s', async (_, held, byTavrin) => {
  const mail = gmail.mailbox.receive({ from: ANNA, subject: 'Is it ready?', at: Date.now() - 80 * HOUR });
  const sent: object[] = [];
  await connectOutlook(sent, mail.messageId);
  const runId =
    held === 'outlook'
      ? holdAnswer(OUTLOOK_SEND, 'm1')
      : holdAnswer(`mcp_${GMAIL_CONNECTION}_gmail_send`, mail.id);
  await settleOwnAnswers();
  expect(readRun(runId)?.status).toBe('completed_with_errors');

  // 50 hours ago is long before the held run started, yet it counts: copies in other mailboxes are
  // searched 30 days back, not from the start of the run.
  const at = Date.now() - 50 * HOUR;
  if (held === 'gmail') sent.push(sentToAnna());
  else gmail.mailbox.ownerWrites({ inReplyTo: mail, to: ANNA, text: 'Yes, come by.', at });
  if (byTavrin) {
    const [key, tool] = [{ stream: runSendStream('other'), keyHash: 'k' }, 'mcp_gmail_gmail_send'];
    // `answers` names the Gmail copy, whose id the search by header returns. That links this send
    // to the mail held in Outlook, although the two mailboxes use different ids.
    recordSendPending('default', key, { tool, addressee: 'anna@berg.example', answers: mail.id });
    recordSendCommitted('default', key, { tool });
  }
  await settleOwnAnswers();
  expect(readRun(runId)?.status).toBe('completed');
});
