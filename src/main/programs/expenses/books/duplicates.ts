/** Whether the books hold an expense already, whoever entered it. */
import { vendorsMatch, type ExpenseCandidate } from '#shared/expenses/index.ts';
import type { NearPurchase } from './reads.ts';

export const DUPLICATES_UNCHECKED = 'QuickBooks purchases could not be checked for a duplicate';

/** What flags the expense; nothing when none of the purchases of its amount is the same. */
export function duplicateFlag(
  near: readonly NearPurchase[],
  { vendor, vendorRef, transactionDate }: Pick<ExpenseCandidate, 'vendor' | 'vendorRef' | 'transactionDate'>,
): Pick<ExpenseCandidate, 'status' | 'possibleDuplicateOf'> | undefined {
  const same = near.find(({ vendorId, vendorName, TxnDate }) => {
    if (vendorRef && vendorId === vendorRef.id) return true;
    if (vendorName && vendorsMatch(vendorName, vendor)) return true;
    // Where a vendor is unknown, the day has to be the same too.
    return !(vendorId && vendorRef) && TxnDate === transactionDate;
  });
  if (!same) return undefined;
  const name = same.DocNumber ? `reference ${same.DocNumber}` : `QuickBooks purchase ${same.Id}`;
  return {
    status: 'possible_duplicate',
    possibleDuplicateOf: same.TxnDate ? `${name} on ${same.TxnDate}` : name,
  };
}
