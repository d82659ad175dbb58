import { router } from '../procedure.ts';
import { emailPilotProcedures } from './emailPilot.ts';
import { proposalProcedures } from './proposals.ts';
import { scanProcedures } from './scans.ts';
import { sourceProcedures } from './sources.ts';
import { opportunityProcedures } from './opportunities.ts';

/** Finding, judging and answering requests for proposals. */
export const rfpRouter = router({
  ...emailPilotProcedures,
  ...proposalProcedures,
  ...scanProcedures,
  ...sourceProcedures,
  ...opportunityProcedures,
});
