export {
  beginInboxKick,
  InboxActionRefused,
  inboxCardsOn,
  inboxLedgerJobsOn,
  isInboxKickRunning,
} from './common.ts';
export { inboxTools } from './inboxTools.ts';
export { recoverInboxLedger } from './ledger/recoverInboxLedger.ts';
export { inboxEmailImageResponse } from './original/imageProxy.ts';
export { inboxAutoImages, setInboxAutoImages, setInboxImageSender } from './original/imageSenders.ts';
export { inboxOriginalEmail, openInboxEmailLink } from './original/originalEmail.ts';
export { registerInboxProgram } from './jobs/module.ts';
export { inboxCardNoReply, inboxRowDone, undoInboxFinish } from './actions/finish.ts';
export {
  inboxUnsubscribeAddress,
  markInboxSenderRead,
  undoInboxArchive,
  undoInboxSenderRead,
} from './actions/gmailWrites.ts';
export { kickInbox } from './actions/kickInbox.ts';
export { runInboxLineAction } from './actions/lineActions.ts';
export { moveInboxLineToWork, retryInboxRow, sendInboxRowToRoom } from './actions/moveRows.ts';
export { replyToInboxRow } from './actions/reply.ts';
export { inboxNotForMe, setInboxGmailTabs } from './cards/cardSync.ts';
export { inboxImageSenders } from './original/imageSenders.ts';
export { inboxGmailTabs } from './sync/readTabs.ts';
export { noteInboxRules, rankInboxSender, rankInboxTopic, undoInboxRank } from './triage/ownerRules.ts';
export { inboxEmailText, inboxLedgerLookup } from './views/lookup.ts';
export { summarizeInboxSender } from './views/senderSummary.ts';
export { inboxLearned, inboxWorkPanel } from './views/workPanel.ts';
export { listInboxWork } from './views/workView.ts';
