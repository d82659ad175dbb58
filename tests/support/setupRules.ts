import { afterAll, vi } from 'vitest';
import { resetStores } from './resettingStores.ts';
import './setup.ts';

// The files share a process. Each finds it as the first one did.
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  resetStores();
});
