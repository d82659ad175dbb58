/*
 * Checks that an EventBus calls the handlers of a type before those for any event, carries on past
 * one that throws, and follows changes to its handlers during a delivery. The breaker runs on fake
 * timers, so its pause of 30 seconds passes at once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CircuitBreaker, type DomainEvent, EventBus } from './index.ts';

const created: DomainEvent = { type: 'todo.created', todoId: 't' };

test('a failing handler stops neither the others nor the publisher', () => {
  const bus = new EventBus();
  const calls: string[] = [];
  const second = () => void calls.push('second');
  bus.onAny(({ type }) => void calls.push(`any ${type}`));
  bus.on('todo.created', () => {
    calls.push('first');
    throw new Error('broken');
  });
  bus.on('todo.created', second);
  // Registered twice, yet expected once below: the same function counts as one handler for a type.
  bus.on('todo.created', second);
  bus.emit(created);
  expect(calls).toEqual(['first', 'second', 'any todo.created']);

  calls.length = 0;
  bus.emit({ type: 'todo.updated', todoId: 't' });
  expect(calls).toEqual(['any todo.updated']);

  bus.dispose();
  bus.emit(created);
  expect(calls).toHaveLength(1);
});

test('handlers that come and go during a delivery count for that event', () => {
  const bus = new EventBus();
  const calls: string[] = [];
  const removed = () => void calls.push('removed');
  const once = () => {
    calls.push('once');
    bus.off('todo.created', once);
    bus.off('todo.created', removed);
    bus.on('todo.created', () => void calls.push('added'));
  };
  bus.on('todo.created', once);
  bus.on('todo.created', removed);
  bus.emit(created);
  // "removed" was registered when the delivery began and is still skipped, while "added" already
  // runs in it.
  expect(calls).toEqual(['once', 'added']);
  bus.emit(created);
  expect(calls).toEqual(['once', 'added', 'added']);
});

afterEach(() => vi.useRealTimers());

test('the breaker opens after three failures in a row and tries again after its pause', () => {
  vi.useFakeTimers();
  const breaker = new CircuitBreaker();
  breaker.recordFailure();
  breaker.recordFailure();
  // The success sets the count back: two failures before it and two after it do not make three in
  // a row.
  breaker.recordSuccess();
  breaker.recordFailure();
  breaker.recordFailure();
  expect(breaker.isOpen()).toBe(false);
  breaker.recordFailure();
  vi.advanceTimersByTime(29_999);
  expect(breaker.isOpen()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(breaker.isOpen()).toBe(false);
  expect(breaker.getState()).toBe('half-open');
  // Half-open, a single failure opens it again; closed, it takes three.
  breaker.recordFailure();
  expect(breaker.isOpen()).toBe(true);
  vi.advanceTimersByTime(30_000);
  breaker.recordSuccess();
  expect(breaker.getState()).toBe('closed');
  breaker.recordFailure();
  expect(breaker.isOpen()).toBe(false);
});
