/*
 * Exercises the pipeline that follows binding, mostly on whole plans sent through compile and once
 * on reconcileDependencies alone. Fixture steps and catalogs go in; the assertions read the pinned
 * definitions, the order and suppression of errors, and the repairs or questions that come out.
 * Several expectations depend on the position of an error in the list, so the order in which the
 * pipeline gathers errors is part of what is tested.
 */
import { assert, describe, expect, test } from 'vitest';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { deriveCompileVerdict, makeError } from '../compileErrors.ts';
import {
  call,
  catalogWith,
  contextOf,
  judgment,
  planOf,
  recordPipeline,
  schemaOf,
  tool,
  wires,
} from '../plans.fixture.ts';
import { reconcileDependencies, runPostBindPipeline, type PostBindInput } from './postBindPipeline.ts';
import { wiringParityDecision } from './wiringParity.ts';

function compile(steps: PhysicalStep[], rest: Partial<PostBindInput> = {}) {
  // If a test passes availableTools as undefined, the default still gives the invariant context a
  // catalog, while spreading rest last hands undefined to the pipeline itself. The invariants then
  // run as usual, but pinning, repair and comparison are off.
  const { availableTools = catalogWith() } = rest;
  const result = runPostBindPipeline({
    steps,
    buildPlan: planOf,
    invariantContext: (plan) => contextOf(plan.steps, { availableTools }),
    availableTools,
    ...rest,
  });
  // Fails the test when the plan did not parse, and narrows the result so that callers can read
  // the plan from it.
  assert(result.ok);
  return result;
}

test('a sound plan comes out pinned and clean, and the given steps stay as they were', () => {
  const steps = recordPipeline();
  const { physicalPlan, errors, wiringParity } = compile(steps, { compareWiring: true });
  // The fixture is built a second time for this, because comparing the steps with themselves would
  // hide a change made in place.
  expect(steps).toEqual(recordPipeline());
  expect(deriveCompileVerdict(errors)).toBe('clean');
  expect(physicalPlan.steps[2]).toMatchObject({
    dependsOn: ['a', 'b'],
    definitionRef: { definitionId: 'tool:merge_records' },
  });
  expect(wiringParity && wiringParityDecision(wiringParity).detail).toBe(
    'wiring parity: binder wiring matched the engine across 11 step(s); 3 judgment-step input(s) excluded as run-time filled',
  );
});

test('dependencies are joined with the wires and ordered; those that cannot hold are reported and kept', () => {
  const { steps, errors } = reconcileDependencies([
    judgment('a', { dependsOn: [] }),
    judgment('b'),
    judgment('c', { dependsOn: ['gone', 'd', 'b', 'c'], inputSources: wires('a.x>y', 'gone.x>y', '.x>y') }),
    judgment('d'),
  ]);
  // An empty list is dropped from the step, not kept as an empty array.
  expect(steps[0]).not.toHaveProperty('dependsOn');
  // Known ids are sorted by index, a to d being 0 to 3. The unknown one ranks as 4, the number of
  // steps, and so comes last.
  expect(steps[2]?.dependsOn).toEqual(['a', 'b', 'c', 'd', 'gone']);
  // The errors follow the order before sorting: declared ids first (gone, d, b, c), then the wired
  // a. Only b and a stand earlier than c, so three of the five are reported.
  expect(errors.map(({ message }) => message)).toEqual([
    'Step c depends on "gone", which is not a step in this plan.',
    'Step c (index 2) depends on "d" at index 3 — a dependency must resolve to an earlier step.',
    'Step c (index 2) depends on itself — a dependency must resolve to an earlier step.',
  ]);
});

// Pins with a stage prefix survive as they came. Others are worked out anew, except in the last
// row, where the catalog lacks the tool, no definition is found and the old pin stays.
test.each([
  ['rfp-proposal:review:v1', undefined, 'rfp-proposal:review:v1'],
  ['rfp-conversation:answer:v1', undefined, 'rfp-conversation:answer:v1'],
  ['tool:old', undefined, 'builtin:judgment'],
  ['tool:old', 'gmail_send', 'tool:mcp_c1_gmail_send'],
  ['tool:old', 'gone', 'tool:old'],
])('a step pinned to %s with the tool %s is then pinned to %s', (definitionId, toolName, expected) => {
  const step = judgment('j', {
    toolName,
    definitionRef: { definitionId, version: '1.0.0', contractHash: 'x' },
  });
  expect(compile([step]).physicalPlan.steps[0]?.definitionRef?.definitionId).toBe(expected);
});

test('without a catalog nothing is pinned or compared', () => {
  const result = compile([judgment('j')], { availableTools: undefined, compareWiring: true });
  // The comparison was asked for, yet the key itself must be absent, not merely undefined.
  expect(result).not.toHaveProperty('wiringParity');
  expect(result.physicalPlan.steps[0]).not.toHaveProperty('definitionRef');
});

test('a plan that does not parse ends with the errors found before', () => {
  const result = runPostBindPipeline({
    steps: [{ ...call('s', 'gone'), dependsOn: ['x'] }],
    // A plan of nothing but steps is refused by the schema, so the run ends before the invariants
    // and reports the prior error ahead of the one about the dependency.
    buildPlan: (steps) => ({ steps }),
    invariantContext: () => contextOf([]),
    priorErrors: [makeError('compile_llm_failed', 'No.')],
  });
  expect(result).toMatchObject({
    ok: false,
    errors: [{ code: 'compile_llm_failed' }, { code: 'dependency_unresolved' }],
  });
});

test('a missing tool explains the inputs of its own step, never a breach of policy, and blocks only a call', () => {
  const priorErrors = [
    makeError('required_input_unwired', 'a', { stepId: 's' }),
    makeError('side_effect_policy_violation', 'b', { stepId: 's' }),
    makeError('required_input_unwired', 'c', { stepId: 'other' }),
  ];
  const { errors, suppressedCount } = compile([call('s', 'gone')], { priorErrors });
  // The three prior errors come first and the unresolved tool is fourth, at index 3. It explains
  // only the unwired input of its own step: the policy error is not derivative, and the last prior
  // error belongs to another step.
  expect(errors.map(({ suppressedBy }) => suppressedBy)).toEqual([
    errors[3]?.errorId,
    undefined,
    undefined,
    undefined,
  ]);
  expect(suppressedCount).toBe(1);
  // Leaves out the prior errors, so that the verdict rests on the missing tool alone.
  expect(deriveCompileVerdict(errors.slice(3))).toBe('blocked');
  expect(deriveCompileVerdict(compile([judgment('j', { toolName: 'gone' })]).errors)).toBe('with_warnings');
});

describe('a wire whose ends do not fit', () => {
  // Wires the value of step a into a string field of step b. Repairs and questions are returned as
  // one list, so a row also proves that there is a single answer and not one of each kind.
  function climb(
    field: string,
    outputs: Record<string, string>,
    actionType: 'transform' | 'loop' = 'transform',
  ) {
    const availableTools = catalogWith(
      tool('give', {}, { outputSchema: schemaOf(outputs) }),
      tool('take', { [field]: 'string' }),
    );
    const steps = [call('a', 'give'), call('b', 'take', actionType, {}, `a.value>${field}`)];
    const { repairs, repairQuestions } = compile(steps, { availableTools });
    return [...repairs, ...repairQuestions];
  }

  // The rows go down the ladder. A consequential field gets a question even though a field of the
  // same name fits. One alias of the right shape is rebound, since href as an array drops out; two
  // that fit lead to a question; with none, the number is converted to text.
  test.each([
    [
      'to',
      { value: 'array', to: 'string' },
      { id: 'consequential_field_mapping', target: { operationId: 'b', field: 'to' } },
    ],
    ['link', { value: 'number', URL: 'string', href: 'array' }, { action: 'rebind_field', rebindTo: 'URL' }],
    [
      'link',
      { value: 'number', url: 'string', href: 'string' },
      { id: 'ambiguous_field_alias', prompt: expect.stringContaining('(url, href)') },
    ],
    ['link', { value: 'number' }, { action: 'insert_adapter', adapter: 'to_text' }],
  ])('into %s from %o', (field, outputs, answer) => expect(climb(field, outputs)).toMatchObject([answer]));

  test('gets no answer when another error explains it, or when converting would lose something', () => {
    // Same wire as in the last row above, but the loop action type brings another error on the
    // step, so no adapter is offered.
    expect(climb('link', { value: 'number' }, 'loop')).toEqual([]);
    const availableTools = catalogWith(tool('count', { n: 'number' }));
    const steps = [call('a', 'merge_records'), call('b', 'count', 'transform', {}, 'a.results>n')];
    // A list cannot become a number without loss. The error must still be there, so that the empty
    // repairs are not taken for a wire that fits.
    expect(compile(steps, { availableTools })).toMatchObject({
      errors: [{ field: 'n' }],
      repairs: [],
      repairQuestions: [],
    });
  });
});
