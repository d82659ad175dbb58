import {
  EMAIL_INTAKE_PLACEHOLDER_VENDOR,
  moneyLabel,
  type ExpenseAction,
  type ExpenseCandidate,
} from '#shared/expenses/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';

const PAID_BY: Partial<Record<string, string>> = { CreditCard: 'Credit card' };

const at = (value: unknown, ...path: string[]): unknown =>
  path.reduce((inner, key) => (isRecord(inner) ? inner[key] : undefined), value);

/** As the room has read it so far. */
export const expenseFacts = (expense: ExpenseCandidate) =>
  [
    [
      'Vendor',
      expense.vendorRef?.name ??
        (expense.vendor === EMAIL_INTAKE_PLACEHOLDER_VENDOR ? 'not read' : expense.vendor),
    ],
    ['Amount', moneyLabel(expense.amount, expense.currency)],
    ['Date', expense.transactionDate],
    ['Category', expense.categoryAccountRef?.name ?? expense.category],
    ['Paid from', expense.sourceAccountRef?.name ?? expense.destinationAccount],
  ] as const;

/** A name read from a receipt must not bring a line of its own. */
const text = (from: unknown, ...path: string[]) => textOf(at(from, ...path))?.replaceAll(/\s+/g, ' ');

/** The vendor that the approval adds to QuickBooks as well. */
export const newVendorOf = ({ payload }: ExpenseAction) => text(payload, 'newVendor', 'DisplayName');

/** Taken from the write that an approval is bound to, never from the reading beside it. */
export function purchaseFacts(action: ExpenseAction) {
  const { payload, destinationCompanyLabel } = action;
  const { purchase } = payload;
  const [total, lines] = [at(purchase, 'TotalAmt'), at(purchase, 'Line')];
  const categories = (Array.isArray(lines) ? lines : []).map((line: unknown) =>
    text(line, 'AccountBasedExpenseLineDetail', 'AccountRef', 'name'),
  );
  const newVendor = newVendorOf(action);
  const paidBy = text(purchase, 'PaymentType') ?? '';
  return [
    ['Company', destinationCompanyLabel],
    [
      'Vendor',
      newVendor
        ? `${newVendor} (new: posting this adds it to QuickBooks as a vendor)`
        : (text(purchase, 'EntityRef', 'name') ?? 'None: the entry posts without a payee'),
    ],
    [
      'Amount',
      moneyLabel(typeof total === 'number' ? total : null, text(purchase, 'CurrencyRef', 'value') ?? ''),
    ],
    ['Date', text(purchase, 'TxnDate')],
    ['Category', categories.join(', ')],
    ['Paid from', text(purchase, 'AccountRef', 'name')],
    ['Paid by', PAID_BY[paidBy] ?? paidBy],
    // Once the vendor has been added, the purchase gets a reference of its own.
    ['Reference', newVendor ? undefined : text(purchase, 'DocNumber')],
  ] as const;
}
