/*
 * Checks that a service handle throws until an implementation is provided, then forwards to the
 * newest one still in place, and that a spy can stand in for it.
 */
import { expect, test, vi } from 'vitest';
import { isProvided, provide, service, ServiceMissingError } from './service.ts';

interface Greeter {
  greet(name: string): string;
}

class PoliteGreeter implements Greeter {
  /**
   * A private field can be read only on a real instance, so `greet` throws a TypeError if the
   * handle forwards the call with itself as `this`.
   */
  #salutation = 'Good day';
  greet(name: string) {
    return `${this.#salutation}, ${name}`;
  }
}

test('a handle says what is missing until something is provided, and forwards afterwards', () => {
  const greeter = service<Greeter>('the greeter');
  expect(isProvided(greeter)).toBe(false);
  expect(() => greeter.greet('Ann')).toThrow(ServiceMissingError);
  expect(() => greeter.greet('Ann')).toThrow('the greeter');

  const takeBack = provide(greeter, new PoliteGreeter());
  expect(greeter.greet('Ann')).toBe('Good day, Ann');

  // Provisions stack: taking back the inner one uncovers the polite greeter instead of emptying
  // the handle.
  const takeBackInner = provide(greeter, { greet: (name) => `Hi ${name}` });
  expect(greeter.greet('Ann')).toBe('Hi Ann');
  takeBackInner();
  expect(greeter.greet('Ann')).toBe('Good day, Ann');
  takeBack();
  expect(isProvided(greeter)).toBe(false);
});

test('a spy on a handle replaces what stands behind it, until it is restored', () => {
  const greeter = service<Greeter>('the greeter');
  provide(greeter, { greet: (name) => `Hi ${name}` });
  const spy = vi.spyOn(greeter, 'greet').mockReturnValue('Nobody');
  expect(greeter.greet('Ann')).toBe('Nobody');
  spy.mockRestore();
  expect(greeter.greet('Ann')).toBe('Hi Ann');
});
