/*
 * Checks what is learnt about tool outputs in two ways: from the words of a description, and from
 * the keys of outputs that were really seen. Both table-driven tests call the pure extractors; the
 * other two go through the database and read the rows back. Within those two the order of the
 * calls matters, as each expectation builds on the row the calls before it left.
 */
import { expect, test } from 'vitest';
import { getDb, mcpToolInferredSchema, mcpToolObservedShape } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addConnection } from '../../bridge/connectionRows.fixture.ts';
import { extractInferredSchema } from './extractInferredSchema.ts';
import { loadInferredSchemasForConnection, runInferenceInBackground } from './inferredSchemas.ts';
import {
  extractTopLevelKeys,
  PROMOTION_THRESHOLD,
  recordObservedShapeForConnection,
} from './observedShapes.ts';

useTestDatabase();

/**
 * At 31 characters a word is too long to pass as a name or as a type: in the `Returns:` case it
 * vanishes as a field of its own, and `due` stays but without a type.
 */
const LONG = 'x'.repeat(31);

// Each case gives a title, the description, the expected source and the fields as `name:type`, or
// just `name` without a type. In the first, the array and the broken block are passed over for the
// object, and the key with spaces is dropped. In the third, `the id` is no name, and the blank
// line after `agency` ends the list before `later`.
test.each([
  [
    'the first example that is an object',
    'Lists.\n```json\n[{"no": 1}]\n```\n```\nnot json\n```\n```json\n{"id": 1, "tags": [], "not a name": 1, "at": null}\n```',
    'examples',
    ['id:number', 'tags:array', 'at:null'],
  ],
  [
    'a line that lists what is returned',
    `Finds bids.\nReturns: id, title: string; ${LONG}, due: ${LONG}, and more`,
    'return_hint',
    ['id', 'title:string', 'due'],
  ],
  [
    'a list under a heading',
    'Finds bids.\n\n**Returned fields:**\n\nFor each bid:\n- the id\n- `id` (string): unique\n- total: number\n* agency\n\n- later',
    'description',
    ['id:string', 'total:number', 'agency'],
  ],
  [
    'nothing in prose',
    'Returns: the list, or an error.\nReturns the file. Be careful:\n- do not',
    'none',
    [],
  ],
  ['nothing in nothing', undefined, 'none', []],
])('reads from a description %s', (_name, description, source, fields) => {
  const result = extractInferredSchema('tool', description);
  expect(result.source).toBe(source);
  expect(result.confidence).toBe(fields.length > 0 ? 'inferred' : 'unknown');
  expect((result.schema?.fields ?? []).map(({ name, type }) => (type ? `${name}:${type}` : name))).toEqual(
    fields,
  );
});

test('what a description says is kept until it changes', () => {
  addConnection('c', { transport: 'builtin', integrationId: 'x' });
  const tool = { name: 'find', inputSchema: { type: 'object' as const }, description: 'Returns: id, title' };
  const row = () => getDb().select().from(mcpToolInferredSchema).get();
  // The schema of `own` has one key, which is enough to count as declared, so only `find` gets a
  // row.
  runInferenceInBackground('c', [tool, { ...tool, name: 'own', outputSchema: { type: 'object' } }]);
  expect([...loadInferredSchemasForConnection('c')]).toEqual([
    [
      'find',
      {
        fields: [{ name: 'id' }, { name: 'title' }],
        descriptionHash: expect.stringMatching(/^[\da-f]{16}$/),
      },
    ],
  ]);
  // The marker shows whether the next run writes: a rewrite would replace it with a fresh
  // timestamp. A trailing newline alone must not count as a change.
  getDb().update(mcpToolInferredSchema).set({ extractedAt: 'before' }).run();
  runInferenceInBackground('c', [{ ...tool, description: `${tool.description}\n` }]);
  expect(row()?.extractedAt).toBe('before');
  // Losing its fields overwrites the row with a null schema instead of deleting it, and the loader
  // then leaves it out.
  runInferenceInBackground('c', [{ ...tool, description: 'Finds it' }]);
  expect(row()).toMatchObject({ confidence: 'unknown', inferredSchema: null, source: 'none' });
  expect(loadInferredSchemasForConnection('c').size).toBe(0);
  expect(() => runInferenceInBackground('gone', [tool])).not.toThrow();
});

const block = (value: unknown) => ({ type: 'text', text: JSON.stringify(value) });

// Only the first block or record counts, and keys keep their own order. Text that isn't JSON gives
// none, while a block without a text string is taken as a plain record, hence `type` and `data`
// for the image.
test.each([
  [{ b: 1, a: 2 }, ['b', 'a']],
  [[block({ id: 1 }), block({ other: 1 })], ['id']],
  [[block([{ id: 1 }, { other: 1 }])], ['id']],
  [[{ type: 'text', text: 'Found 3' }], []],
  [[{ type: 'image', data: '' }], ['type', 'data']],
  [['text'], []],
  [[], []],
  [null, []],
])('takes from the output %j the keys %j', (output, keys) => {
  expect(extractTopLevelKeys(output)).toEqual(keys);
});

test('a shape counts once it was seen often enough in a row', () => {
  addConnection('c', { transport: 'builtin', integrationId: 'x' });
  const see = (output: unknown, description = 'Finds') => {
    recordObservedShapeForConnection('c', 'find', description, output);
    return getDb().select().from(mcpToolObservedShape).all().at(-1);
  };
  // Keys are stored sorted, so `b, a` here and `a, b` below are the same shape.
  expect(see({ b: 1, a: 1 })).toMatchObject({
    workspaceId: 'default',
    lastKeysJson: ['a', 'b'],
    consecutiveCount: 1,
  });
  // Brings the count to one below the threshold: with 3 the loop runs once, for a count of 2. The
  // empty output that follows has no keys and leaves the row untouched, so it doesn't break the
  // run.
  for (let i = 2; i < PROMOTION_THRESHOLD; i++) see({ a: 1, b: 1 });
  expect(see([])?.promotedToInferred).toBe(false);
  expect(see({ a: 1, b: 1 })).toMatchObject({
    consecutiveCount: PROMOTION_THRESHOLD,
    promotedToInferred: true,
  });
  // Other keys start again at 1 and take the promotion back.
  expect(see({ a: 1 })).toMatchObject({
    lastKeysJson: ['a'],
    consecutiveCount: 1,
    promotedToInferred: false,
  });
  // A changed description has another hash and so a row of its own.
  see({ a: 1 }, 'Finds more');
  expect(getDb().select().from(mcpToolObservedShape).all()).toHaveLength(2);
  expect(() => recordObservedShapeForConnection('gone', 'find', '', { a: 1 })).not.toThrow();
});
