export { CircuitBreaker } from './CircuitBreaker.ts';
export type { DomainEvent, DomainEventType } from './domainEvents.ts';
export { EventBus, eventBus } from './EventBus.ts';
