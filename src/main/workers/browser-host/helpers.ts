/** The library adds a log of the call below it, which may repeat what was typed. */
export const firstLine = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).split('\n', 1)[0] ?? '';

/** The main process takes these lines into its log. */
export function log(message: string, error?: unknown): void {
  process.stderr.write(`[browser-host] ${message}${error === undefined ? '' : `: ${firstLine(error)}`}\n`);
}

/** A page that is busy, or shows a dialog, answers nothing, and the library would wait for ever. */
export async function within<Value, Fallback>(
  ms: number,
  work: Promise<Value>,
  fallback: Fallback,
): Promise<Value | Fallback> {
  const late = Promise.withResolvers<Fallback>();
  const timer = setTimeout(() => late.resolve(fallback), ms);
  try {
    return await Promise.race([work.catch(() => fallback), late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
