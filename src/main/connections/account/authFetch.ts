import type { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { authServiceUrl } from './accountSettings.ts';

const REQUEST_TIMEOUT_MS = 30_000;

const log = createLogger('account-service');

/** Why the account service did not do what was asked, in words for the owner. */
export class AccountServiceError extends Error {
  override readonly name = 'AccountServiceError';
  /** The HTTP status, when there was an answer. */
  readonly status: number | undefined;

  constructor(message: string, { status, cause }: { status?: number; cause?: unknown } = {}) {
    super(message, { cause });
    this.status = status;
  }
}

export interface AuthFetchOptions {
  accessToken?: string | null;
  signal?: AbortSignal;
}

/** One POST to the account service. */
export async function authFetch(path: string, body: unknown, options?: AuthFetchOptions): Promise<Response> {
  return post(await authServiceUrl(), path, body, options);
}

function post(
  serviceUrl: string,
  path: string,
  body: unknown,
  { accessToken, signal }: AuthFetchOptions = {},
): Promise<Response> {
  const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  return fetch(serviceUrl + path, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
    },
    body: JSON.stringify(body),
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
}

/** The answer as `schema` reads it; every failure is a sentence for the owner. */
export async function authFetchJson<Answer>(
  path: string,
  body: unknown,
  schema: z.ZodType<Answer>,
  options: AuthFetchOptions = {},
): Promise<Answer> {
  // Outside the attempt: a service on this computer that does not start says so in words of its own.
  const serviceUrl = await authServiceUrl();
  let response: Response;
  try {
    response = await post(serviceUrl, path, body, options);
  } catch (error) {
    options.signal?.throwIfAborted();
    log.warn({ err: error, path }, 'The account service could not be reached');
    throw new AccountServiceError(
      "Can't reach the Tavrin service. Please check your internet connection and try again.",
      { cause: error },
    );
  }

  const { status } = response;
  const answer: unknown = await response.json().catch(() => null);
  if (!response.ok) {
    throw new AccountServiceError(
      errorText(answer) ??
        `The Tavrin service is temporarily unavailable (${status}). Please try again in a moment.`,
      { status },
    );
  }
  const parsed = schema.safeParse(answer);
  if (!parsed.success) {
    log.warn({ path, issues: parsed.error.issues }, 'The account service gave an unexpected answer');
    throw new AccountServiceError(
      'The Tavrin service returned an unexpected response. Please try again in a moment.',
      { status },
    );
  }
  return parsed.data;
}

function errorText(answer: unknown): string | null {
  const text = typeof answer === 'object' && answer !== null && 'error' in answer ? answer.error : null;
  return typeof text === 'string' && text ? text : null;
}
