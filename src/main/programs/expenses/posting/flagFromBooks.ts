import { refusal } from '#main/lib/index.ts';
import type { ExpenseCandidate } from '#shared/expenses/index.ts';
import { duplicateFlag, DUPLICATES_UNCHECKED } from '../books/duplicates.ts';
import { findPurchasesNear, needsSignIn } from '../books/reads.ts';
import { readyQuickBooksBinding } from './binding.ts';
import type { CardAddress } from './expenseCard.ts';

/**
 * What flags the expense if QuickBooks holds it by now. `again` tells the owner what to repeat if that is unknown;
 * `besides` are the references of purchases that the owner has told apart from it.
 */
export async function flagFromBooks(
  { workspaceId, programId }: CardAddress,
  entry: ExpenseCandidate,
  again: string,
  besides?: ReadonlySet<string>,
): Promise<ReturnType<typeof duplicateFlag>> {
  const { amount, transactionDate: date, duplicateReview, priorActions } = entry;
  if (amount === null || !date || duplicateReview) return undefined;
  const { connectionId } = readyQuickBooksBinding(workspaceId, programId);
  const near = await findPurchasesNear(connectionId, { amount, date });
  if (near.kind === 'ok') {
    // The owner chose to import this expense anew beside the purchase that it had become.
    const known = new Set(priorActions.map(({ providerReference }) => providerReference?.purchaseId));
    return duplicateFlag(
      near.value.filter(({ Id, DocNumber }) => !known.has(Id) && !besides?.has(DocNumber ?? '')),
      entry,
    );
  }
  const remedy = needsSignIn(near) ? 'Reconnect QuickBooks, then' : 'In a moment,';
  throw refusal(`${DUPLICATES_UNCHECKED}. ${remedy} ${again}.`);
}
