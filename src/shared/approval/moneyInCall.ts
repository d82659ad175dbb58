import { isCurrencyCode } from '../expenses/money.ts';
import { isRecord } from '../isRecord.ts';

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
