/*
 * Connects the bids code to the rest of the app. It describes the room as a module, puts
 * implementations behind the contracts that other areas call, and registers the runners of the
 * serial stages. The functions belong to successive moments: first provide, then recover, then
 * start the work. Providing and starting each return one Stop that undoes all they set up;
 * recovery returns nothing to undo.
 */
import { rfpRecords } from '#main/contracts/feed.ts';
import { privateEmails } from '#main/contracts/privateEmails.ts';
import { rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { rfpProposals } from '#main/contracts/rfpProposals.ts';
import { provide } from '#main/contracts/service.ts';
import { registerSerialStages } from '#main/engine/index.ts';
import { type PipelineModule, registerProgramModule } from '#main/rooms/definitions/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { sendBrief } from './brief/emailBrief.ts';
import { describeOpenBids } from './brief/openBids.ts';
import { admitRfpCard } from './discovery/publication/publicationGate.ts';
import { stagedCandidates } from './discovery/publication/stagedCandidates.ts';
import {
  countNewOpportunities,
  pipelineCounts,
  requireOpportunity,
} from './opportunities/opportunityRows.ts';
import { promoteRfpFeedItem } from './opportunities/promotion.ts';
import { linkProposalArtifact } from './opportunities/stageMoves.ts';
import { startQualification } from './opportunities/qualification.ts';
import { executeRfpConversationStage } from './pilot/coordinator/stage.ts';
import { forgetPilot } from './pilot/pilotRows.ts';
import { startEmailPilotWorker } from './pilot/worker.ts';
import { runProposalStage } from './proposals/stages.ts';
import { assertCurrentRfpReductionLease } from './scans/reducer/lease.ts';
import { privateEmailScopes } from './pilot/tasks/privateScope.ts';
import { forgetPrivateRuns } from './pilot/tasks/taskRows.ts';
import { stopRfpScan } from './scans/scanGroups.ts';
import { rfpSourceHealth } from './sources/readiness.ts';
import { activeScanIds, recoverRfpScans } from './scans/admission.ts';
import { provideScans, startFirstScan } from './scans/provideScans.ts';
import { sourcesBlockedMoment } from './sources/sourcesBlockedMoment.ts';

/** What the room for bids has beyond other rooms. */
export const rfpModule: PipelineModule = {
  programId: RFP_PROGRAM_ID,
  describeWork: describeOpenBids,
  hubCounts: pipelineCounts,
  countNew: countNewOpportunities,
  sourcesBlockedMoment,
  search: { health: rfpSourceHealth, start: startFirstScan },
  // The database handle goes unused. `keepConfiguration` matters to the pilot alone: private runs
  // are forgotten and active scans stopped whatever it says.
  forgetRoom(_db, { workspaceId, keepConfiguration }) {
    forgetPilot(workspaceId, keepConfiguration);
    forgetPrivateRuns(workspaceId);
    for (const scanId of activeScanIds(workspaceId)) stopRfpScan(workspaceId, scanId);
  },
};

type Stop = () => void;

/**
 * Stops in reverse order, so that `[a, b, c]` ends as c, b, a and a later part can still lean on
 * an earlier one while it shuts down. A stop must not throw, or those after it in this order are
 * skipped.
 */
const stopAll = (stops: readonly Stop[]) => () => {
  for (const stop of stops.toReversed()) stop();
};

/** Before the engine takes up interrupted runs: answers the calls from lower areas. */
export function provideRfp(): Stop {
  // The registrations happen while this list is being built, from top to bottom; `stopAll` only
  // keeps their stops. Leaving an entry's stop out of the list would keep it registered after
  // shutdown.
  return stopAll([
    registerProgramModule(rfpModule),
    provide(rfpRecords, { assertCurrentRfpReductionLease, admitRfpCard, promoteRfpFeedItem }),
    provide(rfpCandidates, stagedCandidates),
    provideScans(),
    registerSerialStages('rfp-proposal:v1', runProposalStage),
    registerSerialStages('rfp-brief:v1', (runId, _stage, signal) => sendBrief(runId, signal)),
    registerSerialStages('rfp-conversation:v1', (runId, _stage, signal) =>
      executeRfpConversationStage(runId, signal),
    ),
    provide(privateEmails, privateEmailScopes),
    provide(rfpProposals, {
      // The opportunity is looked up by id and workspace together before the link is made, so the
      // caller's bare id is not used directly. `void` drops the result, as the contract's caller
      // gets none.
      linkProposalArtifact: ({ workspaceId, opportunityId, artifactId }) =>
        void linkProposalArtifact(requireOpportunity(opportunityId, workspaceId).id, artifactId),
    }),
    // From the start, so that no change of a fact goes unheard.
    startQualification(),
  ]);
}

/** After the engine has marked the interrupted runs: takes up what they have left. */
export async function recoverRfp(): Promise<void> {
  await recoverRfpScans();
}

/** Once the window shows and the connections are back: the listeners and timers. */
export function startRfpWork(): Stop {
  // The worker begins as the list is built, and the returned Stop ends it.
  return stopAll([startEmailPilotWorker()]);
}
