import { errorText, isTimeout, needsReauth } from './errorFacts.ts';

/** Stored with a connection that failed. */
export type ConnectionErrorCode =
  | 'unknown_integration'
  | 'pkce_mismatch'
  | 'auth_expired'
  | 'command_not_found'
  | 'timeout'
  | 'connection_refused'
  | 'generic';

/** Whether trying again can help: not without the owner's sign-in, not at all, or maybe. */
export type RestoreErrorClass = 'auth' | 'permanent' | 'transient';

export function classifyConnectionError(error: unknown): ConnectionErrorCode {
  const says = saidBy(error);
  if (says('unknown integration')) return 'unknown_integration';
  if (says('pkce') && says('code_verifier')) return 'pkce_mismatch';
  if (
    needsReauth(error) ||
    says('unauthorized', 'http 401', 'http 403', 'invalid oauth error response', 'token expired') ||
    says('invalid token')
  ) {
    return 'auth_expired';
  }
  if (says('enoent', 'is not installed or not on your path')) return 'command_not_found';
  if (isTimeout(error)) return 'timeout';
  if (says('econnrefused', 'connection refused')) return 'connection_refused';
  return 'generic';
}

export function classifyRestoreError(error: unknown): RestoreErrorClass {
  const says = saidBy(error);
  if (
    needsReauth(error) ||
    says('client id mismatch', 'http 401', 'http 403', 'unauthorized', 'invalid oauth', 'token expired') ||
    says('invalid token', 'dynamic registration')
  ) {
    return 'auth';
  }
  return says('enoent', 'eacces', 'permission denied', 'not installed', 'not found on path')
    ? 'permanent'
    : 'transient';
}

/** How loudly the log tells that a connection failed: what only the owner can bring is told on their screen. */
export const failureLevel = (error: unknown): 'debug' | 'warn' =>
  classifyRestoreError(error) === 'permanent' ? 'debug' : 'warn';

function saidBy(error: unknown) {
  const text = errorText(error).toLowerCase();
  return (...parts: string[]): boolean => parts.some((part) => text.includes(part));
}
