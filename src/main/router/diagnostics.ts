import { getInstallationCosts, getInstallationStatus, revealLogsFolder } from '#main/services/index.ts';
import { procedure, router } from './procedure.ts';

/** What support needs to know of an installation. */
export const diagnosticsRouter = router({
  revealLogsFolder: procedure.mutation(() => revealLogsFolder()),
  getStatus: procedure.query(() => getInstallationStatus()),
  getCosts: procedure.query(() => getInstallationCosts()),
});
