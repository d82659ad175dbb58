import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';

const MAX_MESSAGE_CHARS = 1000;

/** Anything shorter is no secret, and would blot out parts of words. */
const MIN_SECRET_CHARS = 8;

/** Vendors quote the key that they refuse, with only its middle blotted out. */
const KEY_LIKE = /\b(?:sk|pk|rk)-[\w*-]{4,}|\bAIza[\w*-]{4,}|\bBearer\s+[\w.~+/=-]+/g;

const MAX_RETRY_AFTER_MS = 10_000;

/** The client libraries put the status before what they can't read. No vendor's own refusal is one. */
const PAGE = /^\s*(?:\d{3}\s+)?</;

/** A model vendor's failure in the vendor's own words, without anything secret that the call carried. */
export class ModelCallError extends Error {
  override readonly name = 'ModelCallError';
  readonly status: number | undefined;
  /** In seconds. */
  readonly retryAfter: number | undefined;
  /** Some of the answer had arrived, so there was a connection. */
  readonly midAnswer: boolean;
  /** Something on the way has answered with a page of its own. */
  readonly isIntercepted: boolean;
  /** The model that was asked, as the gateway notes it. */
  model: string | undefined;

  constructor(
    message: string,
    {
      status,
      retryAfter,
      midAnswer = false,
      isIntercepted = false,
    }: { status?: number; retryAfter?: number; midAnswer?: boolean; isIntercepted?: boolean } = {},
  ) {
    super(message);
    this.status = status;
    this.retryAfter = retryAfter;
    this.midAnswer = midAnswer;
    this.isIntercepted = isIntercepted;
  }
}

/** `secrets` are the key and the address of the call; the library's error, which may hold them, stays behind. */
export function toModelCallError(
  error: unknown,
  secrets: readonly string[],
  midAnswer = false,
): ModelCallError {
  if (error instanceof ModelCallError) return error;
  const own = error instanceof Error ? error.message : String(error);
  const body = isRecord(error) && error.error !== undefined ? error.error : parseJson(own);
  const status = extractStatusCode(error) ?? undefined;
  const said = sentenceIn(body) ?? own;
  const isPage = PAGE.test(said);
  const message = isPage ? `The AI provider answered with status ${status}.` : said;
  const retryAfterMs = extractRetryAfter(error);
  return new ModelCallError(withoutSecrets(message, secrets).slice(0, MAX_MESSAGE_CHARS), {
    // A vendor in trouble may send a page. One that refuses says so in its own form, so somebody else has answered.
    ...(isPage && Number(status) < 500 ? { isIntercepted: true } : { status }),
    midAnswer,
    retryAfter: retryAfterMs === null ? retryDelayIn(body) : retryAfterMs / 1000,
  });
}

export function extractStatusCode(err: unknown): number | null {
  if (!isRecord(err)) return null;
  const nested = isRecord(err.error) ? err.error.status : undefined;
  return [err.status, err.statusCode, nested].find((code) => typeof code === 'number') ?? null;
}

/** How long the service asks to wait, in milliseconds. A date counts as nothing asked. */
export function extractRetryAfter(err: unknown): number | null {
  if (!isRecord(err)) return null;
  const seconds = Number.parseInt(retryAfterHeader(err.headers), 10);
  if (!Number.isNaN(seconds)) return Math.min(seconds * 1000, MAX_RETRY_AFTER_MS);
  return typeof err.retryAfter === 'number' ? Math.min(err.retryAfter * 1000, MAX_RETRY_AFTER_MS) : null;
}

/** The client libraries keep headers in a `Headers` object, others in a plain one. */
function retryAfterHeader(headers: unknown): string {
  if (headers instanceof Headers) return headers.get('retry-after') ?? '';
  const value = isRecord(headers) ? headers['retry-after'] : undefined;
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** The vendors nest it differently: `error.error.message`, `error.message`, or `error` itself. */
function sentenceIn(body: unknown): string | undefined {
  if (typeof body === 'string') return body || undefined;
  if (!isRecord(body)) return undefined;
  return sentenceIn(body.error) ?? (typeof body.message === 'string' ? body.message : undefined);
}

/** Google names the wait in the body. */
function retryDelayIn(body: unknown): number | undefined {
  const details = isRecord(body) && isRecord(body.error) ? body.error.details : undefined;
  if (!Array.isArray(details)) return undefined;
  const delay = details.find((detail) => isRecord(detail) && typeof detail.retryDelay === 'string') as
    | { retryDelay: string }
    | undefined;
  const seconds = Number.parseFloat(delay?.retryDelay ?? '');
  return Number.isNaN(seconds) ? undefined : seconds;
}

function withoutSecrets(text: string, secrets: readonly string[]): string {
  return secrets
    .filter((secret) => secret.length >= MIN_SECRET_CHARS)
    .reduce((clean, secret) => clean.replaceAll(secret, '[removed]'), text)
    .replace(KEY_LIKE, '[removed]');
}
