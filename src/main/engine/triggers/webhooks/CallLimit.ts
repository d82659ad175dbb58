const RATE_LIMIT_WINDOW_MS = 60_000;
const RATE_LIMIT_MAX = 10;

/** How often a hook may be called. Calls that were refused do not count, or strangers could shut out its caller. */
export class CallLimit {
  readonly #calls = new Map<string, number[]>();

  /** False when the hook has had its share of the last minute. */
  take(hookId: string): boolean {
    const now = performance.now();
    const recent = (this.#calls.get(hookId) ?? []).filter((at) => now - at < RATE_LIMIT_WINDOW_MS);
    const isAllowed = recent.length < RATE_LIMIT_MAX;
    this.#calls.set(hookId, isAllowed ? [...recent, now] : recent);
    return isAllowed;
  }
}
