export * from './opportunityFields.ts';
