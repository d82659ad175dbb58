/*
 * Undoes what a test file changes in a shared process, from timers and stubs to registered tools.
 * The environment and provided services are noted at load, so import it before anything alters
 * them.
 */
import { vi } from 'vitest';
import { forgetAppConfig } from '#main/config/appConfig.ts';
import { keepProvided } from '#main/contracts/service.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { forgetUnrecorded } from '#main/db/unrecordedEvents.ts';
import { toolRegistry } from '#main/tools/index.ts';

const environment = { ...process.env };
const provideAsAtFirst = keepProvided();

/** Leaves the process to the next test file as the first one found it. */
export function resetProcess(): void {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  // Assigning the old values back would not remove names added since.
  for (const name of Object.keys(process.env)) if (!(name in environment)) delete process.env[name];
  Object.assign(process.env, environment);
  provideAsAtFirst();
  for (const { name } of toolRegistry.getAll()) toolRegistry.unregister(name);
  setConnection(undefined, false);
  forgetAppConfig();
  forgetUnrecorded();
}
