export { createIPCHandler } from './createIPCHandler.ts';
