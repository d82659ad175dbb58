import { api } from '../procedures/index.ts';
import { resolveUserIdentity, type UserIdentity } from './resolveUserIdentity.ts';

const fresh = { staleTime: 60_000 };

/** What the owner chose, and what their account says. */
export function useUserProfile() {
  const { data: profile } = api.settings.getUserProfile.useQuery(undefined, fresh);
  const { data: account } = api.auth.getStatus.useQuery(undefined, fresh);
  return {
    chosenName: profile?.name ?? '',
    chosenAvatar: profile?.avatar ?? '',
    accountName: account?.user?.name,
    accountAvatarUrl: account?.user?.avatarUrl,
  };
}

/** How the owner appears everywhere in the window. */
export const useUserIdentity = (): UserIdentity => resolveUserIdentity(useUserProfile());
