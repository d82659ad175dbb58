/*
 * Checks the rules that decide why a card is stuck, whether a card concerns the application or the
 * work, and what the owner gets to read of an agent's reply. The small helpers build connections,
 * tool events and questions, and the tests pass them through the real functions and a test
 * database. Each test starts with the same room, which the stored cards need. Most expectations
 * use `toMatchObject`, so fields that are not named there are left open.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  connections,
  getDb,
  programRoomResponsibilities,
  programSourceBindings,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { candidateOf } from '#shared/expenses/expense.fixture.ts';
import type { RoomResult } from '#shared/rooms/roomResult.ts';
import type { AgentEvent, ToolOutcome } from '#shared/schemas/agentEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom, WORKSPACE } from '../../definitions/room.fixture.ts';
import { addCard, cardOf } from '../store/cards.fixture.ts';
import { getRoomRecord } from '../store/records.ts';
import { dismissRoomAppProblem, listRoomAppProblems, raiseRoomAppProblem } from './appProblems.ts';
import { classifyRoomResolutionBlocker, persistRoomResolutionBlocker } from './blockers.ts';
import { NOTHING_LEFT, scrubRoomBookkeeping } from './scrubRoomBookkeeping.ts';
import { workCardVerdictFor } from './verdicts.ts';

const ROOM = 'orders';
useTestDatabase();
// Vitest takes a function returned from `beforeEach` as a teardown, so `void` drops whatever
// `addRoom` returns.
beforeEach(() => void addRoom({ programId: ROOM }));

/**
 * Stores a connection and binds it to the room under the same id. `more` is spread last and
 * changes only the connection, so a test can make it revoked or in need of a new login while the
 * binding stays.
 */
function addConnection(
  id: string,
  integrationId: string,
  more: Partial<typeof connections.$inferInsert> = {},
) {
  const now = timestamp();
  const row = { id, workspaceId: WORKSPACE, createdAt: now };
  const config = { transport: 'builtin', integrationId } as const;
  getDb()
    .insert(connections)
    .values({ ...row, name: `Our ${id}`, type: id, status: 'connected', config, ...more })
    .run();
  getDb()
    .insert(programSourceBindings)
    .values({
      ...row,
      programId: ROOM,
      sourceKey: integrationId,
      connectionId: id,
      integrationId,
      updatedAt: now,
    })
    .run();
}

/**
 * The tool's name serves as the event id too, and the outcome is an error unless a case says
 * otherwise.
 */
const result = (tool: string, output: unknown, outcome: ToolOutcome = 'error'): AgentEvent => ({
  type: 'tool_result',
  id: tool,
  tool,
  output,
  outcome,
  durationMs: 1,
});
/**
 * One open question whose choices are the labels. Its key, "how", comes back in the expected
 * `missing_teammate:how`.
 */
const asks = (...labels: string[]) => ({
  missing: [{ key: 'how', label: 'How?', options: labels.map((label) => ({ value: label, label })) }],
});
const wantsVendor = { vendorCreationRequested: true, expenseCandidate: candidateOf({ vendorRef: null }) };

// Each row holds the events of a run, the card's fields and the part of the blocker that must come
// out. Several rows mix causes to fix their order: a vendor creation that timed out outranks a
// rejected purchase, and a denied creation outranks a 401. A schema error followed by a disabled
// tool is an implementation fault when both come from `find`, but a missing capability when the
// error came from `list`. An event with outcome "ok" is no failure, even though its output says
// "expired".
test.each<[AgentEvent[], Partial<RoomResult>, object]>([
  [
    [result('mcp_b_create_vendor', 'timed out'), result('mcp_b_create_purchase', '', 'rejected')],
    {},
    { kind: 'unconfirmed_external_write', toolName: 'mcp_b_create_vendor' },
  ],
  [[result('mcp_b_create_vendor', '', 'denied'), result('find', '401')], {}, { kind: 'owner_input' }],
  [
    [result('find', 'ZodError: Id'), result('find', 'Tool find is disabled for this run')],
    {},
    { kind: 'implementation', explanation: 'ZodError: Id' },
  ],
  [
    [result('list', 'ZodError: Id'), result('find', 'Tool find is disabled for this run')],
    {},
    { kind: 'capability' },
  ],
  [
    [result('find', { status: 401 })],
    asks('A', 'B'),
    { kind: 'connection', nextAction: 'Reconnect or select QuickBooks for this room.' },
  ],
  [[result('find', 'Rate limit on order 14012')], {}, { kind: 'transient_read' }],
  [
    [result('find', 'expired', 'ok')],
    asks('A', 'B'),
    { nextAction: 'Answer the open question on this card.' },
  ],
  [[], wantsVendor, { kind: 'capability', toolName: 'create_vendor' }],
  [[result('find', 'Nothing')], { ...wantsVendor, vendorAddedOnApproval: true }, { retryRequired: true }],
])('the first cause that applies is the blocker (%#)', (events, card, blocker) => {
  expect(classifyRoomResolutionBlocker(events, true, cardOf(card), WORKSPACE, ROOM)).toMatchObject(blocker);
});

/**
 * Stores a card, lets a run end on it with a failed mail read, and returns the card as it reads
 * afterwards, so that the tests see what was really written.
 */
function endRun(card: Partial<RoomResult>, isMissing: boolean) {
  const id = addCard(WORKSPACE, ROOM, { sourceRevision: 'first', ...card });
  persistRoomResolutionBlocker(
    WORKSPACE,
    ROOM,
    'run',
    id,
    [result('mcp_mail_gmail_read', 'Token expired')],
    isMissing,
  );
  return { id, ...getRoomRecord(WORKSPACE, ROOM, id).result };
}

test('a lost connection blocks the card, and is one problem of the room however many cards it blocks', () => {
  addConnection('mail', 'google-workspace', { status: 'needs_reauth' });
  expect(endRun({}, true).resolutionBlocker).toMatchObject({
    runId: 'run',
    sourceRevision: 'first',
    nextAction: 'Reconnect or select Google Workspace for this room.',
  });
  const { id } = endRun({}, true);
  // With the flag off, the third card adds nothing to the problem: the count stays at 2 and the
  // card named is the second one.
  setProgramFlag(WORKSPACE, 'programs.appCardRule', false);
  endRun({}, true);
  expect(listRoomAppProblems(WORKSPACE, ROOM)).toMatchObject([
    {
      problemKey: 'auth:google-workspace',
      subject: 'Our mail',
      detail: 'Token expired',
      cardId: id,
      count: 2,
    },
  ]);
});

// The three cards are spared for different reasons: the first has nothing missing, the second is
// completed and the third is being sent.
test('a card that is resolved, closed or being sent stays as it is', () => {
  const cards = [
    endRun({}, false),
    endRun({ status: 'completed' }, true),
    endRun({ status: 'sending' }, true),
  ];
  // `cardOf` gives every card revision 1, so a 1 here shows that no change was made to it.
  expect(cards.map(({ revision }) => revision)).toEqual([1, 1, 1]);
  expect(listRoomAppProblems(WORKSPACE, ROOM)).toEqual([]);
});

test('a problem is counted while it is open and starts afresh once dismissed', () => {
  const verdict = {
    aboutTheApp: true,
    reason: 'tool_error',
    problemKey: 'tool_error:find',
    subject: 'find',
  } as const;
  const raise = (detail: string, at: string) => raiseRoomAppProblem(WORKSPACE, ROOM, verdict, { detail }, at);
  // The detail is cut to its first 300 characters. The blank detail of the second call does not
  // replace it, while the count and the last time do move on.
  raise('x'.repeat(400), 'monday');
  expect(raise(' ', 'tuesday')).toMatchObject({
    isNew: false,
    problem: { count: 2, firstAt: 'monday', lastAt: 'tuesday', detail: 'x'.repeat(300) },
  });
  // "constructor" is a name that plain objects inherit. Dismissing it, though no such problem was
  // raised, must neither fail nor disturb the real one.
  for (const key of ['constructor', verdict.problemKey]) dismissRoomAppProblem(WORKSPACE, ROOM, key);
  expect(listRoomAppProblems(WORKSPACE, ROOM)).toEqual([]);
  expect(raise('', 'friday').isNew).toBe(true);
  expect(listRoomAppProblems(WORKSPACE, ROOM)).toMatchObject([{ count: 1, firstAt: 'friday' }]);
});

// The rows give a card's choices and the problem key expected, or undefined where the card counts
// as work. Mail is connected, so looking in Gmail is an ordinary choice. Other rows hold product
// names that are also everyday words, a teammate's name in spaces and lower case, and a draft,
// which stays work although its choices speak of connecting.
test.each<[Partial<RoomResult>, string | undefined]>([
  [asks('Connect Slack', 'Use Outlook', 'Not now'), 'connection:microsoft-365'],
  [asks('Reconnect QuickBooks', 'Later'), 'connection:quickbooks'],
  [asks(' penny ', 'Nobody'), 'missing_teammate:how'],
  [asks('Look in Gmail', 'Ask the customer'), undefined],
  [asks('By square footage', 'Linear pricing'), undefined],
  [asks('Check', 'Cash', 'PayPal'), undefined],
  [{ ...asks('Connect Slack', 'Later'), workType: 'draft' }, undefined],
])('a card is about the application only when its choices are (%#)', (card, problemKey) => {
  addConnection('mail', 'google-workspace');
  // The row keeps the status "connected", but `roomConnectionsForVerdict` reports a revoked
  // connection as disconnected, so reconnecting QuickBooks is still a matter of the application.
  addConnection('books', 'quickbooks', { revoked: 1 });
  const verdict = workCardVerdictFor(WORKSPACE, ROOM, cardOf(card));
  expect(verdict.aboutTheApp ? verdict.problemKey : undefined).toBe(problemKey);
});

// No claim is stored, so the job has to be found through the playbook. The run "helper" names none
// itself, but its parent "lead" has "check", which is the job's playbook. The run "other" has
// neither and therefore no job.
test('what a helper of the health check publishes is a health check', () => {
  const now = timestamp();
  const ids = {
    setupId: 's',
    setupRevision: 1,
    roomId: 'r',
    responsibilityKey: 'k',
    accountableAgentId: 'penny',
  };
  const plan = {
    planJson: {},
    planHash: '',
    physicalPlanHash: '',
    playbookId: 'check',
    createdAt: now,
    updatedAt: now,
  };
  getDb()
    .insert(programRoomResponsibilities)
    .values({
      ...ids,
      ...plan,
      id: 'job',
      workspaceId: WORKSPACE,
      programId: ROOM,
      kind: 'stewardship',
      title: '',
    })
    .run();
  const run = { workspaceId: WORKSPACE, agentId: 'penny', startTime: now };
  getDb()
    .insert(workflowRuns)
    .values([
      { ...run, id: 'lead', playbookId: 'check' },
      { ...run, id: 'helper', parentRunId: 'lead' },
      { ...run, id: 'other' },
    ])
    .run();
  const card = cardOf({ title: '…' });
  expect(workCardVerdictFor(WORKSPACE, ROOM, card, 'helper')).toMatchObject({
    problemKey: 'health_check:room',
  });
  expect(workCardVerdictFor(WORKSPACE, ROOM, card, 'other').aboutTheApp).toBe(false);
});

test.each([
  ['Done.\n\n\n  Spacing stays.', 'Done.\n\n\n  Spacing stays.'],
  [
    '1. I wrote "Thanks." The bound card is saved.\n\nI called publish_room_result.\n\nMore?',
    '1. I wrote "Thanks."\n\nMore?',
  ],
  ['The card is now at revision 4.', NOTHING_LEFT],
])('the owner reads no bookkeeping (%#)', (text, scrubbed) => {
  expect(scrubRoomBookkeeping(text)).toBe(scrubbed);
});
