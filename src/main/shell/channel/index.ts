export { createIPCHandler } from './createIPCHandler.ts';
export type { Router } from './callProcedure.ts';
