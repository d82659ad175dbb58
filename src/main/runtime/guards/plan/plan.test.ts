import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { contractLedger, type ContractEvent } from '#main/contracts/observers.ts';
import {
  planConformance,
  type PlanConformance,
  type RunCorrelator,
} from '#main/contracts/planConformance.ts';
import { provide } from '#main/contracts/service.ts';
import { createCompiledPlanTracker } from './createCompiledPlanTracker.ts';
import { observeDivergence } from './divergence.ts';
import { observeDeclaredDoneShadow, type DeclaredDone } from './observeDeclaredDoneShadow.ts';
import { resolveStepForDispatch } from './resolveStepForDispatch.ts';

let recorded: ContractEvent[];
beforeEach(() => {
  recorded = [];
  const recordContractEvent = (event: ContractEvent) => `${recorded.push(event)}`;
  onTestFinished(provide(contractLedger, { recordContractEvent }));
});

function useConformance(conformance: Partial<PlanConformance>): void {
  onTestFinished(provide(planConformance, conformance as PlanConformance));
}

const steps = [
  { id: 'a', title: 'Find bids', toolName: 'search' },
  { id: 'b', title: '', toolName: 'mcp_c1_send_mail', riskLevel: 'high', approvalRequired: true },
];

test('the compiled steps are marked one by one', () => {
  expect(createCompiledPlanTracker([])).toBeUndefined();
  const tracker = createCompiledPlanTracker(steps)!;
  const given = [
    tracker.setStatus(0, 'done'),
    tracker.setStatus(1.5, 'done'),
    tracker.setStatus(-1, 'done'),
    tracker.setStatus(2, 'done'),
    tracker.setStatus(1, 'failed'),
  ];
  expect(given).toEqual([true, false, false, false, false]);
  expect(tracker.statusLines()).toEqual(['1. [done] Find bids', '2. [pending] send mail']);
  tracker.restoreStatuses([
    { stepId: 'b', status: 'skip' },
    { stepId: 'z', status: 'done' },
    { stepId: 'a' },
  ]);
  expect(tracker.snapshot().map(({ status }) => status)).toEqual(['done', 'skip']);
});

test.each([
  ['confident', 'b', { stepId: 'b', approvalRequired: true, riskLevel: 'high', correlation: 'confident' }],
  ['ambiguous', undefined, undefined],
  ['repeat', 'gone', undefined],
] as const)('a call that is %s serves %s', (status, stepId, step) => {
  const seen: string[] = [];
  const correlate: RunCorrelator['correlate'] = ({ toolName }) => {
    seen.push(toolName);
    return { status, ...(stepId && { stepId }) };
  };
  useConformance({ createRunCorrelator: () => ({ correlate }), collectRunCalls: () => [{ tool: 'search' }] });
  const proposed = { steps, priorEvents: [], proposedTool: 'mcp_c1_send_mail' };
  expect(resolveStepForDispatch(proposed)).toEqual(step);
  expect(seen).toEqual(['search', 'mcp_c1_send_mail']);
});

test('without anything that compares, no step is found', () =>
  expect(resolveStepForDispatch({ steps, priorEvents: [], proposedTool: 'search' })).toBeUndefined());

test('an undeclared action is recorded once, and told to the model where that is switched on', () => {
  useConformance({
    checkConformance: () => ({
      deviations: [
        { kind: 'undeclared_external_action', tool: 'pay' },
        { kind: 'required_action_missing', tool: 'x' },
      ],
    }),
  });
  const alreadyReported = new Set<string>();
  const observe = (injectEnabled: boolean) =>
    observeDivergence({
      workspaceId: 'w',
      steps,
      events: [{ type: 'status', message: '' }],
      sideEffectOf: () => undefined,
      alreadyReported,
      injectEnabled,
    });
  expect(observe(false)).toBeUndefined();
  expect(observe(true)).toBeUndefined();
  expect(recorded).toMatchObject([{ toolName: 'pay', mode: 'log_only', detail: { injected: false } }]);
  alreadyReported.clear();
  expect(observe(true)).toContain('the compiled plan did not declare: `pay`.');
});

test.each<[Partial<DeclaredDone>, string | undefined]>([
  [{}, 'declared_done_without_evidence'],
  [{ evidenceState: 'failed', traceShowsProducerRan: true }, undefined],
  [{ evidenceState: 'ambiguous' }, 'declared_done_ambiguous_attribution'],
  [{ evidenceState: 'observed', validation: 'invalid' }, 'declared_done_with_invalid_output'],
  [{ evidenceState: 'observed', validation: 'typed' }, undefined],
])('a step declared done with %o: %s', (declared, reasonCode) => {
  useConformance({ isInvalidOutput: (validation) => validation === 'invalid' });
  observeDeclaredDoneShadow({ workspaceId: 'w', stepId: 'a', ...declared });
  expect(recorded.map((event) => event.reasonCode)).toEqual(reasonCode ? [reasonCode] : []);
});
