/** Money is shown to the owner in credits, and rooms are given their budgets in them. */
export const CREDITS_PER_DOLLAR = 10;

/** A cost in US dollars as a number of credits, for where their name stands beside it. */
export function creditFigure(usdCost: number | null | undefined): string {
  if (!usdCost || usdCost < 0) return '0';
  const credits = usdCost * CREDITS_PER_DOLLAR;
  if (credits < 0.01) return '<0.01';
  if (credits < 10) return credits.toFixed(credits < 1 ? 2 : 1);
  return Math.round(credits).toLocaleString('en-US');
}

/** A cost in US dollars as the owner reads it. */
export const formatCredits = (usdCost: number | null | undefined): string =>
  `${creditFigure(usdCost)} credits`;
