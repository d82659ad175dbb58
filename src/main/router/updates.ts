/*
 * Reports the app version and the current update state, and starts the installation when asked.
 */
import { appVersion } from '#main/config/index.ts';
import { appUpdates } from '#main/contracts/updates.ts';
import { procedure, router } from './procedure.ts';

export const updatesRouter = router({
  getVersion: procedure.query(() => appVersion),
  getState: procedure.query(() => appUpdates.updateState),
  installAndRestart: procedure.mutation(() => appUpdates.installAndRestart()),
});
