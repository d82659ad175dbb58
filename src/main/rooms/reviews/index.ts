export { applyWorkProviderAction, promoteProgramWorkMember } from './digestActions.ts';
export { executeRoomProposedActionFast, executeWorkLineAction } from './fastActions.ts';
export {
  completeProgramWorkDeliverable,
  openProgramWorkDeliverable,
  proposeProgramWorkRule,
  recordProgramWorkCorrection,
  resolveProgramWorkRule,
} from './followUps.ts';
export { listRoomSenderCards } from './roomSenderCards.ts';
export { rankProgramWorkCandidates } from './rules/ranking.ts';
export {
  displayNameForAddress,
  groupBySender,
  hasDisplayName,
  ownerSenderPreferences,
} from './rules/senders.ts';
export { clipLine, compareText } from './rules/texts.ts';
export { findProgramWorkSession, recentSessions } from './sessionRows.ts';
export { listProgramWorkSessions } from './sessionStore.ts';
