/*
 * Runs propagateWiring over small plans, one row for each reason to fill, correct or leave a wire,
 * and then checks the report that compares the binder's wires with the engine's. The tools in the
 * shared catalog differ in schema confidence, shape and side effect, so that a row turns on one of
 * these. Beyond its own expectation, each row also checks that the given plan is untouched and
 * that a second pass finds nothing more to change.
 */
import { expect, test } from 'vitest';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import {
  call,
  catalogWith,
  filter,
  judgment,
  observed,
  planOf,
  schemaOf,
  search,
  tool,
  wires,
} from '../plans.fixture.ts';
import { propagateWiring } from './propagateWiring.ts';
import { compareBinderWiring, wiringParityDecision } from './wiringParity.ts';

/**
 * The tool guessed has a fitting list but only an inferred schema, and counter has the right name
 * but the wrong shape, so neither may fill the items of a filter. The tool lists offers two
 * arrays, which makes a tie.
 */
const availableTools = catalogWith(
  tool(
    'contact',
    {},
    { outputSchema: schemaOf({ id: 'string', to: 'string', text: 'string', messageId: 'string' }) },
  ),
  tool('guessed', {}, { schemaConfidence: 'inferred', outputSchema: schemaOf({ items: 'array' }) }),
  tool('counter', {}, { outputSchema: schemaOf({ items: 'number' }) }),
  tool('lists', {}, { outputSchema: schemaOf({ rows: 'array', hits: 'array' }) }),
  tool('erase', { id: 'string' }, { sideEffects: 'destructive' }),
);
const unwired = (rest: Partial<PhysicalStep> = {}) => ({ ...call('f', 'filter_unseen', 'query'), ...rest });
/**
 * No tool is given, so there are no required inputs to fill and only the correction of the wire is
 * tested.
 */
const reads = (wire: string) => judgment('j', { inputSources: wires(wire) });
/**
 * Spread beneath each expectation, so a list that a row does not mention has to be empty.
 */
const NOTHING = { wired: [], repaired: [], ambiguous: [], unreachable: [] };

// The rows with an empty expectation are wires that must stay as they are: two aliases tie, a
// recipient accepts no alias, an output key counts as a field of its step, and observations cannot
// disprove the name of a list.
test.each<[string, PhysicalStep[], object]>([
  [
    'one producer',
    [search('a'), unwired(), search('later')],
    { wired: [{ field: 'items', fromStepId: 'a', fromField: 'hits' }] },
  ],
  [
    'two producers',
    [search('a'), search('b'), unwired()],
    { ambiguous: [{ field: 'items', candidates: ['a', 'b'] }] },
  ],
  [
    'a prerequisite',
    [search('a'), search('b'), unwired({ dependsOn: ['a'] })],
    { wired: [{ fromStepId: 'a' }] },
  ],
  ['two lists of one step', [call('a', 'lists'), unwired()], { ambiguous: [{ candidates: ['a'] }] }],
  [
    'the main one of two lists',
    [{ ...call('a', 'lists'), outputKey: 'hits' }, unwired()],
    { wired: [{ fromField: 'hits' }] },
  ],
  [
    'a guess and a wrong shape',
    [call('a', 'guessed'), call('b', 'counter'), unwired()],
    { unreachable: [{ field: 'items' }] },
  ],
  [
    'a recipient',
    [call('a', 'contact'), call('s', 'gmail_send')],
    { ambiguous: [{ field: 'to', candidates: ['a'] }], wired: [{ field: 'body', fromField: 'text' }] },
  ],
  ['what is to be destroyed', [call('a', 'contact'), call('e', 'erase')], { ambiguous: [{ field: 'id' }] }],
  [
    'what an agent writes',
    [call('a', 'contact'), judgment('j', { toolName: 'gmail_send' })],
    { unreachable: [{ field: 'to' }, { field: 'body' }] },
  ],
  [
    'another spelling',
    [call('a', 'contact'), reads('a.message_id>x')],
    { repaired: [{ correctedFromField: 'messageId' }] },
  ],
  [
    'an alias',
    [search('a'), reads('a.results>x')],
    { repaired: [{ badFromField: 'results', correctedFromField: 'hits' }] },
  ],
  ['two aliases', [call('a', 'lists'), reads('a.results>x')], {}],
  ['an alias into a recipient', [call('a', 'contact'), reads('a.content>to')], {}],
  ['an output key', [{ ...search('a'), outputKey: 'results' }, reads('a.results>x')], {}],
  [
    'an observed field',
    [call('seen', 'gmail_search'), reads('seen.url>x')],
    { repaired: [{ correctedFromField: 'link' }] },
  ],
  ['the list of observed records', [call('seen', 'gmail_search'), reads('seen.results>x')], {}],
])('wiring with %s', (_, steps, expected) => {
  const plan = planOf(steps);
  const before = structuredClone(plan);
  const options = { observations: observed({ seen: ['link', 'items'] }) };
  const result = propagateWiring(plan, availableTools, options);
  expect(result).toMatchObject({ ...NOTHING, ...expected });
  expect(plan).toEqual(before);
  // Callers can tell by identity whether anything changed, so a copy with equal content would be
  // wrong here.
  expect(result.plan === plan).toBe(result.wired.length + result.repaired.length === 0);
  // The second pass must return the very plan it was given, which shows that wires added or
  // corrected by the first are accepted as they are.
  expect(propagateWiring(result.plan, availableTools, options).plan).toBe(result.plan);
});

test('the comparison counts what the engine would do differently', () => {
  // The unwired filter could be filled from a, the wire from a.results should name hits, and no
  // earlier step offers the id that erase needs. Only the second of these touches an existing
  // wire.
  const plan = planOf([search('a'), unwired(), filter('a.results'), call('e', 'erase')]);
  expect(wiringParityDecision(compareBinderWiring({ plan, availableTools })).detail).toBe(
    'wiring parity: 3 difference(s) across 4 step(s) — contradicted_wire=1, fillable_gap=1, unreachable_gap=1 (1 would change an existing wire)',
  );
});
