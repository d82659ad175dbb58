import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useSignInStatus } from '#renderer/shell/sign-in/useSignIn.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';

export type OrgAnswers = inferRouterOutputs<AppRouter>['orgSharedDocs'];
export type ListedItem = OrgAnswers['status']['docs'][number];

const MEMBERSHIP_HOLDS_MS = 300_000;

/** What the owner confirms is read anew each time, and does not change while they look at it. */
export const ONE_LOOK = {
  gcTime: 0,
  staleTime: 0,
  retry: false,
  refetchOnWindowFocus: false,
  refetchOnReconnect: false,
} as const;

/** Whether there is anybody to share with. Being signed in is not enough, and until it is known there is nobody. */
export function useHasOrganization(): boolean {
  const isSignedIn = useSignInStatus().data?.tier === 'registered';
  const { data } = api.orgSharedDocs.status.useQuery(
    { workspaceId: useActiveProjectId() },
    { enabled: isSignedIn, staleTime: MEMBERSHIP_HOLDS_MS, retry: false },
  );
  return isSignedIn && data?.enabled === true;
}
