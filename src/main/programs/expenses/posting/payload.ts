/** The exact write that the owner approves. */
import { hash } from 'node:crypto';
import { qualifiedToolName } from '#main/connections/index.ts';
import { timestamp } from '#main/db/index.ts';
import { programRoomPayloadRevision, type RoomAction } from '#main/engine/index.ts';
import {
  bookedAmount,
  expenseActionSchema,
  OWN_REFERENCE_PREFIX,
  type ExpenseAction,
  type ExpenseCandidate,
} from '#shared/expenses/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';

type Payload = ExpenseAction['payload'];

export const CREATE_PURCHASE = 'create_purchase';
/**
 * QuickBooks takes at most 21 characters in a DocNumber, and the prefix counts towards them.
 */
const MAX_DOC_NUMBER = 21;

const reference = (ref: { id: string; name: string } | null) => ref && { value: ref.id, name: ref.name };

/** For a candidate that is importable. */
export function buildPurchasePayload(candidate: ExpenseCandidate, vendorToAdd: string | null): Payload {
  const { vendorRef } = candidate;
  // Null and 0 pass through as they are. The line and the total both use this one value, so they
  // cannot differ by a cent.
  const amount = candidate.amount && bookedAmount(candidate.amount);
  // `newVendor` stands beside `purchase`, not inside it, because `purchase` alone is the body that
  // gets posted. It is there when a vendor is to be added and none is linked yet, and in that case
  // the purchase has no EntityRef at this point.
  return {
    ...(vendorToAdd && !vendorRef && { newVendor: { DisplayName: vendorToAdd } }),
    purchase: {
      AccountRef: reference(candidate.sourceAccountRef),
      PaymentType: candidate.paymentType,
      Line: [
        {
          Amount: amount,
          DetailType: 'AccountBasedExpenseLineDetail',
          AccountBasedExpenseLineDetail: { AccountRef: reference(candidate.categoryAccountRef) },
        },
      ],
      ...(vendorRef && { EntityRef: reference(vendorRef) }),
      TxnDate: candidate.transactionDate,
      TotalAmt: amount,
      CurrencyRef: { value: candidate.currency },
    },
  };
}

/**
 * A payload without a proper purchase gives an empty object, so callers can spread or read the
 * result without a check.
 */
export const purchaseOf = ({ purchase }: Payload): Record<string, unknown> =>
  isRecord(purchase) ? purchase : {};

export const newVendorOf = ({ newVendor }: Payload): string | undefined =>
  isRecord(newVendor) ? textOf(newVendor.DisplayName) : undefined;

/**
 * The reference depends on the action's id alone: the same action gets the same DocNumber whenever
 * it is built, and a new action gets another. The digest fills what the prefix leaves of the 21
 * characters.
 */
const withDocNumber = (payload: Payload, actionId: string): Payload => ({
  ...payload,
  purchase: {
    ...purchaseOf(payload),
    DocNumber: `${OWN_REFERENCE_PREFIX}${hash('sha256', actionId)}`.slice(0, MAX_DOC_NUMBER),
  },
});

/**
 * Works on a copy, so an action that holds this payload keeps its own DocNumber.
 */
export function withoutDocNumber(payload: Payload): Payload {
  const { DocNumber: _, ...purchase } = purchaseOf(payload);
  return { ...payload, purchase };
}

/** The import as the room's authority knows it. */
export const purchaseAction = (connectionId: string, payload: Payload): RoomAction => ({
  toolName: qualifiedToolName(connectionId, CREATE_PURCHASE),
  connectionId,
  sideEffect: 'financial',
  payload: withoutDocNumber(payload),
});

/** While nothing has changed, the import that waits keeps its id, and with that its reference. */
export function pendingAction(
  payload: Payload,
  { connectionId, companyLabel }: { connectionId: string; companyLabel: string | null },
  current: ExpenseAction | null,
): ExpenseAction {
  // The revision leaves the DocNumber out because that number follows from the id, and the id is
  // chosen only after this comparison.
  const payloadRevision = programRoomPayloadRevision(purchaseAction(connectionId, payload));
  // A changed amount, for example, gives another revision, hence a new id, time and reference. An
  // action that failed is not reused either, even if its payload is equal.
  const isSame = current?.state === 'pending_approval' && current.payloadRevision === payloadRevision;
  const { id, preparedAt } = isSame ? current : { id: generateId(), preparedAt: timestamp() };
  return expenseActionSchema.parse({
    id,
    preparedAt,
    payloadRevision,
    state: 'pending_approval',
    destinationConnectionId: connectionId,
    destinationCompanyLabel: companyLabel,
    payload: withDocNumber(payload, id),
  });
}
