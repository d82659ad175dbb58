export * from './actions.ts';
export * from './bands.ts';
export * from './categories.ts';
export * from './content.ts';
export * from './decisionCardChecks.ts';
export * from './runSummary.ts';
export { chipForDeadline, hoursUntil, PRIORITY_RANK, RANK, rankFor } from './rankFor.ts';
export * from './decisionCard.ts';
export * from './setupCard.ts';
