import { QueryClient } from '@tanstack/react-query';
import { createTRPCClient, type TRPCClient } from '@trpc/client';
import { createTRPCReact } from '@trpc/react-query';
import type { AppRouter } from '#main/router/index.ts';
import { patchedIpcLink } from './ipcLink.ts';

/** The procedures as hooks for components: `api.rooms.list.useQuery({ workspaceId })`. */
export const api = createTRPCReact<AppRouter>();

/** Every procedure of the main process under its group and name, for calls outside components. */
export type ProcedureClient = TRPCClient<AppRouter>;

export function createProcedureClient(): ProcedureClient {
  return createTRPCClient<AppRouter>({ links: [patchedIpcLink()] });
}

export function createQueryClient(): QueryClient {
  return new QueryClient({
    defaultOptions: {
      // The main process answers without a network, so nothing waits for one.
      queries: { retry: 1, staleTime: 30_000, refetchOnWindowFocus: false, networkMode: 'always' },
      mutations: { networkMode: 'always' },
    },
  });
}
