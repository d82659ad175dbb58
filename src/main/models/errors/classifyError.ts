import { isRecord } from '#shared/isRecord.ts';
import { extractRetryAfter, extractStatusCode } from './ModelCallError.ts';

const DEFAULT_RETRY_AFTER_MS = 2000;
const TRANSIENT_STATUSES = new Set([408, 425, 429, 500, 502, 503, 504, 520, 522, 524, 529]);
const RECOVERABLE_STATUSES = new Set([400, 401, 402, 403, 404, 405, 410, 413, 422, 429]);

const TRANSIENT_MESSAGE =
  /overloaded|rate.?limit|too many requests|(?:temporarily|service) unavailable|timed? ?out|socket hang up|fetch failed|connection (?:error|reset|closed)|^terminated$|\bE(?:TIMEDOUT|CONNRESET|CONNREFUSED|PIPE|AI_AGAIN)\b/i;

const RECOVERABLE_MESSAGE =
  /api.?key|unauthori[sz]ed|authenticat|re-?authori[sz]|reauthrequirederror|forbidden|permission denied|invalid (?:oauth|token|grant)|token (?:has )?expired|not configured|sign in|billing|credit balance|insufficient_quota|prompt is too long|maximum context length/i;

const FATAL_MESSAGE =
  /\bENOSPC\b|no space left|out of memory|database disk image is malformed|SQLITE_(?:CORRUPT|FULL|NOTADB)/i;

export type FailureClass = 'transient' | 'recoverable' | 'fatal' | 'step_failure';

/** A failed model or tool call with the verdict on whether to try again. */
export class ClassifiedError extends Error {
  override readonly name = 'ClassifiedError';
  readonly kind: FailureClass;
  readonly retryable: boolean;
  /** Milliseconds before the first retry. */
  readonly retryAfterMs: number | undefined;

  constructor(kind: FailureClass, message: string, options: { retryAfterMs?: number; cause?: unknown } = {}) {
    super(message, { cause: options.cause });
    this.kind = kind;
    this.retryable = kind === 'transient';
    this.retryAfterMs = options.retryAfterMs;
  }
}

/** `source` is "mcp" or "tool" for connections and tools; anything else counts as a model call. */
export function classifyError(err: unknown, source: string): ClassifiedError {
  if (err instanceof ClassifiedError) return err;
  const message = err instanceof Error ? err.message : toText(err);
  const classified = (kind: FailureClass, retryAfterMs?: number) =>
    new ClassifiedError(kind, message, { retryAfterMs, cause: err });
  const status = extractStatusCode(err);

  // Its message may say anything, and only the owner can put it right.
  if (err instanceof Error && err.name === 'ReauthRequiredError') return classified('recoverable');
  if (isTransient(status, message)) {
    return classified('transient', extractRetryAfter(err) ?? DEFAULT_RETRY_AFTER_MS);
  }
  if (isRecoverable(status, message)) return classified('recoverable');
  if (isFatal(message)) return classified('fatal');
  if (source === 'mcp' || source === 'tool') return classified('step_failure');
  return classified('transient', DEFAULT_RETRY_AFTER_MS);
}

/** Vendors refuse an empty account with the status of a rate limit, and waiting does not fill it. */
function isAccountUsedUp(message: string): boolean {
  return /billing|credit balance|insufficient_quota/i.test(message) && !/retry in/i.test(message);
}

/** One question is longer than the account may send in a minute, which comes with the same status too. */
export const asksTooMuchAtOnce = (message: string): boolean => /^request too large\b/i.test(message);

/** Worth retrying unchanged. */
function isTransient(statusCode: number | null, message: string): boolean {
  if (statusCode === null) return TRANSIENT_MESSAGE.test(message);
  return TRANSIENT_STATUSES.has(statusCode) && !isAccountUsedUp(message) && !asksTooMuchAtOnce(message);
}

/** Not worth retrying unchanged, but someone can act on it. */
function isRecoverable(statusCode: number | null, message: string): boolean {
  return statusCode === null ? RECOVERABLE_MESSAGE.test(message) : RECOVERABLE_STATUSES.has(statusCode);
}

/** Nothing can go on. */
function isFatal(message: string): boolean {
  return FATAL_MESSAGE.test(message);
}

function toText(thrown: unknown): string {
  if (isRecord(thrown) && typeof thrown.message === 'string') return thrown.message;
  try {
    return String(thrown);
  } catch {
    return 'Unknown error';
  }
}
