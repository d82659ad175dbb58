/*
 * Runs thrown values of many shapes through classifyError and checks the verdict, the wait before
 * a retry and the message. A status outranks the wording, and the source decides only when neither
 * settles the case.
 */
import { expect, test } from 'vitest';
import { ClassifiedError, classifyError } from './classifyError.ts';

const error = (message: string, members: object = {}) => Object.assign(new Error(message), members);

// A wait of 30 seconds is capped at 10,000 ms, and a wait of 0 is kept rather than replaced by the
// default. A date can't be read as a number, so the default of 2000 applies. The 12s in the
// billing message only keeps that error transient; its length is not read.
test.each([
  [error('Busy', { status: 529 }), 'model', 'transient', 2000],
  [error('Wait', { status: 429, headers: { 'retry-after': '30' } }), 'model', 'transient', 10_000],
  [error('Wait', { status: 429, headers: new Headers({ 'Retry-After': '3' }) }), 'mcp', 'transient', 3000],
  [error('Wait', { statusCode: 503, headers: { 'retry-after': '0' } }), 'model', 'transient', 0],
  [
    error('Wait', { status: 503, headers: { 'retry-after': 'Wed, 21 Oct 2026 07:28:00 GMT' } }),
    'model',
    'transient',
    2000,
  ],
  [error('Wait', { error: { status: 502 }, retryAfter: 2 }), 'tool', 'transient', 2000],
  [error('connect ECONNREFUSED 127.0.0.1:1'), 'mcp', 'transient', 2000],
  [error('insufficient_quota', { status: 429 }), 'model', 'recoverable', undefined],
  [error('Check your billing details. Please retry in 12s.', { status: 429 }), 'model', 'transient', 2000],
  [error('The request timed out', { status: 401 }), 'tool', 'recoverable', undefined],
  [error('OpenAI API key not configured.'), 'model', 'recoverable', undefined],
  [error('Request timed out', { name: 'ReauthRequiredError' }), 'mcp', 'recoverable', undefined],
  [error('write ENOSPC: no space left on device'), 'tool', 'fatal', undefined],
  [error('Invoice 503 not found'), 'tool', 'step_failure', undefined],
  ['odd', 'tool', 'step_failure', undefined],
  ['odd', 'chat', 'transient', 2000],
  [null, 'mcp', 'step_failure', undefined],
  [Object.create(null), 'mcp', 'step_failure', undefined],
])('%s of a %s call is %s', (thrown, source, kind, retryAfterMs) => {
  const classified = classifyError(thrown, source);
  expect(classified).toBeInstanceOf(ClassifiedError);
  expect(classified).toMatchObject({ kind, retryable: kind === 'transient' });
  expect(classified.retryAfterMs).toBe(retryAfterMs);
  if (thrown instanceof Error) expect(classified.message).toBe(thrown.message);
  // A verdict passes through as the same object, even when the second call names another source.
  expect(classifyError(classified, 'tool')).toBe(classified);
});
