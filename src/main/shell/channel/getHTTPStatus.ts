/**
 * Turns tRPC error codes into HTTP status numbers; a code that is not in the table counts as 500,
 * like an internal error.
 */
const statuses = new Map([
  ['PARSE_ERROR', 400],
  ['BAD_REQUEST', 400],
  ['UNAUTHORIZED', 401],
  ['FORBIDDEN', 403],
  ['NOT_FOUND', 404],
  ['METHOD_NOT_SUPPORTED', 405],
  ['TIMEOUT', 408],
  ['CONFLICT', 409],
  ['PRECONDITION_FAILED', 412],
  ['PAYLOAD_TOO_LARGE', 413],
  ['UNPROCESSABLE_CONTENT', 422],
  ['TOO_MANY_REQUESTS', 429],
  ['CLIENT_CLOSED_REQUEST', 499],
  ['INTERNAL_SERVER_ERROR', 500],
]);

export function getHTTPStatus(code: string): number {
  return statuses.get(code) ?? 500;
}
