/*
 * Checks that an event survives the way through JSON and that the union turns away a type and
 * payload that do not belong together.
 */
import { expect, test } from 'vitest';
import { AuthoringEventSchema } from './authoringEvent.ts';

const envelope = { sessionId: 's', eventId: 'e', sequence: 0, ts: '2026-01-01T00:00:00.000Z' };

test('an event whose values are partly missing can be read back from its stored JSON', () => {
  const written = AuthoringEventSchema.parse({
    ...envelope,
    type: 'compile_step_awaiting_review',
    payload: {
      compileSessionId: 'c',
      stepId: 'fetch',
      attemptNumber: 1,
      workflowRunId: null,
      outputHash: null,
      reactTurns: [{ toolCalls: [{ name: 'list_entities', args: undefined, result: '[]' }] }],
    },
  });
  // `JSON.stringify` drops the undefined `args`, and `toEqual` takes an absent key and an
  // undefined one as equal.
  expect(AuthoringEventSchema.parse(JSON.parse(JSON.stringify(written)))).toEqual(written);
});

test.each([
  ['an unknown type', { type: 'compile_finished', payload: {} }],
  ['the payload of another type', { type: 'compile_question_raised', payload: { summary: 'done' } }],
  ['no payload', { type: 'promoted' }],
])('an event with %s is refused', (_name, fields) => {
  // The envelope is valid by itself, so the refusal must come from the type or the payload.
  expect(AuthoringEventSchema.safeParse({ ...envelope, ...fields }).success).toBe(false);
});
