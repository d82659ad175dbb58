/** The MCP client library's code of a request that was not answered in time. */
const REQUEST_TIMEOUT = -32001;

/** A failure that only the owner can end. Trying again would ask them the same question once more. */
export class NeedsOwnerError extends Error {}

/**
 * A server that did not start told why in its own words. They are for the owner to read: what happened is told by
 * the cause, since "not found" may mean anything there.
 */
export class ServerWordsError extends Error {}

const behindItsWords = (error: unknown): unknown => (error instanceof ServerWordsError ? error.cause : error);

export function errorText(outer: unknown): string {
  const error = behindItsWords(outer);
  if (error instanceof Error) return error.message || error.name;
  if (typeof error === 'object' && error !== null && 'message' in error) return String(error.message);
  return String(error);
}

export function isTimeout(outer: unknown): boolean {
  const error = behindItsWords(outer);
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  return code === REQUEST_TIMEOUT || /timeout|timed out/i.test(errorText(error));
}

/** Whether the owner has to sign in again. The kind of the error decides, or else its words. */
export function needsReauth(error: unknown): boolean {
  if (
    typeof error === 'object' &&
    error !== null &&
    'name' in error &&
    error.name === 'ReauthRequiredError'
  ) {
    return true;
  }
  return /ReauthRequiredError|re-authorization/i.test(errorText(error));
}
