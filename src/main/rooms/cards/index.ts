export { buttonsOfCard, cardContentKey, currentCardActionSets } from './actions/actionSets.ts';
export { offerCardActions } from './actions/generateCardActions.ts';
export { runCardAction } from './actions/runCardAction.ts';
export { canonicalRoomResultBinding } from './answers/binding.ts';
export { submitRoomResultAnswers } from './answers/submitAnswers.ts';
export {
  acknowledgeRoomRecord,
  closeRoomCardCopies,
  closeRoomRecordFromSource,
  completeRoomRecord,
  deferRoomRecord,
  editRoomRecord,
  reopenRoomRecord,
  takeUpRoomRecord,
} from './owner/cardOperations.ts';
export { listCards, listOlderRoomResults, listRoomResults } from './owner/listRoomResults.ts';
export { gmailCardDedupKey, roomCardActions } from './publishing/cardSource.ts';
export { sameSourceContent } from './publishing/republication.ts';
export { idUnderKey, storeNewCard } from './publishing/writeRoomCard.ts';
export { markRoomRecordRead } from './replies/markRead.ts';
export { sendRoomRecordChecked } from './replies/sendReply.ts';
export {
  beforeSourceWrite,
  callGmailTool,
  connectionRow,
  selectedGmailConnection,
} from './replies/sourceConnection.ts';
export { checkRoomRecordReply, resolveUnconfirmedRoomRecord } from './replies/unconfirmed.ts';
export { dismissRoomAppProblem } from './rules/appProblems.ts';
export { freeCard, persistRoomResolutionBlocker } from './rules/blockers.ts';
export { expenseAttemptOpen, expenseFacts } from './rules/expenseFacts.ts';
export { recoverRoomItem } from './rules/recovery.ts';
export { registerCardModule } from './store/cardModules.ts';
export { changeCard } from './store/changeCard.ts';
export {
  cardLiveRun,
  cardOwnerWork,
  cardOwnerWorkNow,
  cardsWithLiveRun,
  roomDraftHashOf,
} from './store/ownerWork.ts';
export { owningRoom } from './store/owningRoom.ts';
export {
  announceCard,
  cardField,
  changeRoomRecord,
  findRoomRecord,
  getRoomRecord,
  listRoomRecords,
  openCardIds,
  recordOf,
} from './store/records.ts';
