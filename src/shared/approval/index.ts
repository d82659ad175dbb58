export { approvalIntent, type ApprovalIntent } from './approvalIntent.ts';
export {
  labelFor,
  parseApprovalJsonText,
  approvalArgAt,
  updateApprovalArgAtPath,
  type ArgPath,
} from './approvalArgs.ts';
export { isForMachines, valueInWords } from './approvalFacts.ts';
export type {
  ApprovalFact,
  ApprovalPresentation,
  ApprovalPresentationInput,
  BrowserDetail,
  EditChange,
  KnownOfCall,
} from './approvalPresentation.ts';
export {
  actAsFact,
  buildApprovalPresentation,
  declineLabelOf,
  questionOf,
} from './buildApprovalPresentation.ts';
export {
  buildFinancialSummary,
  isFinancialTxnArgs,
  type FinancialLine,
  type FinancialSummary,
} from './financialSummary.ts';
export { type AboutTool, mayMoveMoney, moneyOfSmallUnits, namesBankAccount } from './moneyInCall.ts';
export { quoted, toldAfter } from './toldAfter.ts';
export { timeInWords } from './readableTime.ts';
export { formatFriendlyDate } from './formatFriendlyDate.ts';
export type { MailboxActionSummary } from './mailboxActionSummary.ts';
export { vendorNameFromArgs, withVendorName } from './vendorName.ts';
export {
  decideAct,
  type ActFacts,
  type Act,
  type ActDecision,
  type ActReason,
  type Standing,
} from './decideAct.ts';
