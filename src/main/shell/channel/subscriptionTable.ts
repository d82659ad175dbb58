import type { RequestId } from '#shared/procedureChannel.ts';

export interface SubscriptionKey {
  contentsId: number;
  routingId: number;
  requestId: RequestId;
}

/** The live subscriptions of the windows. */
export interface SubscriptionTable {
  /** Runs a subscription until it ends or is ended. One under the same key is ended first. */
  run(key: SubscriptionKey, subscription: (controller: AbortController) => Promise<void>): Promise<void>;
  /** Ends every subscription whose key has these values. */
  end(which: Partial<SubscriptionKey>): void;
}

export function createSubscriptionTable(): SubscriptionTable {
  const live = new Set<{ key: SubscriptionKey; controller: AbortController }>();

  function end({ contentsId, routingId, requestId }: Partial<SubscriptionKey>) {
    for (const entry of live) {
      if (contentsId !== undefined && entry.key.contentsId !== contentsId) continue;
      if (routingId !== undefined && entry.key.routingId !== routingId) continue;
      if (requestId !== undefined && entry.key.requestId !== requestId) continue;
      live.delete(entry);
      entry.controller.abort();
    }
  }

  return {
    async run(key, subscription) {
      end(key);
      const entry = { key, controller: new AbortController() };
      live.add(entry);
      try {
        await subscription(entry.controller);
      } finally {
        live.delete(entry);
      }
    },
    end,
  };
}
