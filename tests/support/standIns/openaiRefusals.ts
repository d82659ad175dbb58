/*
 * Turns a kind of failure into the status, error body and headers with which OpenAI refuses a
 * request. The table supplies the usual values, and the caller may replace only the message.
 */
import type { Refusal } from './protocol.ts';
import type { FailureKind } from './script.ts';

interface Reason {
  status: number;
  type: string;
  code: string | null;
  param?: string;
  message: string;
}

/**
 * The type demands an entry for every FailureKind. rateLimited and outOfCredit share status 429,
 * so only type, code and message in the body tell them apart.
 */
const reasons: Record<FailureKind, Reason> = {
  invalidKey: {
    status: 401,
    type: 'invalid_request_error',
    code: 'invalid_api_key',
    message: 'Incorrect API key provided: sk-stand*in.',
  },
  rateLimited: {
    status: 429,
    type: 'requests',
    code: 'rate_limit_exceeded',
    message: 'Rate limit reached on requests per min (RPM): Limit 500, Used 500, Requested 1.',
  },
  overloaded: {
    status: 503,
    type: 'server_error',
    code: null,
    message: 'The engine is currently overloaded, please try again later.',
  },
  contextTooLong: {
    status: 400,
    type: 'invalid_request_error',
    code: 'context_length_exceeded',
    param: 'messages',
    message:
      "This model's maximum context length is 128000 tokens. However, your messages resulted in 130441 tokens. Please reduce the length of the messages.",
  },
  outOfCredit: {
    status: 429,
    type: 'insufficient_quota',
    code: 'insufficient_quota',
    message: 'You exceeded your current quota, please check your plan and billing details.',
  },
  unscripted: {
    status: 400,
    type: 'invalid_request_error',
    code: null,
    message: 'No reply is scripted for this request',
  },
};

export function refuseAsOpenai(kind: FailureKind, retryAfter: number, reason?: string): Refusal {
  // A reason without a param gets null here, so the body always has the key.
  const { status, type, code, param = null, ...usual } = reasons[kind];
  // An empty reason is kept, since only null or undefined brings back the usual message.
  const message = reason ?? usual.message;
  return {
    status,
    body: { error: { message, type, param, code } },
    ...(kind === 'rateLimited' && { headers: { 'retry-after': String(retryAfter) } }),
  };
}
