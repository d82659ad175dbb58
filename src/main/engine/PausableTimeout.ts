/** A deadline that stands still while the owner is asked. Time limits of runs and steps are made of it. */
export class PausableTimeout {
  readonly #onTimeout: () => void;
  #remaining: number;
  #startedAt = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(onTimeout: () => void, ms: number) {
    this.#onTimeout = onTimeout;
    this.#remaining = ms;
    this.resume();
  }

  pause(): void {
    if (!this.#timer) return;
    this.#remaining = this.remainingMs;
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  resume(): void {
    if (this.#timer || this.#remaining < 0) return;
    this.#startedAt = performance.now();
    this.#timer = setTimeout(this.#onTimeout, this.#remaining);
  }

  /** Ends it for good. */
  clear(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#remaining = -1;
  }

  /** -1 once it is cleared. */
  get remainingMs(): number {
    if (!this.#timer) return this.#remaining;
    return Math.max(0, this.#remaining - (performance.now() - this.#startedAt));
  }
}
