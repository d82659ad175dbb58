/*
 * Checks the rules behind the run screens without drawing them: how actions add up to a monitor
 * state, how tool calls or recorded rows mark a plan, which jobs and runs are put before the
 * owner, and how times and costs are written. The monitor tests hand a list of actions to the
 * reducer, with a stored snapshot first and live events or newer states after it, so the order of
 * the list is the order of arrival.
 */
import { describe, expect, it } from 'vitest';
import { formatElapsed, timeAgo } from '#renderer/ui/formatTimeAgo.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import { partitionRunAttention } from './jobs/runAttention.ts';
import { initialMonitorState, monitorReducer, type MonitorAction } from './monitor/monitorState.ts';
import {
  correlateToolCallsToPlan,
  fromPhysical,
  fromPlaybookSteps,
  recordedProgress,
} from './plan/planSteps.ts';
import { runState, stored } from './runs.fixture.ts';

/**
 * Folds the actions from left to right over the initial state, so the arguments of a test read as
 * the history of one monitor.
 */
const after = (...actions: MonitorAction[]) => actions.reduce(monitorReducer, initialMonitorState);
const state = (fields: Partial<RunState>) => ({ type: 'state', run: runState(fields) }) as const;
const live = (event: AgentEvent) => ({ type: 'agent_event', event }) as const;
const said = (content: string) => ({ type: 'text_segment', content }) as const;

describe('the monitor', () => {
  const call = { tool: 'fetch_web', id: 'c1', input: {} };
  // One call shows up three times under the id c1: requested, called and answered. It must end as
  // a single entry, and its place in the narration is that of the tool_call, after the first text,
  // although the request came before it.
  const events: AgentEvent[] = [
    { type: 'tool_requested', ...call },
    said('Let me look.'),
    { type: 'tool_call', ...call },
    { type: 'tool_result', ...call, output: { title: 'Bills' }, durationMs: 1, outcome: 'ok' },
    said('One bill.'),
  ];

  // The first events come from the stored log and the others arrive live. With 3 the log ends at
  // the tool_call, so a live result has to close a call that was read from the log; with 0 or 5
  // one of the two sources is empty.
  it.each([0, 1, 3, 5])('shows the same when it is opened after %i events', (at) => {
    const { trace } = after(
      stored({}, { stepLogs: { step: events.slice(0, at) } }),
      ...events.slice(at).map(live),
    );
    expect(trace.toolCalls).toMatchObject([{ status: 'done' }]);
    expect(trace.narration).toMatchObject([
      { content: 'Let me look.' },
      { id: 'c1' },
      { content: 'One bill.' },
    ]);
  });

  const summary = [{ type: 'log_summary' }];
  // The log of the run can stand for a step only where the run has one step. With two, nothing
  // says which step a line belongs to, so the step's own log is told. A log that holds just a
  // log_summary has nothing to tell and gives way to the other.
  it.each([
    ['the log of the run', 1, [said('run')], [said('own')], ['run']],
    ['its own when that of the run was compacted', 1, summary, [said('own')], ['own']],
    ['nothing when both were', 1, summary, summary, []],
    ['its own when it is one of two', 2, [said('run')], [said('own')], ['own']],
  ])('replays for a step %s', (_, count, eventLogJson, own, told) => {
    const steps = ['step', 'next']
      .slice(0, count)
      .map((id) => ({ id, name: id, status: 'completed' as const }));
    const { trace } = after(
      stored({ status: 'completed', steps }, { eventLogJson, stepLogs: { step: own } }),
    );
    expect(trace.completedStepSnapshots).toHaveLength(count);
    expect(trace.completedStepSnapshots[0]?.narration).toMatchObject(told.map((content) => ({ content })));
  });

  // The approval is worked out from the stored step alone: without a result the step still waits
  // to begin, so the mode is before; with one it waits to be let through, so it is after. An
  // approval already answered is not shown again, and the expected null passes through the &&
  // below.
  it.each([
    [{}, { approvalMode: 'before' }],
    [{ result: 'Done.' }, { approvalMode: 'after' }],
    [{ isAnswered: true }, null],
  ])(
    'finds the approval of a run that is reopened with %o',
    (given: { result?: string; isAnswered?: boolean }, shown) => {
      const steps = [{ id: 'step', name: 'Pay', status: 'awaiting_approval' as const, result: given.result }];
      const { pendingApproval } = after(
        stored({ status: 'awaiting_approval', steps, isAnswered: given.isAnswered }),
      );
      expect(pendingApproval).toEqual(shown && expect.objectContaining({ stepId: 'step', ...shown }));
    },
  );

  const question = (inputId: string) => ({ inputId, panelType: 'ask_user', props: {} });
  const asks = (id: string, isAnswered = false) =>
    state({ status: 'awaiting_input', pendingInput: question(id), isAnswered });
  const answered = { type: 'input_provided', inputId: 'a' } as const;
  // Each history begins with a stored run that asks question a. An answer given here hides a even
  // if a late state still carries it, but not b, which has another id. A lost answer opens a
  // again, and so does a retry that asks under the same id after the run has failed.
  it.each<[string, MonitorAction[], string | undefined]>([
    ['it is stored', [], 'a'],
    ['it was answered here', [answered, asks('a')], undefined],
    ['the next one is asked', [answered, asks('b')], 'b'],
    ['it was answered elsewhere', [state({})], undefined],
    ['its answer waits for a place', [asks('a', true)], undefined],
    ['its answer did not arrive', [answered, { type: 'input_lost', panel: question('a') }], 'a'],
    ['a retry asks it again', [answered, state({ status: 'failed' }), stored(), asks('a')], 'a'],
    ['the run is paused', [state({ status: 'paused', pendingInput: question('a') })], undefined],
  ])('knows the open question when %s', (_, actions, inputId) => {
    expect(after(stored(), asks('a'), ...actions).pendingPanel?.inputId).toBe(inputId);
  });

  // A pause closes the current step as if the run were over. The second snapshot must rebuild the
  // trace and not add to it, or First. would be told twice and a completed step would be left
  // behind.
  it('takes up a paused run again without telling anything twice', () => {
    const logs = { stepLogs: { step: [said('First.')] } };
    const paused = [stored({}, logs), state({ status: 'paused' })];
    expect(after(...paused)).toMatchObject({ isComplete: true, trace: { currentStep: null } });
    expect(after(...paused, stored({}, logs), live(said('Second.')))).toMatchObject({
      isComplete: false,
      trace: { completedStepSnapshots: [], narration: [{ content: 'First.' }, { content: 'Second.' }] },
    });
  });
});

describe('the plan', () => {
  // Steps are matched in the order of the plan. For a b a against a a b, the two calls of a take
  // the first two steps, and the b between them came too early for the third, which stays pending.
  // The last step reached is active while the run goes on and done once it is over; a step without
  // a tool is done when a later one is reached.
  it.each([
    ['a b a', 'a a b', false, 'done active pending'],
    ['b a', 'a b', false, 'active pending'],
    ['a mcp_1_b', 'a - b', false, 'done done active'],
    ['a', 'a b', true, 'done pending'],
    ['c', 'a -', true, 'pending pending'],
    ['a output', 'a + b', true, 'done done pending'],
  ])('after the calls %s of %s (over: %s) is %s', (called, tools, runTerminal, statuses) => {
    // A sign without a word character stands for a step with no tool name; the plus also marks it
    // as one that saves, which the call named output fulfils.
    const steps = tools.split(' ').map((tool) => ({
      toolName: /\w/.test(tool) ? tool : undefined,
      saves: tool === '+',
    }));
    const { statusByIndex } = correlateToolCallsToPlan({
      calledToolNames: called.split(' '),
      steps,
      runTerminal,
    });
    expect(statusByIndex.join(' ')).toBe(statuses);
  });

  it('is done in a completed run, also where no call tells of a step', () => {
    const statuses = (calls: string, isCompleted: boolean) =>
      correlateToolCallsToPlan({
        calledToolNames: calls.split(' '),
        steps: ['read', 'llm_judgment', 'send', 'mark_seen'].map((toolName) => ({ toolName })),
        runTerminal: true,
        isCompleted,
      }).statusByIndex.join(' ');
    // Completion does not mark everything as done. With send called, the silent mark_seen after it
    // counts as done, but with read alone, send has no call to show for it, so it and what follows
    // stay pending.
    expect(statuses('read send', true)).toBe('done done done done');
    expect(statuses('read send', false)).toBe('done done done pending');
    expect(statuses('read', true)).toBe('done done pending pending');
  });

  it('is marked as it was carried out, where its steps are run one by one', () => {
    const plan = [{ id: 'read' }, { id: 'write' }, { id: 'check' }];
    const step = (planStepId: string | null, status: 'completed' | 'running' | 'pending') => {
      return { id: `row-${planStepId}`, planStepId, name: '', status };
    };
    const rows = [step('read', 'completed'), step('write', 'running'), step('check', 'pending')];
    expect(recordedProgress(plan, rows)).toEqual(['done', 'active', 'pending']);
    // A row that names no step of the plan gives undefined instead of a list of pending steps, so
    // a caller can tell that no progress was recorded.
    expect(recordedProgress(plan, [step(null, 'completed')])).toBeUndefined();
  });

  it('names steps by what they have, and their sources by place', () => {
    const from = (fromStepId: string) => ({ fromStepId, fromField: 'bills', toField: 'items' });
    const long = 'Find new bills. Look through every mailbox for invoices that came since the last run.';
    // A title is the first sentence of the goal, and the whole goal moves to the description.
    // Ordinals count from 1, so find is 1 and the unknown gone is 0. The bare pattern has no label
    // and is left out. The third step has nothing: its id uses the index 2, its title the place 3.
    expect(
      fromPhysical([
        {
          id: 'find',
          goal: long,
          successCriteria: ['/\\d+/', { pattern: '/x/', label: 'Has a total', blocking: false }],
        },
        { goal: 'Pay them', rationale: 'They are due', inputSources: [from('find'), from('gone')] },
        {},
      ]),
    ).toMatchObject([
      {
        title: 'Find new bills',
        description: long,
        successCriteria: [{ label: 'Has a total', blocking: false }],
      },
      { title: 'Pay them', description: 'They are due', inputsFrom: [{ ordinal: 1 }, { ordinal: 0 }] },
      { id: 'step-2', title: 'Step 3' },
    ]);
    const agents = new Map([
      ['suri', { name: 'Suri' }],
      ['own', { name: 'Own' }],
    ]);
    const steps = [
      { agentId: 'own', autoApprove: false, deliveryDestination: 'next_step' },
      { agentId: 'suri', deliveryDestination: 'next_step', outputFormat: 'table' },
    ] as const;
    // The last argument is the workflow's own agent, so a step run by own names no override.
    // Approval is asked for where autoApprove is false, not where it is absent.
    expect(fromPlaybookSteps(steps, agents, 'own')).toMatchObject([
      { approvalRequired: true, agentOverride: undefined, output: undefined },
      {
        approvalRequired: false,
        agentOverride: { name: 'Suri' },
        output: { destination: 'Next step', format: 'table' },
      },
    ]);
  });
});

it('finds the jobs that need the owner, and each unfinished run once', () => {
  const job = (id: string, active: boolean, status: 'failed' | 'completed', overdue: boolean) => ({
    id,
    name: id,
    trigger: { label: 'On a schedule', active, nextRunAt: null },
    latestRun: { id, status, at: '' },
    overdue,
  });
  // The job off is switched off and merely failed, so it is left out, while both is also overdue
  // and is listed with failed as the stronger reason. Among the runs, the failed one is dropped,
  // the paused one stays, and the second a is a duplicate.
  const { attentionJobs, inFlightRuns } = partitionRunAttention(
    [
      job('off', false, 'failed', false),
      job('both', false, 'failed', true),
      job('late', true, 'completed', true),
      job('broken', true, 'failed', false),
    ],
    [
      runState({ id: 'a' }),
      runState({ id: 'b', status: 'failed' }),
      runState({ id: 'c', status: 'paused' }),
      runState({ id: 'a' }),
    ],
  );
  expect(attentionJobs.map(({ id, reason }) => `${id} ${reason}`)).toEqual([
    'both failed',
    'late overdue',
    'broken failed',
  ]);
  expect(inFlightRuns.map(({ id }) => id)).toEqual(['a', 'c']);
});

// Smaller units are cut off, not rounded: 3725 seconds are 1h 2m 5s and become 1h 2m, or 1h ago. A
// start in the future counts as zero. Elapsed time stays in hours at 48, where the age turns to
// days.
it.each([
  [-5, '0s', '0s ago'],
  [59, '59s', '59s ago'],
  [60, '1m 0s', '1m ago'],
  [3725, '1h 2m', '1h ago'],
  [48 * 3600, '48h 0m', '2d ago'],
])('writes %i seconds as %s and %s', (seconds, elapsed, ago) => {
  const [start, end] = [new Date(0).toISOString(), new Date(seconds * 1000)];
  expect([formatElapsed(start, end.toISOString()), timeAgo(start, end.getTime())]).toEqual([elapsed, ago]);
});

// A cost is multiplied by ten, with fewer decimals as it grows: 0.05 gives 0.50, 0.25 gives 2.5,
// and 1.25 gives 12.5, written as 13. Null and negative costs count as zero, but a tiny one must
// not look free.
it('writes costs as credits', () => {
  expect([null, -1, 0.0005, 0.05, 0.25, 1.25].map(formatCredits)).toEqual(
    ['0', '0', '<0.01', '0.50', '2.5', '13'].map((figure) => `${figure} credits`),
  );
});
