/** Roomy, because a call holds about four times its cost while it runs: a long context takes 30 credits. */
export const DEFAULT_PROGRAM_ROOM_MONTHLY_BUDGET_CREDITS = 500;

/** What is set aside for the answer of a call that names no cap. */
export const PROGRAM_ROOM_MAX_OUTPUT_TOKENS = 16_000;

export const MIN_RESERVATION_CREDITS = 0.01;
