export * from './diagnostics/index.ts';
export * from './feedback/index.ts';
export * from './interrupted-turns/index.ts';
export * from './projects/index.ts';
export * from './search/index.ts';
export * from './voice/index.ts';
