export { provideRfp, recoverRfp, startRfpWork } from './startRfp.ts';
export { rfpTools } from './rfpTools.ts';
export { listOpportunities, requireOpportunity } from './opportunities/opportunityRows.ts';
export { backfillRfpOpportunities } from './opportunities/promotion.ts';
export {
  acknowledgeAmendment,
  recordOutcome,
  reopenOpportunity,
  setBidDecision,
  transitionStage,
} from './opportunities/stageMoves.ts';
export { startRfpScan } from './scans/admission.ts';
export { listRfpDeferredDiscoveries, listRfpScanResults } from './scans/results/pages.ts';
export { latestRfpScanReport } from './scans/results/reports.ts';
export { rfpScanGroup, stopRfpScan } from './scans/scanGroups.ts';
export { landingPlaybooks } from './scans/scouts.ts';
export { resolveQualification } from './opportunities/qualification.ts';
export {
  listRfpProposalDraftTasks,
  listRfpProposals,
  startRfpProposalDraft,
} from './proposals/roomDrafts.ts';
export { configurePilot, setPilotEnabled } from './pilot/configure.ts';
export { processHeldPilotMessage } from './pilot/inbound/ingest.ts';
export { pilotMailLog } from './pilot/mailLog.ts';
export { addColleague, removeColleague, resendColleagueVerification } from './pilot/people/colleagues.ts';
export { requestPilotVerification, verifyPilot } from './pilot/people/verification.ts';
export { pilotStatus } from './pilot/pilotStatus.ts';
export { resendPilotDelivery } from './pilot/sending/pilotOutbox.ts';
export { exportRfpBrief } from './brief/exportBrief.ts';
export { refreshRfpSourceHealth, rfpSourceHealth } from './sources/readiness.ts';
export {
  autoMineRequirementsFromSolicitation,
  mineRequirementsFromSolicitation,
  mineRequirementsInBackground,
} from './sources/requirements.ts';
export { previewPilotDigest, sendFormatPreview, sentPilotEmail } from './pilot/digests/previews.ts';
export { retryPilotReply, retryPilotTask } from './pilot/retries.ts';
export { wakeEmailPilotWorker } from './pilot/worker.ts';
export { briefRecipients, emailRfpBrief, setBriefRecipients } from './brief/emailBrief.ts';
export { opportunityCitations } from './discovery/assessment/opportunityCitations.ts';
export { countNewOpportunities } from './opportunities/opportunityRows.ts';
