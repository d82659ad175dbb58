/*
 * Tests the tracker, the lookup of a step for a call, the record of undeclared actions and the
 * check of steps declared done. The first three share a plan of two steps, and what the checks
 * record is read back through recordedEvents.
 */
import { expect, test } from 'vitest';
import { called, recordedEvents } from '#main/oversight/oversight.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createCompiledPlanTracker } from './createCompiledPlanTracker.ts';
import { observeDivergence } from './divergence.ts';
import { observeDeclaredDoneShadow, type DeclaredDone } from './compiledPlan.ts';
import { resolveStepForDispatch } from './resolveStepForDispatch.ts';

useTestDatabase();

/**
 * The second step has an empty title, so its label must come from the tool name.
 */
const steps = [
  { id: 'a', title: 'Find bids', toolName: 'search' },
  { id: 'b', title: '', toolName: 'mcp_c1_send_mail', riskLevel: 'high', approvalRequired: true },
];

test('the compiled steps are marked one by one', () => {
  expect(createCompiledPlanTracker([])).toBeUndefined();
  const tracker = createCompiledPlanTracker(steps)!;
  // Only the first call is valid. 1.5, -1 and 2 name no element of a plan of two steps, and
  // 'failed' is not a status of the tracker.
  const given = [
    tracker.setStatus(0, 'done'),
    tracker.setStatus(1.5, 'done'),
    tracker.setStatus(-1, 'done'),
    tracker.setStatus(2, 'done'),
    tracker.setStatus(1, 'failed'),
  ];
  expect(given).toEqual([true, false, false, false, false]);
  expect(tracker.statusLines()).toEqual(['1. [done] Find bids', '2. [pending] send mail']);
  // Step 'z' is not in the plan and 'a' comes without a status, so only 'b' changes and 'a' stays
  // done.
  tracker.restoreStatuses([
    { stepId: 'b', status: 'skip' },
    { stepId: 'z', status: 'done' },
    { stepId: 'a' },
  ]);
  expect(tracker.snapshot().map(({ status }) => status)).toEqual(['done', 'skip']);
});

test.each([
  [
    [],
    'mcp_c1_send_mail',
    { stepId: 'b', approvalRequired: true, riskLevel: 'high', correlation: 'confident' },
  ],
  [['search'], 'search', { stepId: 'a', approvalRequired: false, correlation: 'repeat' }],
  [[], 'post', undefined],
  [[], 'read', undefined],
])('after %j a call of %s serves %o', (earlier, proposedTool, step) => {
  // Both twins use 'post', so that name cannot settle which one is meant. 'read' is merely
  // allowed, and allowed tools play no part in the lookup.
  const twins = ['c', 'd'].map((id) => ({ id, title: '', toolName: 'post', allowedTools: ['read'] }));
  const priorEvents = earlier.flatMap((tool) => called(tool));
  expect(resolveStepForDispatch({ steps: [...steps, ...twins], priorEvents, proposedTool })).toEqual(step);
});

test('an undeclared action is recorded once, and told to the model where that is switched on', () => {
  // Shared by the observations below, as it would be between the calls of one turn.
  const alreadyReported = new Set<string>();
  const observe = (injectEnabled: boolean) =>
    observeDivergence({
      workspaceId: 'w',
      steps,
      events: [...called('pay'), ...called('pay')],
      sideEffectOf: () => 'financial',
      alreadyReported,
      injectEnabled,
    });
  expect(observe(false)).toBeUndefined();
  // Silent despite the injection, since the first observation has already put 'pay' in the set.
  expect(observe(true)).toBeUndefined();
  expect(recordedEvents()).toMatchObject([
    { toolName: 'pay', mode: 'log_only', detail: { injected: false } },
  ]);
  // With the set emptied, 'pay' is new again and the note is rendered.
  alreadyReported.clear();
  expect(observe(true)).toContain('the compiled plan did not declare: `pay`.');
});

// The first case has no state and counts as unobserved. In the second the tool ran in this turn,
// which outweighs the missing evidence.
test.each<[Partial<DeclaredDone>, string | undefined]>([
  [{}, 'declared_done_without_evidence'],
  [{ evidenceState: 'failed', traceShowsProducerRan: true }, undefined],
  [{ evidenceState: 'ambiguous' }, 'declared_done_ambiguous_attribution'],
  [{ evidenceState: 'observed', validation: 'invalid' }, 'declared_done_with_invalid_output'],
  [{ evidenceState: 'observed', validation: 'typed' }, undefined],
])('a step declared done with %o: %s', (declared, reasonCode) => {
  observeDeclaredDoneShadow({ workspaceId: 'w', stepId: 'a', ...declared });
  // Where no reason is expected, the empty list shows that nothing was recorded at all.
  expect(recordedEvents().map((event) => event.reasonCode)).toEqual(reasonCode ? [reasonCode] : []);
});
