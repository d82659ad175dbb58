/*
 * Checks that `inTurn` keeps calls in order, gives other work a chance between long ones, and lets
 * the next call begin while one waits or after one fails.
 */
import { expect, it } from 'vitest';
import { inTurn } from './inTurn.ts';

it('lets other work in between calls that take long together, and keeps their order', async () => {
  const done: string[] = [];
  const busy = (name: string) =>
    inTurn(async () => {
      await Promise.resolve();
      // Blocks the thread for 30 ms, more than the 12 ms after which `inTurn` lets the loop turn
      // first.
      for (const until = performance.now() + 30; performance.now() < until;);
      done.push(name);
    });
  const calls = ['first', 'second', 'third'].map(busy);
  setImmediate(() => done.push('a file of the page'));
  await Promise.all(calls);

  expect(done.filter((name) => !name.startsWith('a '))).toEqual(['first', 'second', 'third']);
  expect(done.indexOf('a file of the page')).toBeLessThan(2);
});

it('does not let a call that waits hold up the next, nor one that fails', async () => {
  const outside = Promise.withResolvers<string>();
  // Stays pending until `outside` resolves; `setImmediate` passes its turn on before that.
  const slow = inTurn(() => outside.promise);
  await expect(inTurn(() => Promise.reject(new Error('No')))).rejects.toThrow('No');
  expect(await inTurn(() => Promise.resolve('here'))).toBe('here');
  outside.resolve('late');
  expect(await slow).toBe('late');
});
