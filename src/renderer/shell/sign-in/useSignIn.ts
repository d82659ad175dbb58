import { useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import type { DeviceLogin } from '#shared/schemas/account.ts';
import { useRefreshAuth } from './accountChange.ts';

type SignInMethod = 'google' | 'device';

type SignInState =
  | { phase: 'idle' }
  /** The owner is in their browser; `login` is what they approve there, once it is known. */
  | { phase: 'waiting'; method: SignInMethod; login: DeviceLogin | null }
  | { phase: 'failed'; method: SignInMethod; message: string };

/** One sign-in at a time: starting another or cancelling leaves the one before behind. */
export function useSignIn() {
  const utils = api.useUtils();
  const refreshAuth = useRefreshAuth();
  const google = api.auth.loginWithGoogle.useMutation();
  const startDevice = api.auth.startGithubLogin.useMutation();
  const pollDevice = api.auth.pollGithubLogin.useMutation();
  const [state, setState] = useState<SignInState>({ phase: 'idle' });
  const attempt = useRef(0);

  const start = async (method: SignInMethod) => {
    const own = ++attempt.current;
    const isCurrent = () => own === attempt.current;
    setState({ phase: 'waiting', method, login: null });
    const signIn = async () => {
      if (method === 'google') return google.mutateAsync();
      const login = await startDevice.mutateAsync();
      if (!isCurrent()) return null;
      setState({ phase: 'waiting', method, login });
      return pollDevice.mutateAsync();
    };
    try {
      const signedIn = await signIn();
      if (!signedIn) return;
      const event = signedIn.isNewUser ? 'auth.signup_completed' : 'auth.login_succeeded';
      // Recording must not disturb the work that it records.
      utils.client.analytics.trackOnboarding.mutate({ event }).catch(() => {});
      // Also after a cancelled attempt: who approves it in the browser is signed in all the same.
      await refreshAuth();
      if (isCurrent()) setState({ phase: 'idle' });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      if (isCurrent()) setState({ phase: 'failed', method, message });
    }
  };

  const cancel = () => {
    attempt.current++;
    setState({ phase: 'idle' });
  };

  return { state, start, cancel };
}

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
