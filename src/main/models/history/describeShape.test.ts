/*
 * Checks that describeShape tells the kind, size and field names of a value but not its contents,
 * and that ValueShapeSchema accepts each expected shape.
 */
import { expect, test } from 'vitest';
import { ValueShapeSchema } from '#shared/schemas/valueShape.ts';
import { describeShape } from './describeShape.ts';

/**
 * Sixty fields, f0 to f59 for a first of 0, which is ten more than a shape lists.
 */
const wide = (first: number) =>
  Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`f${first + at}`, at]));

test.each([
  [null, { type: 'null' }],
  [undefined, { type: 'undefined' }],
  [() => 1, { type: 'undefined' }],
  [10n ** 30n, { type: 'number' }],
  [
    { name: 'Ann', age: 1, tags: [], none: null },
    {
      type: 'object',
      fields: ['age', 'name', 'none', 'tags'],
      fieldTypes: { age: 'number', name: 'string', none: 'null', tags: 'array' },
    },
  ],
  [['secret', 2], { type: 'array', count: 2 }],
  [[{ b: 1 }, { a: 'x' }, [1]], { type: 'array', count: 3, itemFields: ['a', 'b'] }],
  [
    Array.from({ length: 500 }, () => ({ id: 1 })),
    { type: 'array', count: 500, itemFields: ['id'], truncated: true },
  ],
])('describes %s without its values', (value, shape) => {
  expect(describeShape(value)).toEqual(shape);
  // Parsing must give the shape back unchanged, so a field that the schema drops or alters fails
  // here.
  expect(ValueShapeSchema.parse(shape)).toEqual(shape);
});

test('wide records are cut, and say so', () => {
  expect(describeShape(wide(0))).toMatchObject({ truncated: true });
  expect(describeShape(wide(0)).fields).toHaveLength(50);
  expect(describeShape([wide(0)])).toMatchObject({ truncated: true });
  // Fields gathered from the items of a list stop at 50 as well.
  expect(describeShape([wide(0)]).itemFields).toHaveLength(50);
});
