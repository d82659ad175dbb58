/*
 * Checks the sample arguments made from a tool's input schema, compared as the indented JSON text
 * that the function returns.
 */
import { expect, it } from 'vitest';
import { generateSampleArgs } from './wizardState.ts';

// 'integer' has no placeholder of its own and gets the empty string, as does a property that is no
// object.
it.each([
  [{}, {}],
  [{ properties: { odd: null } }, { odd: '' }],
  [
    {
      properties: {
        count: { type: 'number' },
        flag: { type: 'boolean' },
        items: { type: 'array' },
        n: { type: 'integer' },
      },
    },
    { count: 0, flag: false, items: [], n: '' },
  ],
])('makes sample arguments for %j', (schema, sample) => {
  expect(generateSampleArgs(schema)).toBe(JSON.stringify(sample, null, 2));
});
