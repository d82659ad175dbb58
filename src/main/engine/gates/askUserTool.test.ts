/*
 * Runs the ask_user tool against a fake input gate and a test database, and checks both what the
 * agent gets back and which knowledge gap signals are stored. `ask` builds a chat context, settles
 * the question at once with the given outcome and collects opened gates in `gates`; `signals`
 * reads the stored rows back as pairs. Several calls in one test add to the same gates and rows,
 * so later expectations count the earlier calls too.
 */
import { beforeEach, expect, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import type { ChatGate, GateOutcome, InputGates } from '#main/contracts/inputGates.ts';
import { getDb, knowledgeGapSignals } from '#main/db/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import type { ToolExecutionContext } from '#main/tools/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { askUserTool } from './askUserTool.ts';

let gates: ChatGate[];

useTestDatabase();

beforeEach(() => {
  gates = [];
});

/**
 * A skipped or closed panel counts as resolved too: the tool tells these from a real answer by the
 * parsed payload.
 */
const answered = (answer: unknown): GateOutcome => ({ resolved: true, answer: JSON.stringify(answer) });

function ask(input: Record<string, unknown>, outcome?: GateOutcome, task: Partial<AgentTask> = {}) {
  const inputGate: Partial<InputGates> = {
    openDurableChatGate: (gate) => void gates.push(gate),
    async resolveInputGate() {
      // Leaving out the outcome thus asserts that the tool returns before it reaches the gate.
      if (!outcome) throw new Error('Nobody must be asked');
      return outcome;
    },
  };
  // There is no `runId` unless a test gives one, and without it no answer is captured into run
  // memory.
  const context: Partial<ToolExecutionContext> = {
    workspaceId: 'w',
    task: { type: 'chat', workspaceId: 'w', agentId: 'sam', sessionId: 'chat', ...task },
    emit: () => {},
    trace: [],
    inputGate: inputGate as InputGates,
  };
  return askUserTool.execute(
    { question: 'Which size?', inputId: 'q1', ...input },
    context as ToolExecutionContext,
  );
}

/**
 * The database gives null for a missing answer, which becomes undefined to match the tables below.
 */
const signals = () =>
  getDb()
    .select()
    .from(knowledgeGapSignals)
    .all()
    .map(({ kind, answer }) => [kind, answer ?? undefined]);

// Columns: case, extra input, gate outcome, expected part of the result, expected signals. Choices
// and confirmations leave no signal, since gaps are noted for the default panel and plain forms
// alone; a stopped turn leaves none because its outcome is unresolved.
test.each<[string, object, GateOutcome, object, unknown[][]]>([
  ['an answer', {}, answered({ answer: 'Large' }), { answer: 'Large' }, [['ask_answered', 'Large']]],
  [
    'a skipped question',
    {},
    answered({ skipped: true, answer: 'skipped' }),
    { skipped: true },
    [['ask_unanswered', undefined]],
  ],
  ['a stopped turn', {}, { resolved: false, reason: 'aborted' }, { answered: false, reason: 'aborted' }, []],
  [
    'a filled form',
    { panelType: 'form', fields: [] },
    answered({ size: 'L', count: 2 }),
    { size: 'L', count: 2 },
    [['ask_answered', 'size: L\ncount: 2']],
  ],
  ['a choice', { panelType: 'multi_select' }, answered({ selected: ['a'] }), { selected: ['a'] }, []],
  ['a yes', { panelType: 'confirmation' }, answered({ confirmed: true }), { confirmed: true }, []],
  [
    'anything but a yes',
    { panelType: 'confirmation' },
    answered({ answer: 'yes' }),
    { confirmed: false },
    [],
  ],
  [
    'a closed confirmation',
    { panelType: 'confirmation' },
    answered({ _cancelled: true }),
    { confirmed: false },
    [],
  ],
])('the agent hears of %s', async (_case, input, outcome, expected, gaps) => {
  // A partial match, because unanswered results also carry a note for the model.
  expect(await ask({ ...input }, outcome)).toMatchObject(expected);
  expect(signals()).toEqual(gaps);
});

test('what the owner has written beside a form that he then closes is his answer', async () => {
  // The message stays unread in this run, and the tool finds it through the same `runId` in the
  // task.
  agentRuntime.steerRun('written beside', '14 days, always');
  await ask({ panelType: 'form', fields: [] }, answered({ _cancelled: true }), {
    runId: 'written beside',
  });
  expect(signals()).toEqual([['ask_answered', '14 days, always']]);
});

test('questions of one name in two chats have nothing to do with each other', async () => {
  await ask({ options: ['S', 'L (recommended)'] }, answered({ answer: 'S' }));
  await ask({ panelType: 'confirmation', plainText: true }, answered({ confirmed: true }));
  // Both calls pass `q1`; the generated part added to it keeps the ids apart.
  expect(new Set(gates.map(({ inputId }) => inputId)).size).toBe(2);
  expect(gates).toMatchObject([
    { panelType: 'ask_user', props: { question: 'Which size?', options: ['S', 'L (recommended)'] } },
    { panelType: 'confirmation', props: { question: 'Which size?', plainText: true } },
  ]);
});

test('nobody is asked where nobody is, and in an authoring session or a private chat no gap is noted', async () => {
  expect(await ask({}, undefined, { unattended: true })).toMatchObject({
    answered: false,
    reason: 'unattended',
  });
  expect(await ask({ panelType: 'confirmation' }, undefined, { unattended: true })).toMatchObject({
    confirmed: false,
    heldBack: true,
  });
  // One signal for two questions: the confirmation is no gap, and neither opened a gate.
  expect([gates, signals()]).toEqual([[], [['ask_unattended', undefined]]]);
  await ask({}, answered({ answer: 'S' }), { authoringSessionId: 'a' });
  await ask({}, answered({ answer: 'S' }), { private: true });
  // Still the one row from the first call above.
  expect(signals()).toHaveLength(1);
});

test('a form that the window could not show goes back to the agent', async () => {
  const richForm = { title: 'Order', groups: [{ fields: [{ key: 'a', label: 'A', type: 'colour' }] }] };
  // Validation fails before a gate is opened, so no outcome is needed here.
  expect(await ask({ panelType: 'rich_form', richForm })).toMatchObject({
    error: expect.stringContaining("can't be shown"),
  });
});
