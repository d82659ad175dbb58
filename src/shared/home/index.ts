export * from './agenda.ts';
export * from './cardKeys.ts';
export * from './decisionScore.ts';
export * from './feedItem.ts';
export * from './programWork.ts';
export * from './selection.ts';
export * from './surface.ts';
