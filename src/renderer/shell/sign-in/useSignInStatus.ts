import { api } from '#renderer/shell/procedures/index.ts';

const KEYCHAIN_POLL_MS = 400;

/**
 * Signing in or out invalidates it; otherwise it holds for five minutes. After a failure the owner
 * asks again: the login wall, which reads it too, must not start another call by appearing.
 */
export const useSignInStatus = () =>
  api.auth.getStatus.useQuery(undefined, {
    staleTime: 300_000,
    retryOnMount: false,
    refetchInterval: ({ state }) => (state.data?.keychainHold ? KEYCHAIN_POLL_MS : false),
    // The keychain's own question may cover the window.
    refetchIntervalInBackground: true,
  });
