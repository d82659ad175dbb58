export * from './expenseActions.ts';
export * from './expenseCandidate.ts';
export * from './expensePicks.ts';
export * from './expenseStage.ts';
export * from './importability.ts';
export * from './money.ts';
export * from './ownerTexts.ts';
export * from './receiptMatch.ts';
