import { z } from 'zod';

export const RECEIPT_ERROR_CHARS = 300;

const unsubscribeSchema = z.object({
  method: z.enum(['one_click', 'mailto']),
  /** The address that was written to. */
  to: z.string().nullable().default(null),
});
export type UnsubscribeDone = z.infer<typeof unsubscribeSchema>;

const textOrNull = z.string().nullable().default(null);

/** A write to Gmail that Tavrin made, or is making, for one mail. */
export const inboxActionReceiptSchema = z.object({
  action: z.enum(['mark_read', 'mark_unread', 'archive', 'unarchive', 'unsubscribe', 'send']),
  /** The owner's action on a line, a reply from a card, or a card marking its mail read. */
  origin: z.enum(['line', 'send', 'handled']),
  state: z.enum(['executing', 'done', 'failed', 'unconfirmed']),
  at: z.string(),
  settledAt: textOrNull,
  /** When sync saw the write in Gmail while the receipt was still open. */
  echoedAt: textOrNull,
  sentMessageId: textOrNull,
  unsubscribe: unsubscribeSchema.nullable().default(null),
  error: z.string().max(RECEIPT_ERROR_CHARS).nullable().default(null),
});
export type InboxActionReceipt = z.infer<typeof inboxActionReceiptSchema>;
export type InboxReceiptAction = InboxActionReceipt['action'];

/** Oldest first. What is no receipt is dropped. */
export const parseReceipts = (value: unknown): InboxActionReceipt[] =>
  Array.isArray(value) ? value.flatMap((item) => inboxActionReceiptSchema.safeParse(item).data ?? []) : [];

/** The newest write of that kind whose outcome is not known. */
export const openReceipt = (receipts: readonly InboxActionReceipt[], action: InboxReceiptAction) =>
  receipts.findLast(
    (receipt) => receipt.action === action && ['executing', 'unconfirmed'].includes(receipt.state),
  );

export const latestDoneUnsubscribe = (receipts: readonly InboxActionReceipt[]) =>
  receipts.findLast(({ action, state }) => action === 'unsubscribe' && state === 'done');

/**
 * Whether a row waits for the answer to a write, which will close it with the owner's reason. An unconfirmed
 * write gets no answer and so shields nothing: it is settled as soon as Gmail shows it.
 */
export const shielded = (receipts: readonly InboxActionReceipt[]): boolean =>
  receipts.some(({ state }) => state === 'executing');
