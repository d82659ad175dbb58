import { describe, expect, test } from 'vitest';
import { z } from 'zod';
import { getDb, getSqlite, repairEvents } from '#main/db/index.ts';
import { computeContractHash, type CatalogTool } from '#main/plans/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { contractRecordTables, markRunDeleted, recordContractEvent } from '../contractLedger.ts';
import type { ObservedStep } from '../observedPlan.ts';
import { called, recordedEvents } from '../oversight.fixture.ts';
import { checkConformance, type ComparedRun } from './checkConformance.ts';
import { classifyResult } from './classifyResult.ts';
import { observeCompletedRun } from './observeCompletedRun.ts';
import { classifyEdge, listOutputMapForRun, type ProducerEvidence } from './outputMap.ts';
import {
  initPlanProgress,
  listPlanProgressForRun,
  projectProgressConformance,
  upsertPlanProgressStatus,
} from './planProgress.ts';
import { createProvisionalPlanStateWriter, listPlanStateForRun } from './planState.ts';
import { collectRunCalls } from './runCalls.ts';
import { RunCorrelator } from './RunCorrelator.ts';

useTestDatabase();

const runOf = (steps: ObservedStep[], runId = 'r') => ({
  workspaceId: 'w',
  runId,
  plan: { id: 'p', version: 2, steps },
});
const states = () => Object.fromEntries(listPlanStateForRun('r').map(({ stepId, state }) => [stepId, state]));

test.each<[string, ObservedStep[], string[], string[]]>([
  [
    'one owner',
    [{ id: 'a', toolName: 'x' }],
    ['x', 'x', 'update_plan', 'y'],
    ['confident a', 'repeat a', 'scaffolding', 'unmatched'],
  ],
  [
    'twins',
    [
      { id: 'a', toolName: 'x' },
      { id: 'b', toolName: 'x' },
    ],
    ['x', 'x'],
    ['ambiguous', 'ambiguous'],
  ],
  [
    'the exact name first',
    [
      { id: 'a', toolName: 'mcp_1_x' },
      { id: 'b', toolName: 'mcp_2_x' },
    ],
    ['mcp_2_x', 'mcp_3_x', 'mcp_3_x', 'mcp_1_x'],
    ['confident b', 'confident a', 'unmatched', 'repeat a'],
  ],
  [
    'an open step before a repeat',
    [
      { id: 'a', allowedTools: ['x'] },
      { id: 'b', toolName: 'x' },
    ],
    ['x', 'x', 'x'],
    ['confident b', 'confident a', 'repeat b'],
  ],
])('calls find their steps: %s', (_case, steps, tools, expected) => {
  const correlator = new RunCorrelator(steps);
  const verdicts = tools.map((toolName) => correlator.correlate({ toolName }));
  expect(verdicts.map(({ status, stepId = '' }) => `${status} ${stepId}`.trim())).toEqual(expected);
});

test('a call is paired with its first result, under the name that ran, whatever else a trace holds', () => {
  const trace = [
    null,
    { type: 'tool_call', tool: 'no_id' },
    { type: 'tool_result', tool: 'no_id', outcome: 'ok' },
    ...called('send', { id: '1', tool: 'mcp_c_send', outputShape: { type: 'array' } }),
    { type: 'tool_result', id: '1', outcome: 'error' },
    { type: 'tool_call', tool: 'odd', id: '2' },
    { type: 'tool_result', id: '2', outcome: 'maybe' },
  ] as AgentEvent[];
  const real = { hasResult: true, substituted: false };
  expect(collectRunCalls(trace)).toEqual([
    { index: 0, tool: 'no_id', hasResult: false, substituted: false },
    { index: 1, tool: 'mcp_c_send', requestedTool: 'send', callId: '1', outcome: 'ok', output: {}, ...real },
    { index: 2, tool: 'odd', callId: '2', ...real },
  ]);
});

describe('an output', () => {
  const tool: CatalogTool = {
    name: 't',
    description: '',
    inputSchema: {},
    outputSchema: z.object({ n: z.number() }),
  };
  const pinned = (contractHash: string) => ({ definitionId: 'tool:t', version: '1', contractHash });
  const endless = { type: 'string', pattern: '^(a+)+$' };

  test.each<[string, Partial<Parameters<typeof classifyResult>[0]>]>([
    ['typed', { definitionRef: pinned(computeContractHash(tool)) }],
    ['no_contract', { tool: undefined }],
    ['drifted', { definitionRef: pinned('old'), outcome: 'error' }],
    ['untyped', { outcome: 'error', output: { error: 'No' } }],
    ['unreadable', { truncated: true, output: '{"n":' }],
    ['untyped', { tool: { ...tool, schemaConfidence: 'inferred' } }],
    ['invalid', { tool: { ...tool, outputSchema: { type: 'array' } } }],
    ['typed', { tool: { ...tool, outputSchema: endless }, output: `${'a'.repeat(60)}!` }],
  ])('is %s (case %#)', (validation, fields) =>
    expect(classifyResult({ tool, output: { n: 1 }, outcome: 'ok', ...fields }).validation).toBe(validation),
  );

  test('that breaks its schema is described without its values', () => {
    const outputSchema = z.array(z.string().refine(() => false, { error: ({ input }) => String(input) }));
    const { parseError } = classifyResult({
      tool: { ...tool, outputSchema },
      output: [1, ...Array(6).fill('private')],
    });
    expect(parseError).toMatch(/^0 \[invalid_type\]: [^;]+; 1 \[custom\]; .*; … \+2 more$/);
    expect(parseError).not.toContain('private');
  });
});

test('a completed run replaces its provisional state, and keeps no value of an output', () => {
  const run = runOf([
    ...['read', 'flaky', 'broken', 'mocked', 'cut_off', 'never'].map((id) => ({ id, toolName: id })),
    { id: 'free', allowedTools: ['other'], successCriteria: ['/.+/', { pattern: 'absent', blocking: true }] },
    ...['twin1', 'twin2'].map((id) => ({ id, toolName: 'twin' })),
  ]);
  const events: AgentEvent[] = [
    ...called('read', { output: { name: 'Ada Private' } }),
    ...called('read', { outcome: 'error' }),
    ...called('flaky', { outcome: 'error' }),
    ...called('flaky'),
    ...called('broken', { outcome: 'denied' }),
    { type: 'tool_rehearsal_mock', tool: 'mocked', id: 'm', reason: '', wouldHaveExecutedWith: {} },
    ...called('mocked', { id: 'm' }),
    { type: 'tool_call', tool: 'cut_off', input: {}, id: 'x' },
    ...['other', 'twin', 'update_plan'].flatMap((tool) => called(tool)),
  ];
  const writer = createProvisionalPlanStateWriter(run);
  writer.flush(events.slice(0, 6));
  expect(states()).toMatchObject({ read: 'observed', flaky: 'failed' });
  writer.flush(events);
  expect(states()).toMatchObject({ flaky: 'observed', cut_off: 'unobserved', free: 'unobserved' });

  observeCompletedRun({ ...run, content: 'Done.', events });
  expect(writer.flush([])).toBe(0);
  expect(states()).toEqual({
    read: 'observed',
    flaky: 'observed',
    broken: 'failed',
    mocked: 'substituted',
    cut_off: 'failed',
    never: 'unobserved',
    free: 'observed',
    twin1: 'ambiguous',
    twin2: 'ambiguous',
  });
  expect(listPlanStateForRun('r')[1]).toMatchObject({ callIndex: 3, planVersion: 2, provisional: false });
  expect(listOutputMapForRun('r')[0]).toMatchObject({ stepId: 'read', shape: { fields: ['name'] } });
  expect(JSON.stringify([listOutputMapForRun('r'), recordedEvents()])).not.toContain('Ada');
  expect(recordedEvents('correlation_observed').slice(-3)).toMatchObject([
    { reasonCode: 'ambiguous', stepId: null, detail: { candidateStepIds: ['twin1', 'twin2'] } },
    { reasonCode: 'scaffolding' },
    {
      outcome: 'steps_unsatisfied',
      detail: { planRelevantCalls: 9, unsatisfiedStepIds: ['never', 'twin1', 'twin2'] },
    },
  ]);
  expect(recordedEvents('plan_state_parity')).toMatchObject([
    { detail: { agreed: 3, missed: 1, contradictions: ['mocked: provisional=observed actual=substituted'] } },
  ]);
  expect(recordedEvents('criterion_observed')).toMatchObject([
    { stepId: 'free', reasonCode: 'criterion_matched', detail: { vacuous: true, blocking: false } },
    { reasonCode: 'criterion_unmatched', detail: { vacuous: false, blocking: true } },
  ]);
});

test.each<[Partial<ProducerEvidence>[], string, string | undefined]>([
  [[], 'missing', 'producer_never_observed'],
  [[{ outcome: 'denied' }], 'missing', 'producer_failed:denied'],
  [[{}, { substituted: true }], 'substituted', 'rehearsal_mock'],
  [[{ substituted: true }, {}, { outcome: 'error' }], 'resolvable', undefined],
  [[{ validation: 'drifted' }], 'cross_version', 'contract_hash_moved'],
  [[{ validation: 'unreadable', shape: undefined }], 'unreadable', 'producer_payload_truncated'],
  [[{ shape: { type: 'object', fields: ['items'] } }], 'mismatched', 'producer_shape:object'],
])('a wire from a producer with %j is %s', (calls, state, detail) => {
  const usual: ProducerEvidence = {
    callIndex: 0,
    validation: 'typed',
    shape: { type: 'object', fields: ['hits'] },
  };
  const evidenceByStep = new Map([['a', calls.map((call) => ({ ...usual, ...call }))]]);
  const found = classifyEdge(
    { fromStepId: 'a', fromField: 'hits' },
    { evidenceByStep, ambiguousStepIds: new Set() },
  );
  expect([found.state, found.detail]).toEqual([state, detail]);
});

test('what the agent has declared outlives a second start, and is held against the evidence', () => {
  const run = { workspaceId: 'w', runId: 'r' };
  const steps = ['a', 'b'].map((stepId, stepIndex) => ({ stepId, stepIndex, displayLabel: stepId }));
  initPlanProgress({ ...run, planId: 'p', steps });
  upsertPlanProgressStatus({ ...run, ...steps[0]!, declaredStatus: 'done' });
  expect(initPlanProgress({ ...run, steps })).toBe(0);
  const declared = listPlanProgressForRun('r');
  expect(declared[0]).toMatchObject({ declaredStatus: 'done', planId: 'p' });
  expect(projectProgressConformance(declared, [{ stepId: 'b', state: 'observed' }])).toMatchObject([
    { kind: 'declared_done_without_evidence', stepId: 'a' },
    { kind: 'observed_while_declared_pending', stepId: 'b' },
  ]);
});

test.each<[string, ComparedRun['steps'], AgentEvent[], string[]]>([
  [
    'a send that no step names',
    [],
    [...called('mail', { tool: 'mcp_1_send' }), ...called('mcp_2_send')],
    ['undeclared_external_action'],
  ],
  ['a send that was refused', [], called('send', { outcome: 'rejected' }), []],
  [
    'a rewritten name',
    [{ toolName: 'mail' }],
    [
      { type: 'plan_deviation', declaredTool: 'mail', actualTool: 'send' },
      ...called('mail', { tool: 'send' }),
    ],
    [],
  ],
  ['another connection', [{ toolName: 'mcp_1_send' }], called('mcp_2_send'), []],
  [
    'work left undone',
    [{ toolName: 'read', outputKey: 'o' }, { toolName: 'send' }, { toolName: 'mcp_1_send', optional: true }],
    [...called('read', { outcome: 'error' }), ...called('read')],
    ['required_action_missing', 'declared_output_producer_missing'],
  ],
  [
    'an early end',
    [{ toolName: 'read', onEmpty: 'skip_downstream' }, { toolName: 'send' }],
    called('read'),
    [],
  ],
])('a run against its plan: %s', (_case, steps, events, kinds) => {
  const sideEffectOf = (name: string) => (name.endsWith('send') ? 'external_send' : 'external_read');
  expect(checkConformance({ steps, events, sideEffectOf }).deviations.map(({ kind }) => kind)).toEqual(kinds);
});

describe('the records of a run', () => {
  const event = { workspaceId: 'w', kind: 'contract_violation', mode: 'log_only', reasonCode: 'x' } as const;

  test('hold no secret, and never fail the run', () => {
    recordContractEvent({
      ...event,
      detail: { errors: [{ text: 'Authorization: Bearer abcdef1234567890abcdef' }] },
    });
    expect(JSON.stringify(recordedEvents())).not.toContain('abcdef');
    getSqlite().exec('DROP TABLE contract_events; DROP TABLE run_plan_state; DROP TABLE run_output_map');
    const run = runOf([{ id: 'a', toolName: 'x' }]);
    expect(recordContractEvent(event)).toBeNull();
    expect(createProvisionalPlanStateWriter(run).flush(called('x'))).toBe(0);
    expect(() => observeCompletedRun({ ...run, content: 'Done.', events: called('x') })).not.toThrow();
    expect(() => markRunDeleted(['r'])).not.toThrow();
  });

  test('are stamped when it is deleted, and no longer listed', () => {
    for (const runId of ['r', 'kept']) {
      const run = { workspaceId: 'w', runId };
      observeCompletedRun({
        ...runOf([{ id: 'a', toolName: 'x' }], runId),
        content: '',
        events: called('x'),
      });
      initPlanProgress({ ...run, steps: [{ stepId: 'a', stepIndex: 0, displayLabel: 'A' }] });
      const repair = { stepId: 's', attemptNumber: 1, failureReason: '', strategy: '', startedAt: '2026' };
      const kind = { failureClass: 'api', mode: 'auto', strategySource: 'user_choice' } as const;
      getDb()
        .insert(repairEvents)
        .values({ ...run, ...repair, ...kind, eventId: runId })
        .run();
    }
    markRunDeleted(['r'], 'then');
    for (const table of contractRecordTables()) {
      const rows = getDb().select({ runId: table.runId, at: table.runDeletedAt }).from(table).all();
      expect(new Set(rows.map(({ runId, at }) => `${runId} ${at}`))).toEqual(
        new Set(['r then', 'kept null']),
      );
    }
    expect([...listPlanStateForRun('r'), ...listPlanProgressForRun('r')]).toEqual([]);
  });
});
