import { isCurrencyCode } from '../expenses/money.ts';
import { isRecord } from '../isRecord.ts';
import { bareToolName } from '../toolNames.ts';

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
const MAKES = /^(?:create|add|update|edit|set|send|delete|cancel|make|request|share)$/;

/** In "refund_order", "create_refund" and "shop_refund_order", but not in "send_payment_reminder". */
const namesPayment = (words: readonly string[]): boolean =>
  words.some(
    (word, place) =>
      /^(?:auto|pre|re)?pay$/.test(word) ||
      (PAYS.test(word) &&
        (place === 0 || place === words.length - 1 || (place === 1 && !MAKES.test(words[0] ?? '')))),
  );

/** Tickets and calls are transferred as well, and batteries charged. */
const MAY_PAY = /^(?:transfer|withdraw(?:al)?|wire|charge|deposit|settle|tip|debit|credit)$/;
const AMOUNT = /amount|sum|total|price|cents/i;

const namesAmount = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  Object.entries(value).some(([name, member]) => AMOUNT.test(name) || namesAmount(member));

/**
 * Whether a call that acts may move money. Many services know one currency alone and name none, so the name of the tool
 * counts as well.
 */
export function mayMoveMoney(toolName: string, args: unknown): boolean {
  const words = bareToolName(toolName)
    .replaceAll(/([a-z\d])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .split(/[^a-z]+/);
  return (
    currenciesIn(args).length > 0 ||
    namesPayment(words) ||
    (words.some((word) => MAY_PAY.test(word)) && namesAmount(args))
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
