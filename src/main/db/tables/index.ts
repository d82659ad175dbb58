import * as tables from './all.ts';

export * from './all.ts';

/** The registry that every connection is opened with: each table under its own name. */
export const schema = Object.freeze({ ...tables });
