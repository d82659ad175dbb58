/*
 * Checks that a constant must carry a value, and how stored parameters without a kind are given
 * one. On a schedule a usable default turns into a fixed value; otherwise the parameter stays a
 * prompt.
 */
import { expect, test } from 'vitest';
import { normalizeParamsForTrigger, PlaybookParamSchema } from './playbookParam.ts';

const schedule = { type: 'schedule', enabled: true };

// False and 0 are real values, so the schema must test for undefined, not for falsiness. A default
// does not stand in for the value.
test.each([
  ['false', { value: false }, undefined],
  ['0', { value: 0 }, undefined],
  ['only a default', { defaultValue: 'EU' }, 'Parameter "region" is a constant but carries no value.'],
  ['no name either', { name: '' }, 'Parameter "p1" is a constant but carries no value.'],
])('a constant with %s', (_name, fields, message) => {
  const param = { kind: 'constant', id: 'p1', name: 'region', type: 'text', label: 'Region', ...fields };
  const issue = PlaybookParamSchema.safeParse(param).error?.issues[0];
  // Compares only the start of the message, up to the length of the expected text.
  expect(issue?.message.slice(0, message?.length)).toBe(message);
  expect(issue?.path).toEqual(message && ['value']);
});

// An empty string and a list are not usable values, so those defaults stay in place and the
// parameter is reported by name.
test.each([
  [0, { kind: 'constant', value: 0, origin: 'stated' }, []],
  [false, { kind: 'constant', value: false, origin: 'stated' }, []],
  ['', { kind: 'prompt', defaultValue: '' }, ['region']],
  [['EU'], { kind: 'prompt', defaultValue: ['EU'] }, ['region']],
])('on a schedule the default %j becomes %o', (defaultValue, fields, unconvertible) => {
  const stored = { id: 'p1', name: 'region', defaultValue };
  expect(normalizeParamsForTrigger([stored], schedule)).toEqual({
    params: [{ id: 'p1', name: 'region', ...fields }],
    unconvertible,
  });
  // The stored record must come through unchanged, since normalizing returns copies.
  expect(stored).toEqual({ id: 'p1', name: 'region', defaultValue });
});

test('an optional question, and any question while someone is there, stays a question', () => {
  const optional = { id: 'p1', required: false };
  expect(normalizeParamsForTrigger([optional], schedule)).toEqual({
    params: [{ ...optional, kind: 'prompt' }],
    unconvertible: [],
  });
  // With the trigger disabled, even a usable default remains a mere suggestion.
  const withDefault = { id: 'p2', defaultValue: 'EU' };
  expect(normalizeParamsForTrigger([withDefault], { ...schedule, enabled: false })).toEqual({
    params: [{ ...withDefault, kind: 'prompt' }],
    unconvertible: [],
  });
});
