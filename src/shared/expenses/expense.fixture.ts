/*
 * Builds valid expense candidates, imports and cards for tests. The caller's fields are spread
 * over the defaults before the schema parses the whole, so overrides are checked too, and fields
 * left out get the schema's own defaults. A card gets its candidate from candidateOf, and carries
 * an import only when the caller passes one.
 */
import { roomResultSchema, type RoomResult } from '../rooms/roomResult.ts';
import {
  expenseActionSchema,
  expenseCandidateSchema,
  type ExpenseAction,
  type ExpenseActionState,
  type ExpenseCandidate,
} from './expenseCandidate.ts';

/** Complete, and ready to be imported. */
export const candidateOf = (fields: Partial<ExpenseCandidate> = {}): ExpenseCandidate =>
  expenseCandidateSchema.parse({
    vendor: 'Mill Supply',
    vendorRef: { id: '7', name: 'Mill Supply Co' },
    amount: 1250.5,
    transactionDate: '2026-03-02',
    paymentType: 'CreditCard',
    categoryAccountRef: { id: '31', name: 'Ingredients' },
    sourceAccountRef: { id: '41', name: 'Visa 1234' },
    status: 'ready_for_review',
    ...fields,
  });

/**
 * Two imports made without an id share 'import' and so count as one action in two states; pass
 * another id for a second import.
 */
export const importOf = (state: ExpenseActionState, fields: Partial<ExpenseAction> = {}): ExpenseAction =>
  expenseActionSchema.parse({
    id: 'import',
    state,
    payloadRevision: 'digest',
    destinationConnectionId: 'books',
    payload: { purchase: { TotalAmt: 1250.5, DocNumber: 'TVR-1' } },
    ...fields,
  });

/** A card that the room has read. */
export const expenseCardOf = (
  fields: Partial<RoomResult> = {},
  candidate?: Partial<ExpenseCandidate>,
): RoomResult =>
  roomResultSchema.parse({
    programId: 'books',
    sessionId: 'session',
    revision: 2,
    status: 'needs_review',
    workType: 'expense_candidate',
    title: 'Flour from Mill Supply',
    finding: '',
    source: { kind: 'provided', reference: 'receipt', label: 'Receipt', excerpt: '' },
    lastResolution: { runId: 'run', requestId: 'request', acceptedRevision: 1, publishedRevision: 2, at: '' },
    expenseCandidate: candidateOf(candidate),
    ...fields,
  });
