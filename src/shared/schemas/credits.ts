/** Money is shown to the owner in credits, and rooms are given their budgets in them. */
export const CREDITS_PER_DOLLAR = 10;
