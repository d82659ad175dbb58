/*
 * Checks which properties of a tool's schema become form fields, which patches of stored arguments
 * are refused and with what message, and how step cards come out of incomplete compiled steps. The
 * patch cases share one schema and one set of stored arguments, and go through a helper that
 * builds the patched arguments and then asserts the change.
 */
import { expect, test } from 'vitest';
import { validateLiteral, type ConfigurationField } from '#shared/schemas/stepConfiguration.ts';
import { fromCompiledPlan } from './stepCards.ts';
import { assertToolArgsChange, describeLiteralFields, patchedToolArgs } from './toolLiterals.ts';

const text = { type: 'string' };
/**
 * Mixes plain properties with ones the first test expects to be left out: an object two levels
 * deep, keys that look like credentials, a pattern, a numeric enum and a list.
 */
const fields = describeLiteralFields({
  type: 'object',
  required: ['max_hits'],
  properties: {
    max_hits: { type: 'integer', minimum: 1 },
    order: { ...text, enum: ['new', 'old'], title: 'Order' },
    filter: {
      type: 'object',
      properties: { state: text, deep: { type: 'object', properties: { no: text } } },
    },
    api_key: text,
    accessToken: text,
    code: { ...text, pattern: '^x' },
    level: { type: 'number', enum: [1, 2] },
    tags: { type: 'array' },
  },
});
/**
 * Holds an api_key, which the form does not offer, so that a patch that lost it would show.
 */
const stored = { max_hits: 5, api_key: 'k', filter: { state: 'WA' } };

function patch(
  changes: Record<string, unknown>,
  unset: string[] = [],
  from: Record<string, unknown> = stored,
) {
  const patched = patchedToolArgs(from, fields, changes, unset);
  assertToolArgsChange(from, patched, fields);
  return patched;
}

test('only plain inputs are offered, and a patch leaves the others alone', () => {
  expect(fields.map(({ key }) => key)).toEqual(['max_hits', 'order', 'filter.state']);
  // Unsetting the only member of `filter` is expected to remove the object too.
  expect(patch({ order: 'new' }, ['filter.state'])).toEqual({ max_hits: 5, api_key: 'k', order: 'new' });
  // Fails if the patch changes the nested stored object in place.
  expect(stored.filter).toEqual({ state: 'WA' });
  // The patch itself is valid here; it is refused because the result lacks max_hits.
  expect(() => patch({ order: 'new' }, [], {})).toThrow('max hits is required');
});

// The "__proto__" row goes through JSON.parse because that makes an own key, whereas an object
// literal would set the prototype.
test.each<[Record<string, unknown>, string, string[]?]>([
  [{ max_hits: 0 }, 'max hits must be at least 1'],
  [{ max_hits: 2.5 }, 'max hits must be a valid integer'],
  [{ order: 'best' }, 'Choose a valid Order'],
  [{ api_key: 'mine' }, 'Field api_key is bound'],
  [{ filter: null }, 'Field filter is bound'],
  [{ filter: JSON.parse('{"__proto__": {"x": 1}}') }, 'Invalid field name'],
  [{ 'filter.state': 'OR' }, 'Invalid field name'],
  [{}, 'Field max_hits cannot be unset', ['max_hits']],
  [{}, 'Field api_key cannot be unset', ['api_key']],
])('%j is refused: %s', (changes, message, unset) => {
  expect(() => patch(changes, unset)).toThrow(message);
});

test('blank lines are no success criteria', () => {
  const field: ConfigurationField = { key: 'g', label: 'Guidance', type: 'string_list', required: false };
  const twenty = Array.from({ length: 20 }, () => 'done');
  // Twenty entries and a blank one pass while twenty-one real ones fail, so blanks do not count
  // towards the limit.
  expect(validateLiteral([...twenty, ' '], field)).toBeUndefined();
  expect(validateLiteral([...twenty, 'more'], field)).toMatch(/^Use at most 20/);
  // A missing value is refused even though the field is not required.
  expect(validateLiteral(undefined, field)).toBe('Guidance must be a list of text');
});

test('odd steps still make cards', () => {
  const wire = { fromStepId: 'a', fromField: 'x', toField: 'y' };
  const steps = [
    { id: 'c', inputSources: [wire, { fromStepId: 'a' }], dependsOn: ['b', 'a', 7], toolName: 'mcp_7_list' },
    { goal: 'Send', state: 'blocked', successCriteria: ['sent|delivered', {}] },
    { toolName: 'mcp__list', successCriteria: [{}], staticInputs: ['x'] },
  ];
  const [wired, checked, bare] = fromCompiledPlan({ steps });
  // The wire's source and the listed steps merge without repeats, and the number 7 and the wire
  // without fields are dropped.
  expect(wired).toMatchObject({ dependsOn: ['a', 'b'], detail: { inputSources: [wire], connectionId: '7' } });
  expect(checked).toMatchObject({
    status: 'needs_fix',
    detail: { completionChecks: [{ label: 'Delivery reported' }, { label: 'Compiler completion check' }] },
  });
  // Without an id the key comes from the index, 2, while the label counts from one.
  expect([bare?.key, bare?.label, bare?.detail]).toEqual(['phys_2', 'Step 3', undefined]);
});
