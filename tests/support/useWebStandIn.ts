import { beforeEach, vi } from 'vitest';
import { startWebStandIn, type WebStandIn } from './standIns/web/webStandIn.ts';

/** Gives each test of the file a stood-in web of its own. Read the members inside a test. */
export function useWebStandIn(): WebStandIn {
  const current = {} as WebStandIn;
  beforeEach(async () => {
    Object.assign(current, await startWebStandIn());
    for (const [name, value] of Object.entries(current.env)) vi.stubEnv(name, value);
    return async () => {
      for (const name of Object.keys(current.env)) vi.stubEnv(name, undefined);
      await current.stop();
    };
  });
  return current;
}
