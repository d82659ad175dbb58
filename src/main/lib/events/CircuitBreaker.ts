type CircuitState = 'closed' | 'open' | 'half-open';

/** Refuses calls after some failures in a row, and lets them through again after a pause. */
export class CircuitBreaker {
  readonly #threshold: number;
  readonly #halfOpenMs: number;
  #state: CircuitState = 'closed';
  #failures = 0;
  #openedAt = 0;

  constructor({ threshold = 3, halfOpenMs = 30_000 }: { threshold?: number; halfOpenMs?: number } = {}) {
    this.#threshold = threshold;
    this.#halfOpenMs = halfOpenMs;
  }

  /** Whether a call must be refused now. */
  isOpen(): boolean {
    return this.getState() === 'open';
  }

  getState(): CircuitState {
    if (this.#state === 'open' && Date.now() - this.#openedAt >= this.#halfOpenMs) this.#state = 'half-open';
    return this.#state;
  }

  recordSuccess(): void {
    this.#failures = 0;
    this.#state = 'closed';
  }

  /** The count stays until a success, so one failure after the pause opens the breaker again. */
  recordFailure(): void {
    this.#failures += 1;
    if (this.#failures < this.#threshold) return;
    this.#state = 'open';
    this.#openedAt = Date.now();
  }
}
