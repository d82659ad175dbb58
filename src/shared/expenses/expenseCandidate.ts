import { z } from 'zod';
import { bookedAmount } from './money.ts';

/** Stands for the vendor until a forwarded receipt has been read. */
export const EMAIL_INTAKE_PLACEHOLDER_VENDOR = 'Forwarded receipt';
export const MAX_SOURCE_EVIDENCE = 2000;

const textOrNull = z.string().nullable().default(null);
const quickBooksRefSchema = z.object({ id: z.string().min(1), name: z.string() });

export const expensePaymentTypeSchema = z.enum(['Cash', 'Check', 'CreditCard']);
export type ExpensePaymentType = z.infer<typeof expensePaymentTypeSchema>;

export const expenseActionStateSchema = z.enum([
  'pending_approval',
  'submitting',
  'confirmed',
  'outcome_unknown',
  'failed_before_submission',
]);
export type ExpenseActionState = z.infer<typeof expenseActionStateSchema>;

/** One import of an expense into QuickBooks. */
export const expenseActionSchema = z.object({
  id: z.string().min(1),
  /** The digest that the owner's approval is bound to. */
  payloadRevision: z.string(),
  state: expenseActionStateSchema,
  destinationConnectionId: z.string(),
  destinationCompanyLabel: textOrNull,
  /** The exact write. Not picked apart here: what was approved must come back from the store key for key. */
  payload: z.record(z.string(), z.unknown()),
  preparedRunId: textOrNull,
  preparedRequestId: textOrNull,
  preparedAt: textOrNull,
  submittedAt: textOrNull,
  resolvedAt: textOrNull,
  providerReference: z.object({ purchaseId: z.string(), docNumber: textOrNull }).nullable().default(null),
  error: textOrNull,
});
export type ExpenseAction = z.infer<typeof expenseActionSchema>;

export const expenseCandidateStatusSchema = z.enum([
  'missing_info',
  'ready_for_review',
  'possible_duplicate',
]);
export type ExpenseCandidateStatus = z.infer<typeof expenseCandidateStatusSchema>;

/**
 * The stored expense. `action`, `priorActions`, `duplicateReview` and `sourceChangedAfterImport` are the
 * owner's and the application's: never take them from a model (see `expenseReadingSchema`).
 */
export const expenseCandidateSchema = z.object({
  vendor: z.string(),
  vendorRef: quickBooksRefSchema.nullable().default(null),
  /** In `currency`, always whole cents. Compare and add with `cents`. */
  amount: z.number().overwrite(bookedAmount).nullable().default(null),
  currency: z.string().default('USD'),
  /** YYYY-MM-DD. */
  transactionDate: textOrNull,
  paymentType: expensePaymentTypeSchema.nullable().default(null),
  category: textOrNull,
  categoryAccountRef: quickBooksRefSchema.nullable().default(null),
  /** The name of the card or account that paid. */
  destinationAccount: textOrNull,
  sourceAccountRef: quickBooksRefSchema.nullable().default(null),
  sourceEvidence: z.string().max(MAX_SOURCE_EVIDENCE).default(''),
  status: expenseCandidateStatusSchema,
  possibleDuplicateOf: textOrNull,
  sourceRevision: z.string().default(''),
  /** The QuickBooks company whose ids the references and the choices hold. The application's to say. */
  companyId: textOrNull,
  action: expenseActionSchema.nullable().default(null),
  duplicateReview: z
    .object({ clearedAt: z.string(), clearedBy: z.literal('local_user') })
    .nullable()
    .default(null),
  sourceChangedAfterImport: z
    .object({ at: z.string(), fromSourceRevision: textOrNull, toSourceRevision: textOrNull })
    .nullable()
    .default(null),
  /** Oldest first; append with `withPriorAction`. */
  priorActions: z.array(expenseActionSchema).default([]),
});
export type ExpenseCandidate = z.infer<typeof expenseCandidateSchema>;

/** What an agent may say about an expense. */
export const expenseReadingSchema = expenseCandidateSchema.omit({
  sourceRevision: true,
  companyId: true,
  action: true,
  duplicateReview: true,
  sourceChangedAfterImport: true,
  priorActions: true,
});

/** What picking a choice sets on the expense. */
export const expenseChoiceRefSchema = z.union([
  z.object({
    kind: z.literal('qbo_account'),
    field: z.enum(['source', 'category']),
    id: z.string().min(1),
    name: z.string(),
    paymentType: expensePaymentTypeSchema.optional(),
  }),
  z.object({ kind: z.literal('expense_field'), field: z.literal('transactionDate'), value: z.iso.date() }),
  z.object({
    kind: z.literal('expense_field'),
    field: z.literal('paymentType'),
    value: expensePaymentTypeSchema,
  }),
]);
export type ExpenseChoiceRef = z.infer<typeof expenseChoiceRefSchema>;
