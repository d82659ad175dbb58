import { isCurrencyCode } from '../expenses/money.ts';
import { isRecord } from '../isRecord.ts';
import { bareToolName, toSnakeCase } from '../toolNames.ts';

/** The codes of the currencies that a call names. One that names any is about money, whatever its tool is called. */
export function currenciesIn(value: unknown): string[] {
  if (Array.isArray(value)) return [...new Set(value.flatMap(currenciesIn))];
  if (!isRecord(value)) return [];
  const found = Object.entries(value).flatMap(([name, member]) => {
    if (!/^currency(?:_?code)?$/i.test(name) || typeof member !== 'string') return currenciesIn(member);
    const code = member.toUpperCase();
    return isCurrencyCode(code) ? [code] : [];
  });
  return [...new Set(found)];
}

const PAYS =
  /^(?:payments?|payouts?|payroll|(?:refund|remit|donate|buy|purchase|checkout|topup)s?|reimburse(?:ment)?|disburse(?:ment)?|remittance|donation|money|funds)$/;
/** What is only said or shown of a payment. */
const TELLS =
  /^(?:reminder|link|receipt|confirmation|notice|note|request|report|summary|statement|term|form|page|status)s?$/;

/** In "refund_order", "create_refund" and "createPaymentOrder", but not in "send_payment_reminder". */
const namesPayment = (words: readonly string[]): boolean =>
  words.some(
    (word, place) =>
      /^(?:auto|pre|re)?pay$/.test(word) || (PAYS.test(word) && !TELLS.test(words[place + 1] ?? '')),
  );

/** What is owed is then paid. */
const RELEASES =
  /(?:^|_)(?:approve|release|authori[sz]e|place)_(?:\w+_)?(?:bill|invoice|expense|order)s?(?:_|$)/;

/** Tickets and calls are transferred as well, and batteries charged. */
const MAY_PAY = /^(?:transfer|withdraw(?:al)?|wire|charge|deposit|settle|tip|debit|credit)$/;
const AMOUNT = /amount|sum|total|price|cents/i;

const hasField = (value: unknown, isMeant: (name: string) => boolean): boolean =>
  typeof value === 'object' &&
  value !== null &&
  Object.entries(value).some(([name, member]) => isMeant(name) || hasField(member, isMeant));

const BANK_ACCOUNT =
  /iban|(?:^|_)(?:bic|swift|bank|payees?|payouts?|beneficiar(?:y|ies)|creditor|sort_code|(?:routing|account)_(?:number|no))(?:_|$)/;

/** Such as the new bank details of a supplier, which a false letter asks for. */
export const namesBankAccount = (args: unknown): boolean =>
  hasField(args, (name) => BANK_ACCOUNT.test(toSnakeCase(name)));

/**
 * Whether a call that acts may move money. Many services know one currency alone and name none, so the name of the tool
 * counts as well.
 */
export function mayMoveMoney(toolName: string, args: unknown): boolean {
  const name = toSnakeCase(bareToolName(toolName));
  const words = name.split(/[^a-z]+/);
  return (
    currenciesIn(args).length > 0 ||
    namesPayment(words) ||
    RELEASES.test(name) ||
    (words.some((word) => MAY_PAY.test(word)) &&
      (hasField(args, (name) => AMOUNT.test(name)) || namesBankAccount(args)))
  );
}

const SMALLEST_UNIT = /\bcents?\b|\b(?:smallest|minor)\s+(?:currency\s+)?units?\b/i;
const ANOTHER_UNIT = /\bnot\b|\bdollars?\b|\bdecimals?\b/i;

/**
 * 268.4 dollars for 26840, where the service says that it counts in cents. Undefined where that is not certain: then
 * its own words have to do.
 */
export function moneyOfSmallUnits(
  value: number,
  told: string,
  args: unknown,
): { amount: number; currency: string } | undefined {
  const [currency, ...others] = currenciesIn(args);
  const isSure = SMALLEST_UNIT.test(told) && !ANOTHER_UNIT.test(told) && Number.isInteger(value);
  if (!isSure || currency === undefined || others.length > 0) return undefined;
  const { maximumFractionDigits: digits = 2 } = new Intl.NumberFormat('en-US', {
    style: 'currency',
    currency,
  }).resolvedOptions();
  return { amount: value / 10 ** digits, currency };
}
