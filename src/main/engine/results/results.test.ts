/*
 * Checks what is left of a run once it has ended: its document, card, summary, score and links.
 * Most tests store a run in the test database, hand it to `afterRun` or to one of the functions
 * behind it, and then look at the tables. `afterRun` writes documents before it returns, so those
 * are checked at once. Cards and summaries come in a later turn, and the tests have to wait for
 * them.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  artifacts,
  feedItems,
  getDb,
  llmUsage,
  memoryItems,
  runSteps,
  timestamp,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { summaryOfRun } from '#main/feed/index.ts';
import { holdWork } from '#main/lib/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { ROOM_FIRST_RUN_PREFIX } from '#shared/schemas/roomObjective.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../engine.fixture.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { readRun, writeRun } from '../runs.ts';
import { afterRun } from './afterRun.ts';
import { autoSaveArtifact } from './autoSaveArtifact.ts';
import { decideRunOutputDocument } from '#main/tools/output/decideRunOutputDocument.ts';
import { registerRunHost } from '../hosts.ts';
import { summarizeEventLog } from './eventLogSummary.ts';
import { resolveBoundPageContext } from './resolveBoundPageContext.ts';
import { runOutputBaseName } from './runOutputNames.ts';
import { storeRunQuality } from './runQuality.ts';
import { collectSourceLinksForRun } from './sourceLinks.ts';

// Many tests read whole tables and expect only their own rows, so each has to start with an empty
// database.
useTestDatabase();

/**
 * Has no `planData`, so `afterRun` takes a run with it for work in plain words, where even a
 * single line can be the result.
 */
const workspace = { outputDestination: { kind: 'workspace_folder' } };

// The second to fourth rows name a workspace folder as well: a room or a reply in the run's inputs
// outweighs what the playbook declares.
it.each<[Parameters<typeof decideRunOutputDocument>[0], string]>([
  [{ playbook: workspace }, 'workspace_destination'],
  [{ playbook: workspace, roomScoped: true }, 'room_request'],
  [{ playbook: workspace, runInputs: { roomId: 'r' } }, 'room_request'],
  [{ playbook: workspace, runInputs: { replyContext: {} } }, 'draft_reply'],
  [{ playbook: { outputDestination: { kind: 'feed' } } }, 'destination_not_workspace'],
  [{ playbook: {} }, 'no_declared_destination'],
])('decides about the document of %o: %s', (run, reason) => {
  expect(decideRunOutputDocument(run)).toEqual({ save: reason === 'workspace_destination', reason });
});

// The title comes before the playbook's name unless it is blank, and only its first line counts.
// The prefix of a room's first run is cut off, and if nothing is left the name is "Run". The last
// title has 200 characters and is cut to 16 words: 79 characters and the ellipsis make 80.
it.each([
  [{ taskTitle: ' ', playbookName: 'Weekly report' }, 'Weekly report'],
  [{ taskTitle: 'Look at prices\nand shops' }, 'Look at prices'],
  [{ taskTitle: ROOM_FIRST_RUN_PREFIX }, 'Run'],
  [{ taskTitle: `${ROOM_FIRST_RUN_PREFIX}Find buyers` }, 'Find buyers'],
  [{}, 'Run'],
  [{ taskTitle: 'word '.repeat(40) }, `${'word '.repeat(16).trim()}…`],
])('names the output of %o', (run, name) => {
  expect(runOutputBaseName(run)).toBe(name);
});

it('saves a text worth keeping once, under a name of its own', () => {
  // One character short of the 201 that a text needs when it is not known to be a result.
  autoSaveArtifact('one', 'default', 'Report', 'x'.repeat(200));
  expect(getDb().select().from(artifacts).all()).toEqual([]);
  // The second call for "one" finds the document of the first and stores nothing. The other two
  // runs share the base name, so their documents must be told apart by the rest of the name.
  for (const run of ['one', 'one', 'two', 'three'])
    autoSaveArtifact(run, 'default', 'Report', 'x'.repeat(201));
  const saved = getDb().select().from(artifacts).all();
  expect(saved.map(({ createdByRunId }) => createdByRunId)).toEqual(['one', 'two', 'three']);
  expect(new Set(saved.map(({ name }) => name)).size).toBe(3);
});

// The answer has 14 characters, so it is kept only where `afterRun` passes it on as a result,
// which lowers the limit from 201 to 1. The second row fails that because nothing was found, the
// third because the run may have acted.
it.each([
  ['a price that it has read', { nothingFound: false }, 'web_search', 1],
  ['that there was nothing', { nothingFound: true }, 'web_search', 0],
  ['that it has sent something', { nothingFound: false }, 'mcp_mail_gmail_send', 0],
])('of a run that says in one line %s, it keeps %j after %s in %d documents', (_, found, tool, count) => {
  useTool({ name: 'web_search', sideEffects: 'external_read', sideEffectClass: 'read', execute: vi.fn() });
  const runId = storeQueuedRun({ status: 'completed' });
  const summary = { headline: 'Vinyl: $268.40', teaser: '', highlights: [], silent: false, kind: 'brief' };
  getDb()
    .update(workflowRuns)
    .set({ runSummary: { ...summary, ...found } })
    .run();
  // The call and its result share an id, which is how the two are matched.
  const eventLog = [
    { type: 'tool_call', tool, input: {}, id: '1' },
    { type: 'tool_result', tool, output: 'ok', id: '1', outcome: 'ok' },
  ];
  getDb().insert(runSteps).values({ id: runId, runId, name: 'Look', type: 'action', eventLog }).run();
  const ended = {
    status: 'completed',
    content: 'Vinyl: $268.40',
    roomScoped: false,
    hasWorked: true,
  } as const;
  afterRun({ run: readRun(runId)!, playbook: workspace as unknown as PreparedPlaybook, ...ended });
  // No waiting is needed: the document is saved before `afterRun` puts off the rest to a later
  // turn.
  expect(getDb().select().from(artifacts).all()).toHaveLength(count);
});

it("puts a run's documents into the folder that its playbook names, but none that the owner has moved", () => {
  const runId = storeQueuedRun({ status: 'completed' });
  const document = { workspaceId: 'default', type: 'report', createdAt: '', lastModified: '' } as const;
  // Only the first can move: the second already has a folder, and the third was not made by the
  // run.
  const made = [
    { ...document, id: 'a', name: 'Bills', createdByRunId: runId },
    { ...document, id: 'b', name: 'Notes', createdByRunId: runId, folder: 'Mine' },
    { ...document, id: 'c', name: 'Other' },
  ];
  getDb().insert(artifacts).values(made).run();
  // Split at the slashes, trimmed and without its empty parts, this becomes "Finance/2026".
  const outputDestination = { ...workspace.outputDestination, target: ' /Finance / 2026/' };
  const playbook = { outputDestination } as unknown as PreparedPlaybook;
  // Empty content is too short even for a result, so no fourth document joins the three.
  afterRun({
    run: readRun(runId)!,
    playbook,
    status: 'completed',
    content: '',
    roomScoped: false,
    hasWorked: true,
  });
  const folders = getDb().select().from(artifacts).orderBy(artifacts.id).all();
  expect(folders.map(({ folder }) => folder)).toEqual(['Finance/2026', 'Mine', null]);
});

it('scores a run by the help it needed, and keeps its items however often it is scored', () => {
  const runId = storeQueuedRun({ status: 'completed_with_errors', outputs: ['text'] });
  getDb().insert(runSteps).values({ id: 's', runId, name: 'Work', type: 'action', status: 'failed' }).run();
  const memory = { workspaceId: 'default', type: 'episodic' as const, content: '', createdAt: '' };
  // The source ties the memory to its run, and through it the score finds what to update.
  getDb()
    .insert(memoryItems)
    .values({ ...memory, id: 'm', source: `run:${runId}` })
    .run();
  storeRunQuality(runId, 'completed_with_errors');
  // The second call meets outputs that are already an object with `items`. It must neither wrap
  // them once more nor count another use of the memory.
  storeRunQuality(runId, 'completed_with_errors');
  expect(readRun(runId)?.outputs).toEqual({ _quality: 0.8, items: ['text'] });
  expect(getDb().select().from(memoryItems).get()).toMatchObject({ usageCount: 1, confidence: 0.8 });
});

it('links the conversations that a run has written to', () => {
  const sent = (tool: string, output: unknown) => ({ type: 'tool_result', tool, output, outcome: 'ok' });
  const text = (value: string) => ({ content: [{ type: 'text', text: value }] });
  // The permalink is not https, so the expected URL is built from the channel and the `ts` without
  // its dot: "C1" and "1.2" give "C1/p12".
  const slack = { channel: 'C1', ts: '1.2', permalink: 'http://insecure.example' };
  // Five results make two links. The first two belong to the same thread and count once, the
  // search only read, and the last send failed. The ids are found both in plain text and in an
  // object.
  const runId = storeQueuedRun({
    eventLogJson: [
      sent('mcp_g_send_email', text('Sent. Thread ID: t-1 Message ID: m-1')),
      sent('mcp_g_reply_to_email', { threadId: 't-1' }),
      sent('mcp_g_search_emails', { threadId: 't-2' }),
      sent('mcp_s_slack_post_message', text(JSON.stringify(slack))),
      { ...sent('mcp_g_send_email', { threadId: 't-3' }), outcome: 'error' },
    ],
  });
  expect(collectSourceLinksForRun(runId)).toMatchObject([
    { kind: 'gmail', threadRef: { threadId: 't-1', messageId: 'm-1' }, direction: 'outbound' },
    { kind: 'slack', url: 'https://slack.com/archives/C1/p12', threadRef: { channelId: 'C1', ts: '1.2' } },
  ]);
});

it('shortens a list of events once', () => {
  // The text segment counts towards the total, but not as a tool call. The summary is itself a
  // list of one entry, by whose type the second call knows that nothing is left to shorten.
  const summary = summarizeEventLog([{ type: 'tool_call' }, { type: 'text_segment' }]);
  expect(summary).toMatchObject([{ originalCount: 2, lastEvent: 'text_segment', toolCallCount: 1 }]);
  expect(summarizeEventLog(summary)).toBeUndefined();
});

it('shows a run the document that it is bound to, in its own workspace only', () => {
  const times = { createdAt: '', lastModified: '' };
  getDb()
    .insert(artifacts)
    .values({ id: 'd', workspaceId: 'default', name: 'Plan', type: 'note', ...times })
    .run();
  const resolve = (boundArtifactId: string, runWorkspaceId: string) =>
    resolveBoundPageContext({ runInputs: { boundArtifactId }, runWorkspaceId });
  expect(resolve('d', 'default').pageContext).toMatchObject({ entityId: 'd' });
  // The document exists, but its id alone is not enough: the run must belong to the same
  // workspace.
  expect(resolve('d', 'other')).toEqual({ reason: 'workspace_mismatch' });
  expect(resolve('gone', 'default')).toEqual({ reason: 'artifact_not_found' });
});

// The first run is a part by its own inputs, the second only because its host reports a
// settlement. Both get the silent summary, and no model is asked.
it.each([
  ['talk that sets a room up', { roomRequestKind: 'setup', roomRequestId: 'r' }, null],
  ['part of a search for bids', { rfpScanId: 's' }, { complete: true, partial: false }],
])('counts no %s among the results', async (_what, inputs, settlement) => {
  // Takes the host away again after the test, or later runs would count as parts of a search too.
  onTestFinished(registerRunHost({ settlement: () => settlement }));
  const runId = storeQueuedRun({ status: 'completed', inputs });
  const [run] = getDb().select().from(workflowRuns).all();
  afterRun({
    run: run!,
    playbook: {} as PreparedPlaybook,
    status: 'completed',
    content: 'Hello',
    roomScoped: true,
    hasWorked: true,
  });
  await expect.poll(() => readRun(runId)?.runSummary).toMatchObject({ silent: true });
});

// In the first row a cost of 5 exceeds the budget of 1, so the first lines of the answer are taken
// before any model is asked. In the second a card is asked for first, and the first lines step in
// when none comes.
it.each([
  ['the budget is used up', '1'],
  ['no model answers', ''],
])('tells of a run in its own words when %s', async (_, budget) => {
  const runId = storeQueuedRun({ status: 'completed', playbookName: 'Digest' });
  const spent = { id: 'spent', workspaceId: 'default', model: 'm', inputTokens: 1, outputTokens: 1, cost: 5 };
  getDb()
    .insert(llmUsage)
    .values({ ...spent, createdAt: timestamp() })
    .run();
  upsertSetting('default', 'monthly_budget_usd', budget);
  // Without markup and blank lines three lines remain. The first is the headline, and as it fits
  // into 80 characters the teaser starts with the second.
  const content = '## Two bills are due\n\n- **Acme**: $380\n- Water: $40';
  const run = readRun(runId)!;
  afterRun({
    run,
    playbook: {} as PreparedPlaybook,
    status: 'completed',
    content,
    roomScoped: false,
    hasWorked: false,
  });
  await vi.waitFor(() =>
    expect(getDb().select().from(feedItems).all()).toMatchObject([
      { runId, headline: 'Two bills are due', teaser: 'Acme: $380 Water: $40' },
    ]),
  );
});

describe('of a run that ended with errors', () => {
  const content = 'The price page could not be found.';
  // Ends a run whose agent has closed its answer with the given summary, and resolves once the
  // run's own summary is no longer silent. With a silent one from the agent, that happens only
  // after `report` has dealt with the card.
  function end(said = '{"silent": true}') {
    const error = 'The mail to Berta was not sent.';
    const inputs = { triggeredBy: 'hook', startTime: '2026-03-02T09:00:01.000Z', error };
    const runId = storeQueuedRun({
      status: 'completed_with_errors',
      playbookName: 'Watch prices',
      ...inputs,
    });
    const answer = `${content}\n\`\`\`runSummary\n${said}\n\`\`\``;
    // Has to come before `afterRun`, which gets the content without the block and so can know the
    // agent's summary only from what this call has kept.
    summaryOfRun({ runId, outputs: answer });
    const playbook = {} as PreparedPlaybook;
    const ended = { status: 'completed_with_errors', content, roomScoped: false, hasWorked: false } as const;
    afterRun({ run: readRun(runId)!, playbook, ...ended });
    return vi.waitFor(() => expect(readRun(runId)?.runSummary).toMatchObject({ silent: false }));
  }
  const cards = () => getDb().select().from(feedItems).all();

  // A silent summary has no words to use, so the headline is made of the playbook's name, and the
  // teaser of the error and the answer's own lines.
  it('tells the owner, although its agent found nothing to tell', async () => {
    await end();
    await vi.waitFor(() =>
      expect(cards()).toMatchObject([
        {
          headline: 'Not done: Watch prices',
          teaser: `The mail to Berta was not sent. ${content}`,
          severity: 'warning',
        },
      ]),
    );
  });

  it('does not repeat its agent, which says that all is done', async () => {
    await end('{"headline": "Sent to Berta", "teaser": "One invoice."}');
    // The headline has 13 characters and the mark 15, which fits into 80. The teaser therefore
    // needs no mark, and the error comes before the agent's claim.
    const teaser = 'The mail to Berta was not sent. One invoice.';
    await vi.waitFor(() =>
      expect(cards()).toMatchObject([
        { headline: 'Sent to Berta (not all done)', teaser, severity: 'warning' },
      ]),
    );
  });

  it('no longer says so once the owner has decided on the rest', async () => {
    await end('{"headline": "Anna asks for a price", "teaser": "For two signs."}');
    await vi.waitFor(() =>
      expect(cards()).toMatchObject([{ headline: 'Anna asks for a price (not all done)' }]),
    );
    const run = readRun(cards()[0]!.runId!)!;
    // Clears the kept summary so that the second answer can take its place. As that one is silent,
    // it brings no card of its own, and the change seen below is in the first card, from which
    // `callAllDone` has taken the mark.
    writeRun(run.id, { runSummary: null });
    summaryOfRun({ runId: run.id, outputs: '```runSummary\n{"silent": true}\n```' });
    const ended = { status: 'completed', content: 'Sent.', roomScoped: false, hasWorked: true } as const;
    afterRun({ run, playbook: {} as PreparedPlaybook, ...ended });
    await vi.waitFor(() => expect(cards()).toMatchObject([{ headline: 'Anna asks for a price' }]));
  });

  it('is told in its own words, and by no model, where its agent has not summed it up', async () => {
    await end('');
    // The content has 34 characters and makes 49 with the mark. It is a single line, so nothing of
    // it is left for the teaser, which holds only the error.
    const told = { headline: `${content} (not all done)`, teaser: 'The mail to Berta was not sent.' };
    await vi.waitFor(() => expect(cards()).toMatchObject([told]));
  });

  // None of these headlines takes the mark. The first has 78 characters and would grow to 93, the
  // second ends with a question mark, and the third is an alarm. The teaser says it instead: ahead
  // of the agent's words for a warning, behind them for an alarm, where what to do comes first.
  it.each([
    [
      'warning',
      'Mr Abbott may ride again from Monday on, but neither jump nor gallop until May',
      /^Not all done\. .*Tell him today\.$/,
    ],
    ['warning', 'Are the two flats clean?', /^Not all done\. .*Tell him today\.$/],
    ['critical', 'Ben is missing: ring Rosa now', /^Tell him today\. Not all done\. ./],
  ])('keeps the words of a finding of the severity %s', async (severity, headline, teaser) => {
    await end(JSON.stringify({ headline, teaser: 'Tell him today.', severity }));
    await vi.waitFor(() =>
      expect(cards()).toMatchObject([{ headline, teaser: expect.stringMatching(teaser), severity }]),
    );
  });

  it('leaves it to the card of what holds its schedule', async () => {
    const hold = { cause: 'connection', causeId: 'gmail', reason: 'Signed out.' } as const;
    // The hold is on the same work that triggered the run and began one second before it, and its
    // cause is not "failures". All three are needed for the run to count as made up for later.
    holdWork('default', { kind: 'hook', workId: 'hook' }, { ...hold, since: '2026-03-02T09:00:00.000Z' });
    await end();
    // Can be checked at once, since `report` writes the summary that `end` waits for only after it
    // would have published a card.
    expect(cards()).toEqual([]);
  });
});
