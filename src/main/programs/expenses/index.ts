export { approveExpenseAction } from './posting/approve.ts';
export {
  applyExpenseChoices,
  clearExpenseDuplicateFlag,
  prepareExpenseAction,
  startNewExpenseImport,
  withdrawUnapprovedExpenseAction,
} from './posting/prepare.ts';
export { checkExpenseStatus, markExpenseNotPosted } from './posting/settle.ts';
export { approveExpenses, prepareReadyExpenses } from './posting/together.ts';
export { provideExpenses, recoverExpenses, startExpenseWork } from './startExpenses.ts';
export { availableRoomCaseOwners } from './cases/admission.ts';
export { reassignRoomCaseOwner, retryRoomCase } from './cases/ownerActions.ts';
export { switchRoomCaseQueue } from './cases/refill.ts';
export {
  expenseRoomQuickBooksStatus,
  resumeRoomCases,
  selectExpenseRoomQuickBooks,
} from './cases/roomQuickBooks.ts';
export { EmailHandoffRefused, emailHandoffTargets, handOffEmailToRoom } from './mail/handOff.ts';
export { openReceiptsRoom, receiptsMailbox } from './mail/receiptsRoom.ts';
