import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  executionEngine,
  expenseRuns,
  roomQueue,
  roomRuns,
  type ExpenseRuns,
  type RoomCard,
  type RoomQueue,
  type RoomRuns,
} from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import type { AuditEvent } from '#main/db/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createExecutionEngine } from '../createExecutionEngine.ts';
import { createScriptedRuntime, provideScriptedAgents, storeQueuedRun } from '../engine.fixture.ts';
import { readRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { prepareAdHocQuickRun } from './adHocQuickRun.ts';

useTestDatabase();

const scope = { roomId: 'room', programId: 'books', requestId: 'request' };
/**
 * Its id, prepared run and prepared request match `commitInputs`, the run id `commit` and `scope`.
 * The refusal cases below each break one such link.
 */
const action = { id: 'act', state: 'submitting', preparedRunId: 'commit', preparedRequestId: 'request' };

let card: RoomCard;
let submitted: number;
let response: Awaited<ReturnType<ExpenseRuns['submitExpenseAction']>>;
let events: RunProgressEvent[];
let published: DomainEvent[];
let stop: (() => unknown)[] = [];

/**
 * Serves both as the scripted agents and as the engine's runtime, so a run that fell through to an
 * agent would meet this rejection instead of an answer.
 */
const noAgent = () => Promise.reject(new Error('No agent may run'));
const remember = (event: DomainEvent) => void published.push(event);

beforeEach(() => {
  card = { expenseCandidate: { action } };
  submitted = 0;
  response = { status: 'confirmed' };
  events = [];
  published = [];
  eventBus.onAny(remember);
  stop = [
    provideScriptedAgents(noAgent),
    provide(executionEngine, createExecutionEngine({ createRuntime: () => createScriptedRuntime(noAgent) })),
    provide(roomQueue, {
      roomForQueuedRun: () => 'room',
      roomQueueEnabled: () => true,
      roomIsAvailable: () => true,
      runsHeldByRooms: () => new Set(),
      claimRoomExecution: () => true,
      releaseRoomExecution() {},
      // Looks only at the role in the stored inputs. A run with a forged binding keeps that role,
      // so it still counts as a commit here and gets as far as the check of its binding.
      isApprovedExpenseCommit: (runId) => readRun(runId)?.inputs.roomWorkRole === 'expense_commit',
    } as Partial<RoomQueue> as RoomQueue),
    provide(roomRuns, {
      resolveProgramRoomRequestScope: () => scope,
      getRoomRecord: () => ({ result: card }),
      processTerminalRoomFollowupsForRun: async () => 0,
      finalizeAbandonedProgramWorkSessions: () => [],
    } as Partial<RoomRuns> as RoomRuns),
    provide(expenseRuns, {
      checkPurchase: () => async () => undefined,
      // The id alone selects this path: a test stores its run as `read` to have it treated as the
      // reading of an expense.
      isExpenseResolution: (runId) => runId === 'read',
      // Nothing was published, yet the reading has cost 0.2, which must still reach the run's row.
      runExpenseResolution: async () => ({ events: [], published: false, costUsd: 0.2 }),
      prepareResolvedPilotExpense: () => Promise.reject(new Error('not now')),
      async submitExpenseAction() {
        submitted++;
        // Returned by a call, not fixed at setup, so a test can replace `response` after
        // `beforeEach` has run.
        return response;
      },
    }),
  ];
});

afterEach(async () => {
  eventBus.offAny(remember);
  await executionEngine.shutdown({ timeoutMs: 100 });
  for (const withdraw of stop) withdraw();
});

/**
 * Stores the run in the room and on the card that `commitInputs` names, and subscribes before the
 * start so that no event is missed. A test may override any of the fields.
 */
async function execute(fields: Parameters<typeof storeQueuedRun>[0]) {
  const runId = storeQueuedRun({ roomId: 'room', roomItemId: 'card', ...fields });
  executionEngine.on(`run:${runId}`, (event) => void events.push(event));
  executionEngine.startRun(runId);
  // The pattern has no anchors, so `completed_with_errors` matches as well. A run that ended as
  // `cancelled` would wait here until the timeout.
  await vi.waitFor(() => expect(runStatus(runId)).toMatch(/completed|failed/));
  return readRun(runId);
}

const commitInputs = {
  roomWorkRole: 'expense_commit',
  roomWorkBinding: {
    role: 'expense_commit',
    roomId: 'room',
    roomItemId: 'card',
    ownerAgentId: '__assistant__',
  },
  expenseResultId: 'card',
  expenseActionId: 'act',
  roomProgramId: 'books',
};

it('posts an approved purchase once, without an agent', async () => {
  const audited: string[] = [];
  const record = (_workspaceId: string, event: AuditEvent) => {
    audited.push(event.action);
    return null;
  };
  // The strict and the lenient trail share one recorder, so their entries are compared in a single
  // order.
  onTestFinished(replaceAuditTrail({ auditStrict: record, auditLenient: record }));
  const run = await execute({ id: 'commit', inputs: commitInputs });
  // Waited for separately, because `execute` returns once the status is final and the entry for
  // the end may follow later.
  await vi.waitFor(() => expect(audited).toEqual(['run.start', 'run.complete']));
  expect(submitted).toBe(1);
  expect(run).toMatchObject({ status: 'completed', outputs: [{ status: 'confirmed' }] });
  // The posting is logged as a tool call with its result, although no agent has called a tool.
  expect(run?.eventLogJson?.map(({ type }) => type)).toEqual(['tool_call', 'tool_result']);
  expect(events).toEqual([{ type: 'run_completed', runId: 'commit', totalCost: 0 }]);
});

// The stored status and the event differ: the row ends as `completed_with_errors`, while
// subscribers get `run_failed`. The bus stays silent, unlike for the unread expense further down,
// which publishes `run.completed`.
it('leaves a purchase without confirmation to the owner', async () => {
  response = { status: 'unknown' };
  const run = await execute({ id: 'commit', inputs: commitInputs });
  expect(run?.status).toBe('completed_with_errors');
  expect(events).toMatchObject([{ type: 'run_failed', error: 'QuickBooks outcome requires review.' }]);
  expect(published).toEqual([]);
});

// Each row holds a name, changed inputs, a changed card and a part of the expected error. Only one
// link is broken at a time, so the error shows which check has stopped the run.
it.each<[string, object, RoomCard, string]>([
  [
    'a forged binding',
    { roomWorkBinding: { role: 'case' } },
    {},
    'lacks its server-created room work binding',
  ],
  ['another card', { expenseResultId: 'other' }, {}, 'has no valid adopted-room item binding'],
  ['another program', { roomProgramId: 'other' }, {}, 'has no durable room authority'],
  [
    'an action that is done',
    {},
    { expenseCandidate: { action: { ...action, state: 'confirmed' } } },
    'is not bound to the approved commit run',
  ],
])('posts nothing for %s', async (_what, inputs, otherCard, error) => {
  card = { ...card, ...otherCard };
  // The merge is shallow: `{ role: 'case' }` replaces the whole binding, so its room, item and
  // owner are gone too.
  const run = await execute({ id: 'commit', inputs: { ...commitInputs, ...inputs } });
  expect(run).toMatchObject({ status: 'failed', error: expect.stringContaining(error) });
  // Shows that the refusal comes before the submission, not after it.
  expect(submitted).toBe(0);
});

it('never ends a run as failed that could not read its expense', async () => {
  const run = await execute({ id: 'read' });
  expect(run).toMatchObject({ status: 'completed_with_errors', cost: 0.2, outputs: [{ published: false }] });
  expect(events).toMatchObject([{ type: 'run_failed', error: 'The expense could not be read.' }]);
  expect(published).toMatchObject([{ type: 'run.completed', runId: 'read' }]);
});

// The room given among the inputs ends up in the row's own `roomId`, and without a card
// `roomItemId` is null. The prompt keeps its outer spaces, yet one made of a space alone counts as
// empty.
it('prepares a run from a prompt alone', () => {
  const options = {
    workspaceId: 'default',
    prompt: ' Write ',
    agentId: '__assistant__',
    triggerKind: 'manual' as const,
  };
  const { runId } = prepareAdHocQuickRun({
    ...options,
    inputs: { roomId: 'room', roomResultUpdate: { id: 3 } },
  });
  expect(readRun(runId)).toMatchObject({
    agentName: 'AI Assistant',
    playbookId: '',
    taskTitle: 'Quick Task',
    roomId: 'room',
    roomItemId: null,
    inputs: { quickTaskPrompt: ' Write ' },
  });
  expect(() => prepareAdHocQuickRun({ ...options, prompt: ' ' })).toThrow('requires a non-empty prompt');
  expect(() => prepareAdHocQuickRun({ ...options, agentId: 'gone' })).toThrow('Agent gone not found');
});
