import { createLogger } from '#main/log/index.ts';

const log = createLogger('browser-session');

export const LEASE_WAIT_MS = 120_000;
export const LEASE_IDLE_MS = 90_000;

export interface LeaseHolder {
  /** A run, a chat, or "adhoc". */
  id: string;
  /** Tells others who has the browser. */
  label: string;
}

interface Waiter {
  holder: LeaseHolder;
  settle(granted: boolean): void;
}

/** Lends one browser to one holder at a time, first come first served. */
export class Lease {
  holder: LeaseHolder | null = null;
  private readonly connectionId: string;
  private readonly isAtWork: () => boolean;
  private readonly waiters = new Set<Waiter>();
  private idleTimer: NodeJS.Timeout | undefined;

  /** A holder that waits for the person, or for a replay, is not idle. */
  constructor(connectionId: string, isAtWork: () => boolean) {
    this.connectionId = connectionId;
    this.isAtWork = isAtWork;
  }

  async acquire(holder: LeaseHolder, waitMs: number, signal?: AbortSignal): Promise<boolean> {
    if (signal?.aborted) return false;
    if (!this.holder || this.holder.id === holder.id) {
      this.grant(holder);
      return true;
    }
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const giveUp = () => waiter.settle(false);
    const timer = setTimeout(giveUp, waitMs).unref();
    const waiter: Waiter = {
      holder,
      settle: (granted) => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', giveUp);
        this.waiters.delete(waiter);
        resolve(granted);
      },
    };
    signal?.addEventListener('abort', giveUp);
    this.waiters.add(waiter);
    return promise;
  }

  /** Without an id, whoever holds it. */
  release(holderId?: string): void {
    if (holderId !== undefined && this.holder?.id !== holderId) return;
    clearTimeout(this.idleTimer);
    this.holder = null;
    const [next] = this.waiters;
    if (!next) return;
    this.grant(next.holder);
    // Its other calls would wait for a lease that it has.
    this.settleWaiters(next.holder.id, true);
  }

  settleWaiters(holderId: string, granted: boolean): void {
    for (const waiter of this.waiters) if (waiter.holder.id === holderId) waiter.settle(granted);
  }

  private grant(holder: LeaseHolder): void {
    this.holder = holder;
    clearTimeout(this.idleTimer);
    this.idleTimer = setTimeout(() => {
      if (this.isAtWork()) return this.grant(holder);
      log.info({ connectionId: this.connectionId, holder: holder.id }, 'Browser lease released after idle');
      this.release();
    }, LEASE_IDLE_MS).unref();
  }
}
