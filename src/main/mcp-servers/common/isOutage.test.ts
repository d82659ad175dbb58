/*
 * Checks isOutage with errors that are the provider's fault and others that are the caller's. The
 * first two rows show it only in their cause, so they fail unless the chain of causes is followed.
 */
import { expect, test } from 'vitest';
import { NoAnswerError } from './askService.ts';
import { isOutage } from './isOutage.ts';

const aborted = new DOMException('The operation was aborted.', 'AbortError');

test.each([
  ['a client that waited in vain', new Error('The operation was aborted.', { cause: aborted }), true],
  ['a write without an answer', new Error('Nobody knows', { cause: new NoAnswerError(aborted) }), true],
  ['a fault of the provider', Object.assign(new Error('Backend Error'), { status: 503 }), true],
  ['a question that it refuses', Object.assign(new Error('Not found'), { status: 404 }), false],
  ['a mistake in the call', new TypeError('Invalid input'), false],
])('knows whether the provider is to blame for %s', (_what, error, outage) => {
  expect(isOutage(error)).toBe(outage);
});
