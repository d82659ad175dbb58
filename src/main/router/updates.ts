import { appUpdates } from '#main/contracts/updates.ts';
import { procedure, router } from './procedure.ts';

export const updatesRouter = router({
  getState: procedure.query(() => appUpdates.updateState),
  installAndRestart: procedure.mutation(() => appUpdates.installAndRestart()),
});
