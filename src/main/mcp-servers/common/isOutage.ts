import { NoAnswerError } from './askService.ts';

const NO_ANSWER = new Set(['TimeoutError', 'AbortError']);

/** Whether a provider is to blame: it did not answer, or answered that something is wrong with itself. */
export function isOutage(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const status: unknown = 'status' in error ? error.status : undefined;
  return (
    error instanceof NoAnswerError ||
    NO_ANSWER.has(error.name) ||
    (typeof status === 'number' && status >= 500) ||
    isOutage(error.cause)
  );
}
