/*
 * Plugs the RFP programme into the general room code by handing it counts, the notice on blocked
 * sources and the clean-up for a forgotten room, which forgets the pilot and then stops the scans
 * still active.
 */
import type { PipelineModule } from '#main/rooms/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { countNewOpportunities, pipelineCounts } from './opportunities/opportunityRows.ts';
import { activeScanIds } from './scans/admission.ts';
import { stopRfpScan } from './scans/scanGroups.ts';
import { sourcesBlockedMoment } from './sources/sourcesBlockedMoment.ts';
import { forgetPilot } from './pilot/pilotRows.ts';

/** What the room for bids has beyond other rooms. */
export const rfpModule: PipelineModule = {
  programId: RFP_PROGRAM_ID,
  hubCounts: pipelineCounts,
  countNew: countNewOpportunities,
  sourcesBlockedMoment,
  forgetRoom(_db, { workspaceId, keepConfiguration }) {
    forgetPilot(workspaceId, keepConfiguration);
    for (const scanId of activeScanIds(workspaceId)) stopRfpScan(workspaceId, scanId);
  },
};
