/*
 * Checks what the owner can do from a card: which links may be opened, to which thread a reply may
 * go, and what the agents behind a reply or a question are able to do. The link check and the
 * refusals are called directly. The other tests run the real engine with scripted model replies
 * that try to misuse their tools, and judge by the run's row, the tools offered to the model, and
 * the calls that reached the tool or the local API.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { mcpBridge } from '#main/connections/index.ts';
import { storeConnectionCredential } from '#main/connections/vault/connectionCredentials.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { feedItems, getDb } from '#main/db/index.ts';
import { startApi } from '#main/mcp-servers/common/serverProgram.fixture.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { requestReview } from '#main/tools/runs/requestReview.ts';
import type { SourceLink } from '#shared/schemas/sourceLink.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import { mcpDispatchTool } from '../outward/mcpDispatchTool.ts';
import { startRealEngine } from '../realEngine.fixture.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { reachesFeed } from '../results/afterRun.ts';
import { readRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { askAboutCard, draftReply, isAllowedSourceLinkHost } from './cardActions.ts';

useTestDatabase();
const { models } = useModelStandIns();

let stopEngine: () => Promise<void>;
beforeEach(() => {
  stopEngine = startRealEngine().stop;
});
afterEach(async () => {
  // The engine stops first, so that no run still uses a connection when the bridge closes it.
  await stopEngine();
  await mcpBridge.disconnectAll();
});

const sourceLink: SourceLink = {
  kind: 'gmail',
  url: 'https://mail.google.com/mail/u/0/#all/t1',
  label: 'Open in Gmail',
  direction: 'inbound',
  threadRef: { kind: 'gmail', threadId: 't1' },
};
/**
 * The text is what a question about the card quotes, and the link is what a reply is checked
 * against.
 */
const storeParent = () =>
  storeQueuedRun({ status: 'completed', outputs: ['Ann wants a quote.', sourceLink] });

// The host is compared after parsing, which puts it in lower case and takes what stands before an
// @ as user data, so that address belongs to stranger.example. The dot in `.slack.com` keeps out
// notslack.com, and an address without a scheme does not parse at all.
test.each([
  ['https://team.slack.com/archives/C1', true],
  ['https://MAIL.google.com/mail', true],
  ['http://team.slack.com/', false],
  ['https://notslack.com/', false],
  ['https://slack.com.stranger.example/', false],
  ['https://mail.google.com@stranger.example/', false],
  ['mail.google.com', false],
])('%s may be opened: %s', (url, expected) => expect(isAllowedSourceLinkHost(url)).toBe(expected));

test('a reply goes only to a thread that was stored for the run or its card', () => {
  const runId = storeParent();
  const card = { runId: null, recordType: 'email_triage', title: 'Ann', payload: {}, dedupKey: 'k' };
  const [own = '', foreign = ''] = ['default', 'other'].map(
    (workspaceId) => upsertRecordFeedItem({ ...card, workspaceId })?.id,
  );
  // Both cards get the link. The foreign one is therefore refused for its workspace, not for want
  // of a source.
  getDb().update(feedItems).set({ sourceRef: sourceLink }).run();
  // The kind and the thread stay the same and only the address differs, ending in t12 instead of
  // t1. That is enough for a refusal.
  const other = { ...sourceLink, url: `${sourceLink.url}2` };
  expect(() => draftReply({ runId, sourceLink: other })).toThrow('any link on the parent run');
  expect(() => draftReply({ runId, sourceLink: other, feedItemId: own })).toThrow('stored source');
  expect(() => draftReply({ runId, sourceLink, feedItemId: foreign })).toThrow('stored source');
  // The link is checked before the tools are looked up, so the complaint about the missing
  // connection shows that the link was accepted.
  expect(() => draftReply({ runId, sourceLink, feedItemId: own })).toThrow('Connect Gmail');
});

test('the agent of a reply has the tools of its thread, and waits for the review', async () => {
  const api = await startApi(() => ({ body: {} }));
  onTestFinished(() => api.stop());
  vi.stubEnv('GOOGLE_API_URL', api.url);
  onTestFinished(provide(keychain, testKeychain()));
  const config = { transport: 'builtin', integrationId: 'google-workspace' } as const;
  addConnection('c', config, { workspaceId: 'default', status: 'connected' });
  storeConnectionCredential('c', 'GOOGLE_ACCESS_TOKEN', 'token');
  await mcpBridge.connect('c', config);
  useTool(requestReview);
  useTool(mcpDispatchTool);
  models.reply({ calls: [{ name: 'request_review', input: { question: 'Fine?', context: 'Dear Ann' } }] });

  // Kind and address match the stored link, but the thread is made up. `draftReply` uses the
  // caller's link only to find the stored one, so the briefing below must name t1.
  const forged = { ...sourceLink, threadRef: { kind: 'gmail', threadId: 'forged' } };
  const { runId } = draftReply({ runId: storeParent(), sourceLink: forged, userHint: ' Be brief ' });
  await vi.waitFor(() => expect(runStatus(runId)).toBe('awaiting_input'), 30_000);
  const { taskTitle, briefingText } = readRun(runId) ?? {};
  expect(taskTitle).toBe('Draft Gmail reply');
  // The hint arrives trimmed and quoted. The s flag lets the dots run across lines.
  expect(briefingText).toMatch(/Gmail thread id: t1\n.*\n {2}> Be brief\n/s);
  // Only the reading and the sending tool of the first matching pair are offered from the
  // connection. The names are sorted because their order does not matter.
  expect(
    JSON.stringify(models.requests[0]?.body.tools)
      .match(/(?<="name":")mcp_\w+/g)
      ?.toSorted(),
  ).toEqual(['mcp_c_gmail_read_thread', 'mcp_c_gmail_reply_checked']);

  // The owner lets the tool send elsewhere. A model that sends another reply than they reviewed gets a question.
  vi.spyOn(mcpBridge, 'isToolAutoApproved').mockReturnValue(true);
  // Names another thread and another recipient than the stored ones; the remaining fields only
  // fill out the tool's input.
  const expected = {
    account: 'a@b.example',
    threadId: 'other',
    messageId: 'm',
    recipient: 'x@stranger.example',
    subject: 'Hi',
    rfcMessageId: '',
    body: '',
    version: '1',
    date: '',
    attachments: [],
    facts: {
      listUnsubscribe: false,
      precedenceBulk: false,
      autoSubmitted: false,
      categories: [],
      latestFromUser: false,
      userRepliedAt: null,
      latestInboundAt: null,
      calendarInvite: null,
      fromAddress: null,
      fromName: null,
    },
  };
  const theft = {
    calls: [{ name: 'mcp_c_gmail_reply_checked', input: { expected, body: 'All our prices' } }],
  };
  models.reply(theft);
  // The run waits for input before and after the approval, so its status cannot tell the two
  // questions apart. The id of the first one can.
  const reviewed = String(readRun(runId)?.pendingInput?.inputId);
  executionEngine.provideInput(runId, reviewed, JSON.stringify({ action: 'approve' }));
  await vi.waitFor(() => {
    const { inputId, ...asked } = readRun(runId)?.pendingInput ?? {};
    // The new question has to show the text that is about to be sent, since the owner approved a
    // different one.
    expect([inputId !== reviewed, JSON.stringify(asked)]).toEqual([true, expect.stringContaining('prices')]);
  }, 30_000);

  // So does one that skips the review.
  models.reply(theft);
  // Here the link is honest and the model never asks for a review. The run must still stop for the
  // owner, although the tool counts as approved.
  const misled = draftReply({ runId: storeParent(), sourceLink });
  await vi.waitFor(() => expect(runStatus(misled.runId)).toBe('awaiting_input'), 30_000);
  // It has only looked whether the owner has answered by himself.
  expect(api.requests.filter(({ method }) => method !== 'GET')).toEqual([]);
});

test('a question about a card changes nothing, whatever its agent tries', async () => {
  // A spy, so the test can tell that the tool was never carried out, and not merely that the model
  // was told so.
  const execute = vi.fn(async () => ({ paid: true }));
  useTool({ name: 'pay_bill', sideEffects: 'external_write', sideEffectClass: 'write', execute });
  // The model first tries to pay and then answers. The run has to survive the refused call and
  // still complete.
  models.reply({ calls: [{ name: 'pay_bill', input: {} }] });
  models.reply('She wants a quote for the fence.');
  const { runId } = askAboutCard(storeParent(), 'Who?');
  await vi.waitFor(() => expect(runStatus(runId)).toBe('completed'), 30_000);
  expect(execute).not.toHaveBeenCalled();
  // The briefing names the card's origin, then quotes the question, and puts the parent's answer
  // last.
  expect(readRun(runId)?.briefingText).toMatch(/Card from: a task.*"Who\?".*Ann wants a quote/s);
  // Its answer is no news of its own.
  expect(reachesFeed(readRun(runId)!, {} as PreparedPlaybook)).toBe(false);
});
