export { api } from './api.ts';
export { createProcedureClient, type ProcedureClient } from './createProcedureClient.ts';
export { createQueryClient } from './createQueryClient.ts';
