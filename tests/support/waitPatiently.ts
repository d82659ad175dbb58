import { vi } from 'vitest';

const PATIENCE_MS = 90_000;

type Options = Parameters<typeof vi.waitFor>[1];

function patiently(options: Options = {}) {
  const { timeout = 0, ...rest } = typeof options === 'number' ? { timeout: options } : options;
  return { ...rest, timeout: Math.max(timeout, PATIENCE_MS) };
}

/**
 * No wait ends sooner than this, since tests do not judge speed. vitest's own second, for which it has no setting,
 * can pass on a busy machine with nothing done.
 */
export function waitPatiently(): void {
  const { waitFor, waitUntil } = vi;
  vi.waitFor = (callback, options) => waitFor(callback, patiently(options));
  vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options));
}
