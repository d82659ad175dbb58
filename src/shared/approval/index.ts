export type {
  ApprovalPresentation,
  ApprovalPresentationInput,
  BrowserDetail,
} from './approvalPresentation.ts';
export { buildApprovalPresentation } from './buildApprovalPresentation.ts';
export {
  buildFinancialSummary,
  isFinancialTxnArgs,
  type FinancialLine,
  type FinancialSummary,
} from './financialSummary.ts';
export { formatFriendlyDate } from './formatFriendlyDate.ts';
export type { MailboxActionSummary } from './mailboxActionSummary.ts';
export { vendorNameFromArgs, withVendorName } from './vendorName.ts';
