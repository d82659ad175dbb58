export * from './limits.ts';
export * from './receipts.ts';
export * from './rowStates.ts';
export * from './tabs.ts';
export * from './triageAnswer.ts';
export * from './topics.ts';
export * from './views.ts';
export * from './where.ts';
