/**
 * An amount in whole cents, half a cent rounded away from zero. The product is cut to the digits that a number
 * really holds first: 1.005 × 100 is 100.49999… otherwise.
 */
export function cents(amount: number): number;
export function cents(amount: number | null | undefined): number | null;
export function cents(amount: number | null | undefined): number | null {
  if (amount === null || amount === undefined) return null;
  const whole = Math.round(Number((Math.abs(amount) * 100).toPrecision(15)));
  return amount < 0 && whole > 0 ? -whole : whole;
}

/** The amount whose JSON text has two decimals at most, so that the books get what the owner saw. */
export const bookedAmount = (amount: number): number => cents(amount) / 100;

export const isCurrencyCode = (currency: string): boolean => /^[A-Z]{3}$/.test(currency);

/** "$1,250.00", "€12.50". A currency that is no code is written as it was read. */
export function moneyLabel(amount: number | null, currency: string): string {
  if (amount === null) return 'not read';
  const booked = bookedAmount(amount);
  if (!isCurrencyCode(currency)) return `${booked.toFixed(2)} ${currency}`.trim();
  return booked.toLocaleString('en-US', { style: 'currency', currency, maximumFractionDigits: 2 });
}
