import { isRecord } from '../isRecord.ts';
import { isFatal, isRecoverable, isTransient } from './failureRules.ts';
import { extractRetryAfter, extractStatusCode } from './retryHints.ts';

const DEFAULT_RETRY_AFTER_MS = 2000;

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

function toText(thrown: unknown): string {
  if (isRecord(thrown) && typeof thrown.message === 'string') return thrown.message;
  try {
    return String(thrown);
  } catch {
    return 'Unknown error';
  }
}
