import { createTRPCReact } from '@trpc/react-query';
import type { AppRouter } from '#main/router/index.ts';

/** The procedures as hooks for components: `api.rooms.list.useQuery({ workspaceId })`. */
export const api = createTRPCReact<AppRouter>();
