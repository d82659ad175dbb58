/*
 * Checks the wording for two known system codes, for an unlisted code that brings its own message,
 * and for a failure that is no error at all.
 */
import { expect, test } from 'vitest';
import { mapCallbackBindError } from './callbackBindError.ts';

/**
 * Node's system errors carry `code` as an extra property, which is what the mapper switches on.
 */
const systemError = (code: string, message = code) => Object.assign(new Error(message), { code });

test.each([
  { error: systemError('EACCES'), port: 80, message: 'could not bind to port 80 due to local permission' },
  {
    error: systemError('EADDRNOTAVAIL'),
    port: 0,
    message: 'could not bind to a local callback port because localhost is unavailable',
  },
  {
    error: systemError('EMFILE', 'too many files'),
    port: 0,
    message: 'a local callback port: too many files',
  },
  { error: undefined, port: 7, message: 'OAuth callback server failed to start on port 7.' },
])('$message', ({ error, port, message }) => {
  expect(mapCallbackBindError(error, port).message).toContain(message);
});
