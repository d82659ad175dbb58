import { createLogger } from '#main/log/index.ts';

const log = createLogger('run-observation');

/** An observation never fails the run that it observes: what goes wrong is logged, and `fallback` answered. */
export function nonFatal<Result, Fallback>(
  { warning, fallback, ...details }: { warning: string; fallback: Fallback; [detail: string]: unknown },
  observe: () => Result,
): Result | Fallback {
  try {
    return observe();
  } catch (err) {
    log.warn({ err, ...details }, warning);
    return fallback;
  }
}
