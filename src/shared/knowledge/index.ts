export * from './domains.ts';
export * from './knowledgeDocs.ts';
export * from './templates.ts';
export * from './authority.ts';
export * from './contextContract.ts';
