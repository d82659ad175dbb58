export { api } from './api.ts';
export { createProcedureClient, type ProcedureClient } from './api.ts';
export { createQueryClient } from './api.ts';
export { keepShownCurrent } from './keepShownCurrent.ts';
