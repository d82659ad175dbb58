import { createLogger } from '#main/log/index.ts';

/** What the account service allows one owner. */
const CONCURRENT_CALLS = 8;

/** The service counts a call a moment longer than we do. */
export const PROXY_SLOT_RELEASE_DELAY_MS = 250;
/** Longer than any model answers. */
export const PROXY_SLOT_MAX_HOLD_MS = 15 * 60_000;

interface Waiter {
  grant: (release: () => void) => void;
  signal?: AbortSignal;
  onAbort: () => void;
}

export interface ProxyCallSlotsOptions {
  /** How many calls may run at once; asked at every check. */
  limit: () => number;
  releaseDelayMs?: number;
  maxHoldMs?: number;
  /** A slot was taken back because its holder never returned it. */
  onAbandoned?: () => void;
}

/** Limits how many calls run at once. Callers beyond the limit wait in the order in which they came. */
export class ProxyCallSlots {
  private active = 0;
  private readonly waiting: Waiter[] = [];
  private readonly options: Required<ProxyCallSlotsOptions>;

  constructor({
    limit,
    releaseDelayMs = PROXY_SLOT_RELEASE_DELAY_MS,
    maxHoldMs = PROXY_SLOT_MAX_HOLD_MS,
    onAbandoned = () => {},
  }: ProxyCallSlotsOptions) {
    this.options = { limit, releaseDelayMs, maxHoldMs, onAbandoned };
  }

  get stats(): { active: number; waiting: number; limit: number } {
    return { active: this.active, waiting: this.waiting.length, limit: this.currentLimit() };
  }

  /** Resolves with what gives the slot back; rejects with the signal's reason when it aborts first. */
  acquire(signal?: AbortSignal): Promise<() => void> {
    return new Promise((grant, reject) => {
      if (signal?.aborted) return reject(signal.reason);
      if (this.waiting.length === 0 && this.active < this.currentLimit()) return grant(this.takeSlot());
      const waiter: Waiter = {
        grant,
        signal,
        onAbort: () => {
          this.waiting.splice(this.waiting.indexOf(waiter), 1);
          reject(signal?.reason);
        },
      };
      signal?.addEventListener('abort', waiter.onAbort, { once: true });
      this.waiting.push(waiter);
    });
  }

  private currentLimit(): number {
    const limit = Math.floor(this.options.limit());
    return limit >= 1 ? limit : 1;
  }

  private takeSlot(): () => void {
    const { releaseDelayMs, maxHoldMs, onAbandoned } = this.options;
    let isHeld = true;
    const giveBack = (delayMs: number) => {
      if (!isHeld) return;
      isHeld = false;
      clearTimeout(backstop);
      if (delayMs > 0) setTimeout(() => this.freeSlot(), delayMs).unref();
      else this.freeSlot();
    };
    const backstop = setTimeout(() => {
      onAbandoned();
      giveBack(0);
    }, maxHoldMs).unref();
    this.active++;
    return () => giveBack(releaseDelayMs);
  }

  private freeSlot(): void {
    this.active--;
    while (this.active < this.currentLimit()) {
      const next = this.waiting.shift();
      if (!next) return;
      next.signal?.removeEventListener('abort', next.onAbort);
      next.grant(this.takeSlot());
    }
  }
}

const log = createLogger('managed-proxy');

/** Shared by every call on the owner's account. */
export const managedCallSlots = new ProxyCallSlots({
  limit: () => CONCURRENT_CALLS,
  onAbandoned: () => log.warn('A model call never gave its slot back; it was taken back'),
});
