/** Money is shown to the owner in credits, and rooms are given their budgets in them. */
export const CREDITS_PER_DOLLAR = 10;

/** A cost in US dollars as the owner reads it. */
export function formatCredits(usdCost: number | null | undefined): string {
  if (!usdCost || usdCost < 0) return '0 credits';
  const credits = usdCost * CREDITS_PER_DOLLAR;
  if (credits < 0.01) return '<0.01 credits';
  if (credits < 10) return `${credits.toFixed(credits < 1 ? 2 : 1)} credits`;
  return `${Math.round(credits)} credits`;
}

const US_DOLLARS = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' });

/** An amount of the usage report. A cost is never shown as nothing. */
export function formatUsd(amount: number): string {
  if (amount > 0 && amount < 0.005) return '<$0.01';
  return US_DOLLARS.format(amount);
}
