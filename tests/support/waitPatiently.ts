import { inject, vi } from 'vitest';

declare module 'vitest' {
  export interface ProvidedContext {
    /** How long a test waits for what must come before it says that it has not. */
    patienceMs: number;
  }
}

type Options = Parameters<typeof vi.waitFor>[1];

/** Gives `vi.waitFor` and `vi.waitUntil` the patience that vitest has a setting for in `expect.poll` alone. */
export function waitPatiently(): void {
  const patienceMs = inject('patienceMs');
  const patiently = (options: Options = {}) => {
    const { timeout = 0, ...rest } = typeof options === 'number' ? { timeout: options } : options;
    return { ...rest, timeout: Math.max(timeout, patienceMs) };
  };
  const { waitFor, waitUntil } = vi;
  vi.waitFor = (callback, options) => waitFor(callback, patiently(options));
  vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options));
}
