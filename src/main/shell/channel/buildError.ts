import { TRPC_ERROR_CODES_BY_KEY } from '@trpc/server/rpc';
import { TRPCError as ProcedureError } from '@trpc/server';
import type { ProcedureErrorRecord } from '#shared/procedureChannel.ts';
import { ownerMessage, PLAIN_MESSAGE } from './ownerMessage.ts';
import { safeSerialize } from './safeSerialize.ts';

const INTERNAL_ERROR = -32603;

/** What the window learns about a failed request. */
export function buildError(err: unknown, path: string): ProcedureErrorRecord {
  const failure = raisedFailure(err);
  if (!(failure instanceof ProcedureError)) {
    const data = { code: 'INTERNAL_SERVER_ERROR', httpStatus: 500, path } as const;
    return { message: ownerMessage(failure), code: INTERNAL_ERROR, data };
  }
  const { code } = failure;
  const invalidInput = inputFailure(failure);
  const cause = invalidInput ?? safeSerialize(failure.cause);
  return {
    message: invalidInput?.message ?? (failure.message === code ? PLAIN_MESSAGE : ownerMessage(failure)),
    code: TRPC_ERROR_CODES_BY_KEY[code] ?? INTERNAL_ERROR,
    data: { code, httpStatus: getHTTPStatus(code), path, ...(cause === undefined ? {} : { cause }) },
  };
}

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

function getHTTPStatus(code: string): number {
  return statuses.get(code) ?? 500;
}

/** A failure as the procedure raised it: the router wraps whatever is no procedure error in one. */
export function raisedFailure(err: unknown): unknown {
  const isWrapper =
    err instanceof ProcedureError &&
    err.code === 'INTERNAL_SERVER_ERROR' &&
    err.cause?.message === err.message;
  return isWrapper ? err.cause : err;
}

/** The first thing wrong with an input, in the schema's words, instead of the validator's whole report. */
function inputFailure(failure: ProcedureError): { message: string; issues: unknown } | undefined {
  const { cause } = failure;
  if (failure.code !== 'BAD_REQUEST' || !cause || cause.message !== failure.message) return undefined;
  if (!('issues' in cause) || !Array.isArray(cause.issues)) return undefined;
  const first: unknown = cause.issues[0];
  if (typeof first !== 'object' || first === null || !('message' in first)) return undefined;
  return typeof first.message === 'string'
    ? { message: first.message, issues: safeSerialize(cause.issues) }
    : undefined;
}
