import { AsyncLocalStorage } from 'node:async_hooks';

const files = new AsyncLocalStorage<symbol>();
let current: symbol | undefined;

/** Runs the tests of a file that shares its process with others. */
export function asOneFile<Result>(run: () => Result): Result {
  current = Symbol('test file');
  return files.run(current, run);
}

/**
 * Whether this was set off by the tests of an earlier file, and goes on behind their end. In a process of its own it would
 * have ended with them; here it must not reach what the next file has opened.
 */
export function isLateWork(): boolean {
  const file = files.getStore();
  return file !== undefined && file !== current;
}
