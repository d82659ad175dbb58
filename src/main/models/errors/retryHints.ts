import { isRecord } from '../isRecord.ts';

const MAX_RETRY_AFTER_MS = 10_000;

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
