/*
 * Pins down, row by row, how the arguments that a model writes are judged and repaired against a
 * tool's JSON schema. The first table expects the exact fault text from checkToolArgs, or
 * undefined for a call that may go ahead. The second expects the value that coerceToolArgs takes
 * crooked arguments for. Both tables draw on mail and search, so a change to one of these two
 * schemas touches rows in both.
 */
import { expect, test } from 'vitest';
import { checkToolArgs } from './checkToolArgs.ts';
import { coerceToolArgs } from './coerceToolArgs.ts';

/**
 * count is required but has a default, so leaving it out or sending null is no fault. A null is
 * kept for messageId, whose type allows it, and dropped for count.
 */
const mail = {
  type: 'object',
  properties: {
    to: { type: 'string' },
    subject: { type: 'string' },
    messageId: { type: ['string', 'null'] },
    count: { type: 'integer', default: 5 },
  },
  required: ['to', 'subject', 'count'],
};
/**
 * labels sets additionalProperties to true, so an unknown size passes there; the criteria leave it
 * unset, and an unknown operator in one is a fault.
 */
const search = {
  properties: {
    params: {
      type: 'object',
      properties: {
        criteria: {
          type: 'array',
          items: {
            type: 'object',
            properties: { field: { enum: ['Balance', 'DueDate'] }, value: {}, on: { format: 'date' } },
            required: ['field'],
          },
        },
      },
    },
    labels: { type: 'object', properties: { colour: { type: 'string' } }, additionalProperties: true },
  },
};
/**
 * The shape of at is reached through $ref and then a nullable anyOf, and an unknown y must still
 * be found in there. With neither id nor at given, the fault names the first branch.
 */
const either = {
  properties: { id: { type: 'string' }, at: { $ref: '#/$defs/place' } },
  anyOf: [{ required: ['id'] }, { required: ['at'] }],
  $defs: { place: { anyOf: [{ type: 'object', properties: { x: { type: 'number' } } }, { type: 'null' }] } },
};
const addressed = { properties: { to: { type: 'array', items: { type: 'string' } } } };
const letter = { to: 'a@b.example', subject: 'Hi' };

test.each<[object, Record<string, unknown>, string | undefined]>([
  [mail, letter, undefined],
  [mail, { ...letter, messageId: null, count: null }, undefined],
  [
    mail,
    { ...letter, bcc: 'books@b.example' },
    'There is no argument "bcc": known are to, subject, messageId, count.',
  ],
  [mail, { to: null, count: 1.5 }, '"to" is missing. "subject" is missing. "count" must be a whole number.'],
  [{ ...mail, additionalProperties: {} }, { ...letter, bcc: 'books@b.example' }, undefined],
  [{ type: 'object' }, { anything: 1 }, undefined],
  [{ type: 'object', properties: {} }, { path: '/' }, 'There is no argument "path": it takes none.'],
  [search, { params: { criteria: [{ field: 'Balance', value: 0 }] }, labels: { size: 1 } }, undefined],
  [search, { criteria: [] }, '"criteria" belongs inside "params".'],
  [
    search,
    { params: { criteria: [{ field: 'Total', operator: '>' }, { on: 'May 3' }] } },
    '"params.criteria[0].field" must be one of Balance, DueDate. There is no argument "params.criteria[0].operator": known are field, value, on. "params.criteria[1].field" is missing. "params.criteria[1].on" must be a date, as YYYY-MM-DD.',
  ],
  [either, { at: { x: 1 } }, undefined],
  [either, { at: { x: 1, y: 2 } }, 'There is no argument "at.y": known are x.'],
  [either, { at: { x: 'far' } }, '"at.x" must be a number.'],
  [either, {}, '"id" is missing.'],
  [{ properties: { to: { type: 'string', minLength: 1 } } }, { to: ' ' }, '"to" must not be empty.'],
])('%j with %j', (schema, args, fault) => {
  // The whole text is compared, so the order of the sentences counts too: missing arguments come
  // before the wrong count.
  expect(checkToolArgs(schema as Record<string, unknown>, args)).toBe(fault);
});

// recipient becomes to while that is the one gap; with title unknown as well, two names face two
// gaps and nothing is renamed. A text with a comma is not wrapped into a list, as it may hold two
// addresses.
test.each<[object, Record<string, unknown>, Record<string, unknown>]>([
  [mail, { recipient: 'a@b.example', subject: 'Hi' }, letter],
  [mail, { recipient: ['a@b.example'], subject: 'Hi' }, { recipient: ['a@b.example'], subject: 'Hi' }],
  [mail, { recipient: 'a@b.example', title: 'Hi' }, { recipient: 'a@b.example', title: 'Hi' }],
  [mail, { ...letter, message_id: null, count: null }, { ...letter, messageId: null }],
  [
    search,
    { params: { criteria: [{ field: 'Balance', on: '' }] } },
    { params: { criteria: [{ field: 'Balance' }] } },
  ],
  [
    search,
    { params: '{"criteria":[{"name":"Balance","value":0}]}' },
    { params: { criteria: [{ field: 'Balance', value: 0 }] } },
  ],
  [
    search,
    { criteria: { field: 'Balance', value: 0 } },
    { params: { criteria: [{ field: 'Balance', value: 0 }] } },
  ],
  [search, { params: {}, colour: 'red' }, { params: {}, labels: { colour: 'red' } }],
  [mail, { ...letter, count: '12' }, { ...letter, count: 12 }],
  [addressed, { to: 'a@b.example' }, { to: ['a@b.example'] }],
  [addressed, { to: '```json\n["a@b.example"]\n```' }, { to: ['a@b.example'] }],
  [addressed, { to: 'a@b.example, c@d.example' }, { to: 'a@b.example, c@d.example' }],
])('%j takes %j as %j', (schema, given, meant) => {
  expect(coerceToolArgs(given, schema as Record<string, unknown>).value).toEqual(meant);
});
