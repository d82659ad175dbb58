/*
 * Pins down two sides of each input piece: the plain schema that a model is shown, and the looser
 * values that are still understood. A last test covers the wording of refusals.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { toolSchemaOf } from '../registry/toolSchemaOf.ts';
import {
  anyObject,
  choice,
  count,
  limits,
  number,
  oneOfOrNone,
  orNull,
  parseInput,
  requiredText,
  textOrEmpty,
  textsOrOne,
} from './parseInput.ts';

const text = { type: 'string' };
const texts = { type: 'array', items: text };
const size = { ...text, enum: ['s', 'l'] };

// For count, the text '2.5' is read as a number and rounded up to 3, while -1 counts as left out.
// An unreadable item is dropped from limits as long as one text remains.
test.each<[z.ZodType, shown: object, isRequired: boolean, given: unknown, meant: unknown]>([
  [requiredText, text, true, ' a ', 'a'],
  [textOrEmpty, text, false, null, ''],
  [number, { type: 'number' }, true, '2.5', 2.5],
  [count, { type: 'number' }, false, '2.5', 3],
  [count, { type: 'number' }, false, -1, undefined],
  [textsOrOne, texts, true, 'a', ['a']],
  [textsOrOne, texts, true, ['a', 5], ['a', '5']],
  [limits, texts, true, ['a', {}], ['a']],
  [anyObject, { type: 'object' }, true, { a: null }, { a: null }],
  [orNull(anyObject), { type: 'object' }, false, null, undefined],
  [choice(['s', 'l'], 's'), size, false, null, 's'],
  [oneOfOrNone(['s', 'l']), size, false, 'huge', undefined],
])(
  '%#: a model is shown the plain form, and understood beyond it',
  (piece, shown, isRequired, given, meant) => {
    expect(toolSchemaOf(z.object({ piece }))).toEqual({
      type: 'object',
      properties: { piece: shown },
      ...(isRequired && { required: ['piece'] }),
    });
    // toEqual treats an undefined key as absent, so a row that expects undefined still fails if an
    // error comes back.
    expect(parseInput(piece, given)).toEqual({ data: meant });
  },
);

test('what cannot be meant is refused by its name', () => {
  // The blank title is empty once trimmed. The text 'none' yields no list items, so it reaches the
  // array check unchanged and is refused. Both messages start in lower case, so no colon follows
  // the field's name.
  const input = { title: ' ', tools: 'none' };
  expect(parseInput(z.object({ title: requiredText, tools: limits }), input).error).toBe(
    'title is required; tools must be a list of texts',
  );
});
