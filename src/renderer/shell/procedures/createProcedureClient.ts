import { createTRPCClient, type TRPCClient } from '@trpc/client';
import type { AppRouter } from '#main/router/index.ts';
import { patchedIpcLink } from './patchedIpcLink.ts';

/** Every procedure of the main process under its group and name, for calls outside components. */
export type ProcedureClient = TRPCClient<AppRouter>;

export function createProcedureClient(): ProcedureClient {
  return createTRPCClient<AppRouter>({ links: [patchedIpcLink()] });
}
