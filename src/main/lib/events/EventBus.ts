import { AsyncLocalStorage } from 'node:async_hooks';
import { createLogger } from '#main/log/index.ts';
import type { DomainEvent, DomainEventType } from './domainEvents.ts';

const log = createLogger('event-bus');

type Handler<T extends DomainEventType = DomainEventType> = (event: DomainEvent<T>) => void;

/**
 * Calls every handler before `emit` returns, also inside a transaction: handlers must not block, and
 * one that starts asynchronous work catches that work's failures itself.
 */
export class EventBus {
  readonly #handlers = new Map<DomainEventType, Set<Handler>>();
  readonly #anyHandlers = new Set<Handler>();

  emit(event: DomainEvent): void {
    log.debug({ type: event.type }, 'EventBus.emit');
    deliver(this.#handlers.get(event.type), event, 'EventBus handler error');
    deliver(this.#anyHandlers, event, 'EventBus onAny handler error');
  }

  on<T extends DomainEventType>(type: T, handler: Handler<T>): void {
    let handlers = this.#handlers.get(type);
    if (!handlers) this.#handlers.set(type, (handlers = new Set()));
    handlers.add(handler as Handler);
  }

  off<T extends DomainEventType>(type: T, handler: Handler<T>): void {
    this.#handlers.get(type)?.delete(handler as Handler);
  }

  onAny(handler: Handler): void {
    this.#anyHandlers.add(handler);
  }

  offAny(handler: Handler): void {
    this.#anyHandlers.delete(handler);
  }

  dispose(): void {
    for (const handlers of this.#handlers.values()) handlers.clear();
    this.#handlers.clear();
    this.#anyHandlers.clear();
  }
}

/** Walks the set itself, so that handlers added or removed meanwhile count for this event too. */
function deliver(handlers: Set<Handler> | undefined, event: DomainEvent, failure: string): void {
  for (const handler of handlers ?? []) {
    try {
      // What an event sets off is not the work of the run that caused it, and must not spend its room's budget.
      usageScope.run({}, handler, event);
    } catch (err) {
      log.error({ err, type: event.type }, failure);
    }
  }
}

/** Whom a model call serves. Null says explicitly that there is none. */
export interface UsageAttribution {
  runId?: string | null;
  sessionId?: string | null;
  agentId?: string | null;
  roomId?: string | null;
}

/** Whom the work at hand serves. It stands below the models, because the event bus has to leave it. */
export const usageScope = new AsyncLocalStorage<UsageAttribution>();

export const eventBus = new EventBus();
