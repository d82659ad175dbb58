export * from './catalog.ts';
export * from './proposal.ts';
