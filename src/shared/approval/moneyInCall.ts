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

/** An IBAN, by its own check digits: where money goes is compared letter by letter. */
export function isBankAccount(text: string): boolean {
  if (!/^[A-Z]{2}\d\d[A-Z\d]{11,30}$/.test(text)) return false;
  const digits = (text.slice(4) + text.slice(0, 4)).replaceAll(/[A-Z]/g, (letter) =>
    String(Number.parseInt(letter, 36)),
  );
  return BigInt(digits) % 97n === 1n;
}

const hasBankAccount = (value: unknown): boolean =>
  typeof value === 'string'
    ? isBankAccount(value.replaceAll(' ', '').toUpperCase())
    : typeof value === 'object' && value !== null && Object.values(value).some(hasBankAccount);

/** Such as the new bank details of a supplier, which a false letter asks for. */
export const namesBankAccount = (args: unknown): boolean =>
  hasField(args, (name) => BANK_ACCOUNT.test(toSnakeCase(name))) || hasBankAccount(args);

/** What stands before what the tool does. */
const OPENING =
  /^(?:use )?this (?:tool|endpoint|function|action) (?:is used )?(?:to |will |can )?|^(?:use (?:it |this )?|allows? you |lets? you |used )(?:to )?/;
/** What follows tells of the purpose, or of what others may do then: "Creates an invoice that customers can pay". */
const ASIDE =
  /[.,:;()\n]|\b(?:or|so|that|which|who|when|where|if|after|before|for|from|to|by|with|without|via|using|in|on|as|of)\b/;

const wordsIn = (text: string): string[] =>
  text.match(/[a-z]+/g)?.map((word) => word.replace(/(?<=..[^s])s$/, '')) ?? [];

/** Whether a server says of its tool that it pays, whatever it calls it. */
function saysItPays(description: string, args: unknown): boolean {
  const does = description.trim().toLowerCase().replace(OPENING, '').replaceAll('top up', 'topup');
  const [first = [], ...others] = does
    .split(/\band\b/)
    .map((clause) => wordsIn(clause.trimStart().split(ASIDE)[0] ?? ''));
  return (
    namesPayment(first) ||
    (first.some((word) => MAY_PAY.test(word)) && hasAmount(args)) ||
    others.some(([verb = '']) => namesPayment([verb]))
  );
}

/** Such names say nothing of what is done. */
const SAYS_NOTHING =
  /^(?:send|submit|execute|create|make|do|perform|process|run|confirm|complete|transact)(?:_(?:new|request|transaction|order|operation|action|instruction))*$/;

const NUMBER = /^\d+(?:[.,]\d+)*$/;

/** A number that is no id. Services call an amount anything. */
const hasAmount = (value: unknown): boolean =>
  typeof value === 'object' && value !== null
    ? Object.entries(value).some(
        ([name, member]) => !/(?:^|_)ids?$/.test(toSnakeCase(name)) && hasAmount(member),
      )
    : typeof value === 'number' || (typeof value === 'string' && NUMBER.test(value));

/** What a tool's server tells beside its name. */
export interface AboutTool {
  description?: string | undefined;
  /** The names of all tools there. */
  besides?: readonly string[];
}

const wordsOf = (toolName: string): string[] => toSnakeCase(bareToolName(toolName)).split(/[^a-z]+/);

/**
 * Whether a call that acts may move money. Many services know one currency alone and name none, so the name of the tool
 * counts as well, what is said of it, and whether its service pays at all.
 */
export function mayMoveMoney(
  toolName: string,
  args: unknown,
  { description = '', besides = [] }: AboutTool = {},
): boolean {
  const name = toSnakeCase(bareToolName(toolName));
  const words = wordsOf(toolName);
  return (
    currenciesIn(args).length > 0 ||
    namesPayment(words) ||
    saysItPays(description, args) ||
    (SAYS_NOTHING.test(name) && hasAmount(args) && besides.some((other) => namesPayment(wordsOf(other)))) ||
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
