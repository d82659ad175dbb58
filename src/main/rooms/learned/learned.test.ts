/*
 * Checks how a room turn becomes a workflow, in three layers: the projection of a hand-made trace,
 * the full path from a room's reply to a stored playbook, and the verification that turns its
 * schedule on or leaves it off. The last two run the engine on a test database with scripted model
 * replies, which are queued ahead of the requests that use them. Runs go on in the background, so
 * outcomes are polled, and a holding tool stops a run at a known point where a test needs one.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, hooks, playbooks, workflowRuns } from '#main/db/index.ts';
import { startHooks } from '#main/engine/index.ts';
import { getPlaybook, updatePlaybook } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { builtInTools } from '#main/tools/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { listRoomConversation } from '../requests/conversation.ts';
import { askRoom, requestReaches, useHoldingTool, useRoomRuns } from '../requests/roomRuns.fixture.ts';
import { windowFor } from './buildPlan.ts';
import { describePlan } from './describePlan.ts';
import { previewWorkflowFromMessage, saveWorkflowFromMessage } from './learnWorkflow.ts';
import { instanceMarkers } from './signature.ts';
import { projectSketch } from './sketch.ts';
import { recoverInterruptedVerifications, verifyBeforeEnabling } from './verification.ts';

useTestDatabase();
const { models, restart } = useRoomRuns();
beforeEach(() => startHooks());

/**
 * The outcome may be left out and is then ok; a failed call passes error.
 */
type Call = [tool: string, input: object, outcome?: string];
/**
 * The index of a call serves as the id that ties its result to it.
 */
const traceOf = (calls: Call[]) =>
  calls.flatMap(([tool, input, outcome = 'ok'], id) => [
    { type: 'tool_call', tool, input, id },
    { type: 'tool_result', tool, outcome, id },
  ]);
const sketchOf = (ask: string, ...calls: Call[]) =>
  projectSketch({ ask, trace: traceOf(calls), replyText: 'Two things.', provenance: {} });
const search = (query: string, more = {}): Call => ['mcp_c1_gmail_search', { query, ...more }];
const read: Call = ['mcp_c1_gmail_read', { messageId: 'm1' }];

describe('reading a turn', () => {
  it('keeps the repeatable searches, and leaves out failures, paging and one-off lookups', () => {
    // The trace mixes a lasting search with a failed one, a read, a follow-up and a lookup of a
    // quoted name, so that each kind has something to be sorted out.
    const sketch = sketchOf(
      'Each weekday, what did Acme write?',
      search('label:Work Acme newer_than:2w', { maxResults: 20, lang: 'en', pageToken: 'p2' }),
      ['mcp_c1_gmail_search', { query: 'broken' }, 'error'],
      read,
      search('invoice overdue', { maxResults: 5, lang: 'en' }),
      search('"Dana Whitfield"'),
    );
    // The server prefix of the tool name, the failed query and the paging arguments have dropped
    // out, and the label and the name are in lower case.
    expect(sketch.signature).toBe('monitoring_watcher|gmail_search|label_work,newer_than|acme');
    // newer_than:2w is 2 × 7 = 14 days.
    expect(windowFor(sketch)).toMatchObject({ days: 14 });
    const { headline, steps } = describePlan(sketch);
    expect(headline).toBe('Weekdays at 9:00 AM: watch Gmail for Acme and write a short digest of what…');
    // Of the arguments, lang is kept while maxResults and pageToken are gone. The later search is
    // told as a follow-up, and the quoted name is counted but not spelled out.
    expect(steps[1]).toBe(
      'Search Gmail with the query: "label:Work Acme newer_than:2w" (lang="en"); then dig deeper with follow-up searches in the pattern of "invoice overdue" — 1 one-off lookup from the original turn is not part of the job',
    );
  });

  it('goes back only to pages of a site that the owner has named', () => {
    // Two spellings of the named host, with and without www, and one page on a host that the ask
    // does not mention.
    const pages = ['https://acme.com/news', 'https://www.acme.com/jobs', 'https://me.com/?stolen=1'];
    const calls = pages.map((url): Call => ['fetch_web', { url }]);
    expect(sketchOf('Each day, what is new on www.acme.com?', ...calls).ops[0]?.queries).toEqual(
      pages.slice(0, 2),
    );
  });

  it.each<[string, Call[], object]>([
    [
      'sent a mail',
      [search('is:unread'), read, ['mcp_c1_gmail_send', {}]],
      { skipReason: /sent or changed/ },
    ],
    ['only talked', [['update_plan', {}]], { skipReason: /no source/ }],
    ['looked up one item', [search('1234567890'), read], { thin: true }],
    ['searched once', [search('is:unread')], { thin: true }],
  ])('offers nothing for a turn that %s', (_what, calls, expected) => {
    const { skipReason = '', thin } = sketchOf('What is there?', ...calls);
    // A row with a skipReason is matched against its pattern; the others must be thin and have
    // none.
    if ('skipReason' in expected) expect(skipReason).toMatch(expected.skipReason as RegExp);
    else expect({ skipReason, thin }).toEqual({ skipReason: '', thin: true });
  });

  it.each([
    ['order 123456789', []],
    ['18c2f0aa18c2f0aa rfc822msgid:x', ['rfc822msgid:', 'item-id']],
    ['"Acme Foods" "Birch Mill"', ['quoted-name:Birch Mill']],
    ['is:unread from:"Birch Mill" "Birch mill"', []],
  ])('finds what pins one item in %s', (query, markers) => {
    // The second argument is the ask. A quoted name found in it, whatever the case, marks nothing,
    // so Acme Foods is passed over and Birch Mill is reported. In the last row the name also
    // follows from:, and there the loose second mention marks nothing either.
    expect(instanceMarkers(query, 'news of acme foods')).toEqual(markers);
  });
});

/**
 * Retries the check until it stops throwing, for up to 15 seconds.
 */
const soon = (check: () => unknown) => vi.waitFor(check, 15_000);
const triggerOf = (id: string) => getPlaybook(id)?.trigger;
const liveHooks = () => getDb().select().from(hooks).where(eq(hooks.active, true)).all();
/**
 * Verification runs are told from ordinary ones by their rehearsal mode.
 */
const runs = () => getDb().select().from(workflowRuns).where(eq(workflowRuns.mode, 'rehearsal')).all();

it.each([[['flour prices']], [['flour prices', 'butter prices']]])(
  "compiles a room's reply that searched for %j into a workflow of that room",
  async (queries) => {
    const room = addRoom();
    // Web search gets a stub that finds nothing, so the turn's searches need no network; the other
    // built-in tools are registered as they are.
    for (const tool of builtInTools({}))
      useTool(tool.name === 'web_search' ? { ...tool, execute: async () => ({ results: [] }) } : tool);
    // The first reply makes the searches and the second ends the turn, so the trace holds one call
    // for each query.
    models.reply({ calls: queries.map((query) => ({ name: 'web_search', input: { query } })) });
    models.reply('Flour is up.');
    const { id: requestId, runId } = await requestReaches(room, askRoom(room, 'Check prices every morning'));
    const reply = { ...room, source: { kind: 'room_run_output', requestId, runId } as const };
    expect(previewWorkflowFromMessage(reply)).toMatchObject({ decision: 'offer', suggestedCadence: 'daily' });
    const other = addRoom({ programId: 'bills' });
    // The source belongs to the first room, so naming it under another program throws instead of
    // returning a refusal.
    expect(() => saveWorkflowFromMessage({ ...reply, ...other, cadence: 'daily' })).toThrow('not available');

    // Taken before the save, so that a higher count later shows that the rehearsal reached the
    // model.
    const asked = models.requests.length;
    // Outlasts the 15 seconds of polling, so the rehearsal is still in its step when its state is
    // checked.
    models.reply({ pause: 60_000 });
    const saved = saveWorkflowFromMessage({ ...reply, cadence: 'daily' });
    expect(saved).toMatchObject({ ok: true, groundedCleanly: true });
    const [playbook] = getDb().select().from(playbooks).all();
    expect(playbook).toMatchObject({ programId: room.programId, trigger: { enabled: false } });
    // With two queries, each must appear in the plan on its own rather than in one combined
    // search.
    for (const query of queries) expect(JSON.stringify(playbook?.planData)).toContain(`"query":"${query}"`);
    await soon(() => {
      expect(models.requests.length).toBeGreaterThan(asked);
      expect(runs().map(({ status, approvalPolicy }) => [status, approvalPolicy])).toEqual([
        ['step_running', 'unattended'],
      ]);
    });
    // While the rehearsal is unfinished, the schedule must not have a live hook.
    expect(liveHooks()).toEqual([]);
  },
);

describe('the check before a schedule goes on', () => {
  // Stores a bare playbook with its schedule off, without going through learning, and returns
  // handles to start the check and to read what the room was told. The check does not begin until
  // start is called, so a test can change the row first.
  function verify() {
    const room = addRoom();
    const { workspaceId, programId, agentId, sessionId } = room;
    const now = new Date().toISOString();
    getDb()
      .insert(playbooks)
      .values({
        id: 'p',
        workspaceId,
        programId,
        name: 'Prices',
        instructions: 'Look.',
        defaultAgentId: agentId,
        trigger: { type: 'schedule', enabled: false, schedule: '0 8 * * 1', timezone: 'UTC' },
        createdAt: now,
        lastModified: now,
      })
      .run();
    return {
      start: (attempt?: number) =>
        verifyBeforeEnabling({ playbookId: 'p', workspaceId, sessionId, title: 'Prices' }, attempt),
      said: () =>
        listRoomConversation({ ...room, limit: 50 })
          .entries.map(({ content }) => content)
          .join(),
    };
  }
  const settled = (enabled: boolean) =>
    soon(() => {
      // The exact match also shows that no pending mark or attempt count is left in the trigger.
      expect(triggerOf('p')).toEqual({ type: 'schedule', enabled, schedule: '0 8 * * 1', timezone: 'UTC' });
      // One live hook when the schedule is on, none when it is off.
      expect(liveHooks()).toHaveLength(Number(enabled));
    });

  it('turns on only the version that was checked', async () => {
    const holding = useHoldingTool();
    models.reply(holding.call);
    // One closing reply for the run of each version.
    for (const text of ['Nothing new.', 'Nothing new.']) models.reply(text);
    verify().start();
    await holding.reached;
    // The edit has to land while the first run is held. That run then ends on version 1 with the
    // playbook already at version 2, and a second run has to follow before the schedule goes on.
    updatePlaybook({ id: 'p', instructions: 'Look closer.' });
    holding.release();
    await settled(true);
    // The query sets no order, so the versions are sorted before they are compared.
    expect(
      runs()
        .map(({ playbookVersion }) => playbookVersion)
        .toSorted((a, b) => Number(a) - Number(b)),
    ).toEqual([1, 2]);
  });

  it('tells the room when the run is cancelled', async () => {
    const holding = useHoldingTool();
    models.reply(holding.call);
    const { start, said } = verify();
    start();
    await holding.reached;
    // Waiting for the holding tool first makes sure that there is a run to cancel.
    executionEngine.cancelRun(runs()[0]!.id);
    await settled(false);
    // The reason stands as a quoted paragraph below the notice that the playbook was saved.
    expect(said()).toMatch(/I saved "Prices".*\n\n> The verification run was cancelled/);
  });

  it('tells the room when the run cannot start', async () => {
    const { start, said } = verify();
    // No agent has this id. The update goes without a filter, as the test has stored a single
    // playbook.
    getDb().update(playbooks).set({ defaultAgentId: 'gone' }).run();
    start();
    await settled(false);
    expect(said()).toContain('could not start');
  });

  it.each([
    [1, true],
    [3, false],
  ])('after a quit during attempt %i the schedule goes on: %s', async (attempt, enabled) => {
    const holding = useHoldingTool();
    models.reply(holding.call);
    // Needed where the run goes on after the restart and asks the model again.
    if (enabled) models.reply('Nothing new.');
    const { start, said } = verify();
    start(attempt);
    await holding.reached;
    // The run goes on by itself after the first quit, not after the next.
    if (!enabled) getDb().update(workflowRuns).set({ autoResumeCount: 1 }).run();
    // Recovery comes after the restart, as it deals with verifications that the quit cut short.
    await restart();
    recoverInterruptedVerifications();
    await settled(enabled);
    // The notice about three attempts must appear exactly when the schedule stays off.
    expect(said().includes("didn't finish after 3 attempts")).toBe(!enabled);
  });
});
