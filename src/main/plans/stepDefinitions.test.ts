/*
 * Pins down how a catalog tool becomes a step definition, when its contract hash moves, and how a
 * field's shape is read from a zod validator or a JSON Schema. The `send` tool is the shared base:
 * one test compares its whole definition, and the hash table lays one change at a time over it.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { CatalogTool } from './context/toolCatalog.ts';
import { schemaOf, tool } from './plans.fixture.ts';
import { computeContractHash, definitionFromTool } from './stepDefinitions.ts';
import { readFieldShape } from './toolSchemas.ts';

const send = tool(
  'send',
  { to: 'string', 'apiKey?': 'string' },
  {
    sideEffects: 'external_send',
    reliability: 'non_idempotent',
    requiredInputSources: { to: 'user' },
    outputSchema: z.object({ ids: z.array(z.string()).optional() }),
    domain: 'mail',
  },
);

test('a definition says what the tool takes, gives and does', () => {
  expect(definitionFromTool(send)).toMatchObject({
    definitionId: 'tool:send',
    // Stored plans hold such hashes: another value here would show every one of them as drifted.
    contractHash: '4b9a8e231177b66a',
    capabilityTags: ['domain:mail'],
    inputs: [
      { name: 'to', required: true, sourcePolicy: 'user', sensitive: false, consequential: true },
      { name: 'apiKey', required: false, sensitive: true, consequential: false },
    ],
    outputs: [{ name: 'ids', cardinality: 'many' }],
    safety: { idempotent: false, reasonCodes: ['side_effects:external_send', 'reliability:non_idempotent'] },
    schemaConfidence: 'unknown',
  });
  // With no reliability declared, `idempotent` is left out; it does not fall back to true or
  // false.
  expect(definitionFromTool(tool('plain')).safety).toEqual({ reasonCodes: [] });
});

test.each<[string, Partial<CatalogTool>, boolean]>([
  ['another description', { description: 'Sends.' }, false],
  ['the same output as a JSON Schema', { outputSchema: schemaOf({ ids: 'array' }) }, false],
  ['a required input', { inputSchema: schemaOf({ to: 'string', apiKey: 'string' }) }, true],
  ['another type', { inputSchema: schemaOf({ to: 'array', 'apiKey?': 'string' }) }, true],
  ['a further output', { outputSchema: schemaOf({ ids: 'array', at: 'string' }) }, true],
  ['another side effect', { sideEffects: 'external_write' }, true],
])('the hash after %s', (_, change, changes) => {
  // The spread swaps whole top-level keys, so a row must give its schema in full: the one for a
  // required input repeats `to` and differs from the base only in `apiKey` losing its `?`.
  expect(computeContractHash({ ...send, ...change }) !== computeContractHash(send)).toBe(changes);
});

test.each([
  [z.object({ a: z.array(z.string()).nullable().optional() }), 'array'],
  [z.object({ a: z.int().default(1) }), 'number'],
  [z.object({ a: z.url() }), 'string'],
  [z.object({ a: z.enum(['x']) }), 'unknown'],
  [z.array(z.string()), 'unknown'],
  [{ properties: { a: { type: ['integer', 'null'] } } }, 'number'],
  [{ properties: { a: true } }, 'unknown'],
  [undefined, 'unknown'],
])('shape %# is read from either form of schema', (schema, shape) => {
  // Wrappers come off first, so a nullable optional array is still an `array`. A list of types is
  // judged by its first entry, which makes `['integer', 'null']` a `number`. An enum has no plain
  // shape and a top-level array has no fields, so both end as `unknown`.
  expect(readFieldShape(schema, 'a')).toBe(shape);
});
