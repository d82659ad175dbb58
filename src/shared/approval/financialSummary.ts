/*
 * Turns the loosely shaped arguments of a bookkeeping call into facts the owner can correct and a
 * summary he can read. Both begin with the same search: the path through single-member wrappers is
 * found first, and the transaction is then read at its end. Facts carry that path in front of
 * their own, so they point into the arguments as they came. Small readers below accept two
 * spellings of many fields and give undefined for what they can't use, which lets the next
 * candidate in a `??` chain take over.
 */
import { isCurrencyCode } from '../expenses/money.ts';
import { isRecord, textOf } from '../isRecord.ts';
import { bareToolName } from '../toolNames.ts';
import { approvalArgAt } from './approvalArgs.ts';
import type { ApprovalFact } from './approvalPresentation.ts';

/**
 * The description is always filled, if need be with the account's name or "Line item"; the other
 * two are left out when nothing readable was given.
 */
export interface FinancialLine {
  description: string;
  amount?: number;
  account?: string;
}

export interface FinancialSummary {
  title: string;
  amount?: number;
  /** The code of the currency that the amounts are in, where the call names one. */
  currency?: string;
  counterpartyLabel: 'Vendor' | 'Customer' | 'Payee';
  counterpartyName?: string;
  date?: string;
  paymentMethod?: string;
  account?: string;
  memo?: string;
  lines: FinancialLine[];
}

type Args = Record<string, unknown>;

/**
 * Keys are bare tool names. A tool that isn't listed gets a title made from its own name.
 */
const FINANCIAL_TOOL_TITLES: Record<string, string> = {
  create_purchase: 'Expense',
  update_purchase: 'Expense',
  create_bill_payment: 'Bill payment',
  create_sales_receipt: 'Sales receipt',
  create_credit_memo: 'Credit memo',
  create_vendor_credit: 'Vendor credit',
  create_refund_receipt: 'Refund',
};

const linesOf = (txn: Args): unknown[] | undefined => {
  // `Line` wins when both are arrays, and an empty array counts as found, which also ends the
  // search for wrappers.
  if (Array.isArray(txn.Line)) return txn.Line;
  return Array.isArray(txn.line_items) ? txn.line_items : undefined;
};

/** Where the transaction stands, looked for through wrappers such as `{ params: { Purchase: … } }`. */
function txnPathOf(args: Args): string[] {
  const path: string[] = [];
  // Goes down only while the object has exactly one member and that member is an object, at most
  // four levels. `{ params: { Purchase: { Line: [] } } }` gives `['params', 'Purchase']`; a second
  // member beside `params` would stop it at the root with an empty path.
  for (let txn = args; path.length < 4 && !linesOf(txn);) {
    // The default pair stands in for an object without members, where destructuring would throw;
    // its undefined value then ends the loop.
    const [[name, inner] = ['', undefined], ...others] = Object.entries(txn);
    if (others.length > 0 || !isRecord(inner)) break;
    path.push(name);
    txn = inner;
  }
  return path;
}

/** The object that holds the transaction. */
const unwrapTxnArgs = (args: Args): Args => approvalArgAt(args, txnPathOf(args)) as Args;

const CHANGEABLE = { TxnDate: 'Date', DocNumber: 'Number', TotalAmt: 'Total', PrivateNote: 'Note' };

/** What an owner may put right in a transaction. Its accounts and vendors are ids, which belong together with names. */
export function transactionFacts(args: Args): ApprovalFact[] {
  const at = txnPathOf(args);
  const txn = unwrapTxnArgs(args);
  // Gives a list of one or none, so that the callers can spread it. Only null and undefined are
  // dropped: a total of 0 or an empty note stays changeable.
  const fact = (label: string, ...path: (string | number)[]): ApprovalFact[] =>
    approvalArgAt(txn, path) == null ? [] : [{ label, path: [...at, ...path] }];
  // Has to choose as `linesOf` does, or the places counted there would point into the other list.
  const list = Array.isArray(txn.Line) ? 'Line' : 'line_items';
  return [
    ...(linesOf(txn) ?? []).flatMap((_, place) => [
      ...['Description', 'description'].flatMap((name) => fact(`Line ${place + 1}`, list, place, name)),
      ...['Amount', 'amount'].flatMap((name) => fact('Amount', list, place, name)),
    ]),
    ...Object.entries(CHANGEABLE).flatMap(([name, label]) => fact(label, name)),
  ];
}

/** Whether a call's arguments describe a transaction of the books: its lines, or a total with someone to pay. */
export function isFinancialTxnArgs(args: unknown): args is Args {
  if (!isRecord(args)) return false;
  const txn = unwrapTxnArgs(args);
  // One object among the lines is enough. With no lines, or only texts in them, the call still
  // passes on a total, even 0, together with some party.
  if (linesOf(txn)?.some(isRecord)) return true;
  const parties = [txn.EntityRef, txn.VendorRef, txn.vendor_ref, txn.CustomerRef, txn.customer_ref];
  return totalOf(txn) !== undefined && parties.some((party) => party != null);
}

/** What a transaction says, for the owner who approves it. Never fails. */
export function buildFinancialSummary(toolName: string, args: Args): FinancialSummary {
  const txn = unwrapTxnArgs(args);
  const vendor = txn.VendorRef ?? txn.vendor_ref;
  const customer = txn.CustomerRef ?? txn.customer_ref;
  // An entry that is no object still becomes a line, without an amount, so the number of lines
  // stays true.
  const lines = (linesOf(txn) ?? []).map(readLine);
  // Undefined without lines, so that no amount is shown instead of 0. A line without an amount
  // adds nothing.
  const sum = lines.length > 0 ? lines.reduce((total, line) => total + (line.amount ?? 0), 0) : undefined;

  // A stated total goes before the sum: lines of 50 and 60 show 110, but 120 if `TotalAmt` says
  // 120.
  return withoutAbsent({
    title: titleOf(toolName),
    amount: totalOf(txn) ?? sum,
    currency: currencyOf(txn.CurrencyRef ?? txn.currency_ref),
    counterpartyLabel: vendor != null ? 'Vendor' : customer != null ? 'Customer' : 'Payee',
    counterpartyName: refName(txn.EntityRef) ?? refName(vendor) ?? refName(customer),
    date: asText(txn.TxnDate ?? txn.txn_date),
    paymentMethod: asText(txn.PaymentType),
    account: refName(txn.AccountRef) ?? refName(txn.APAccountRef),
    memo: asText(txn.PrivateNote ?? txn.private_note),
    lines,
  });
}

function titleOf(toolName: string): string {
  const name = bareToolName(toolName);
  // A plain lookup would also find inherited members, for a tool called `constructor` for
  // instance.
  const known = Object.hasOwn(FINANCIAL_TOOL_TITLES, name) ? FINANCIAL_TOOL_TITLES[name] : undefined;
  if (known) return known;
  // `create_journal_entry` becomes "Journal entry".
  const words = name.replace(/^(?:create|update)_/, '').replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/**
 * The first readable number wins, and 0 is one; a text that is no number is passed over.
 */
const totalOf = (txn: Args): number | undefined =>
  asNumber(txn.TotalAmt) ?? asNumber(txn.total_amt) ?? asNumber(txn.amount) ?? asNumber(txn.Amount);

function readLine(value: unknown): FinancialLine {
  const line = isRecord(value) ? value : {};
  const quantity = asNumber(line.qty);
  const price = asNumber(line.unit_price);
  // Used only where the line states no amount: `qty` 3 at `unit_price` 12.5 gives 37.5. One of the
  // two alone gives nothing.
  const product = quantity !== undefined && price !== undefined ? quantity * price : undefined;
  const account =
    refName(member(line.AccountBasedExpenseLineDetail, 'AccountRef')) ??
    refName(member(line.ItemBasedExpenseLineDetail, 'ItemRef')) ??
    refName(member(line.JournalEntryLineDetail, 'AccountRef')) ??
    refName(member(line.SalesItemLineDetail, 'ItemRef')) ??
    textOf(line.account_ref) ??
    textOf(line.item_ref);
  return withoutAbsent({
    description: textOf(line.Description) ?? textOf(line.description) ?? account ?? 'Line item',
    amount: asNumber(line.Amount) ?? asNumber(line.amount) ?? product,
    account,
  });
}

const member = (value: unknown, key: string): unknown => (isRecord(value) ? value[key] : undefined);

function currencyOf(ref: unknown): string | undefined {
  // Takes a reference object or the bare code, in either case of letters. A code that isn't known
  // is dropped, and the amount then stands without a currency.
  const code = textOf(isRecord(ref) ? ref.value : ref)?.toUpperCase();
  return code && isCurrencyCode(code) ? code : undefined;
}

/** The display name of a reference. A bare number is an id and tells the owner nothing. */
function refName(ref: unknown): string | undefined {
  // An object with an id but no name gives undefined, so the next reference is tried.
  if (isRecord(ref)) return textOf(ref.name);
  const text = textOf(ref);
  return text !== undefined && !/^\d+$/.test(text) ? text : undefined;
}

function asNumber(value: unknown): number | undefined {
  // `Number('')` is 0, so a blank text is kept as text and refused below. "12.50" gives 12.5,
  // while "1,200" gives NaN and so undefined.
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

const asText = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined;

/** The record is compared with the one that comes back as JSON, which knows no undefined members. */
function withoutAbsent<T extends object>(record: T): T {
  // Works on the top level only, which is why each line is passed through here on its own. Null, 0
  // and empty texts remain.
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}
