/*
 * Decides from a room's result card whether its expense can be imported and whether its purchase
 * can go up for approval. Checks on the candidate's fields, currency and duplicate status feed the
 * card check, which adds open questions, blockers and the vendor. The last check combines that
 * with the state of the purchase action. The functions only read the card.
 */
import { programCardIsLocked, type RoomResult } from '../rooms/roomResult.ts';
import { EMAIL_INTAKE_PLACEHOLDER_VENDOR, type ExpenseCandidate } from './expenseCandidate.ts';
import { isCurrencyCode } from './money.ts';

const AGREES = /\b(?:yes|approved?|create|go\s+ahead|please\s+do)\b/i;
/**
 * Overrules AGREES: "don't create it" contains "create" and would otherwise count as a yes.
 */
const REFUSES =
  /^\s*(?:no|nope|don['’]?t|do\s+not|never|skip)\b|\b(?:don['’]?t|do\s+not|never)\s+(?:create|add)\b/i;

type VendorAnswers = Pick<RoomResult, 'vendorCreationRequested' | 'missing' | 'values'>;

/**
 * The amount is compared with null, so an amount of 0 counts as filled in.
 */
export const expenseFieldsComplete = (candidate: ExpenseCandidate): boolean =>
  candidate.amount !== null &&
  Boolean(
    candidate.transactionDate &&
    candidate.paymentType &&
    candidate.sourceAccountRef &&
    candidate.categoryAccountRef,
  );

export const isUnreviewedDuplicate = (candidate: ExpenseCandidate | undefined): boolean =>
  candidate?.status === 'possible_duplicate' && !candidate.duplicateReview;

export const expenseCandidateImportable = (candidate: ExpenseCandidate): boolean =>
  candidate.status !== 'missing_info' &&
  !isUnreviewedDuplicate(candidate) &&
  isCurrencyCode(candidate.currency) &&
  expenseFieldsComplete(candidate);

export function expenseVendorCreationRequested(card: VendorAnswers): boolean {
  if (card.vendorCreationRequested) return true;
  return Object.entries(card.values).some(([key, answer]) => {
    // A key alone may not mention a vendor, so the label of its open question is tested with it.
    const label = card.missing.find((question) => question.key === key)?.label ?? '';
    return /vendor/i.test(`${key} ${label}`) && AGREES.test(answer) && !REFUSES.test(answer);
  });
}

/** The vendor that QuickBooks gets when the owner approves the import. */
export function expenseVendorToAdd(
  card: VendorAnswers & Pick<RoomResult, 'vendorAddedOnApproval' | 'expenseCandidate'>,
): string | null {
  const candidate = card.expenseCandidate;
  if (!card.vendorAddedOnApproval || !candidate || candidate.vendorRef) return null;
  const name = candidate.vendor.trim();
  return name && name !== EMAIL_INTAKE_PLACEHOLDER_VENDOR && expenseVendorCreationRequested(card)
    ? name
    : null;
}

export function expenseResultImportable(card: RoomResult): boolean {
  const candidate = card.expenseCandidate;
  if (!candidate || card.status === 'needs_input' || card.missing.length > 0 || card.resolutionBlocker) {
    return false;
  }
  // True when a new vendor was asked for but none is linked and none can be added, for example
  // because the name is blank or the placeholder.
  const lacksVendor =
    expenseVendorCreationRequested(card) && !candidate.vendorRef && !expenseVendorToAdd(card);
  return !lacksVendor && expenseCandidateImportable(candidate);
}

/** Whether its exact purchase lacks nothing but the owner's approval. */
export const awaitsPosting = ({ status, expenseCandidate }: RoomResult): boolean =>
  expenseCandidate?.action?.state === 'pending_approval' &&
  !programCardIsLocked(status) &&
  !isUnreviewedDuplicate(expenseCandidate);

/** Whether its purchase can be shown for approval as it is. One that provably never left may be sent anew. */
export function isReadyToPost(card: RoomResult): boolean {
  // A card without an action is treated like one whose purchase failed before submission, so both
  // must pass the full import check.
  const state = card.expenseCandidate?.action?.state ?? 'failed_before_submission';
  const isUnsent = state === 'failed_before_submission' && !programCardIsLocked(card.status);
  return awaitsPosting(card) || (isUnsent && expenseResultImportable(card));
}
