import { useQueryClient } from '@tanstack/react-query';
import { getQueryKey } from '@trpc/react-query';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { forgetFieldTexts } from '../unsentWork.ts';

/** Drops what was read for the account before, so that a late answer is never kept for the next one. */
export function useRefreshAuth(): () => Promise<void> {
  const utils = api.useUtils();
  const queryClient = useQueryClient();
  return async () => {
    const queryKey = getQueryKey(api.orgArm);
    await queryClient.cancelQueries({ queryKey });
    await queryClient.resetQueries({ queryKey });
    // Not awaited: an organization that is out of reach must not hold up signing in.
    void queryClient.resetQueries({ queryKey: getQueryKey(api.orgSharedDocs) });
    // Each account agrees to the terms itself. Screens that are open stay as they are while this is asked again.
    queryClient.removeQueries({ queryKey: getQueryKey(api.auth.getTermsConsent), type: 'inactive' });
    void utils.auth.getTermsConsent.invalidate();
    await utils.auth.getStatus.invalidate();
    // The account decides which keys are lent and which data sources are ready.
    await utils.settings.getManagedCredentialAvailability.invalidate();
    await queryClient.invalidateQueries({ queryKey: getQueryKey(api.rfp) });
  };
}

const ACCOUNT_PREFIXES = ['tavrin-draft:', 'tavrin-add-to-team-closed:'];

function clearSignedOutBrowserStorage(local?: Storage, session?: Storage): void {
  try {
    (session ?? sessionStorage).clear();
  } catch {
    // A storage that cannot be reached has kept nothing.
  }
  try {
    const storage = local ?? localStorage;
    const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '');
    for (const key of keys)
      if (ACCOUNT_PREFIXES.some((prefix) => key.startsWith(prefix))) storage.removeItem(key);
  } catch {
    // As above.
  }
}

export function useSignOut() {
  const refreshAuth = useRefreshAuth();
  return api.auth.logout.useMutation({
    onSuccess: () =>
      refreshAuth().finally(() => {
        clearSignedOutBrowserStorage();
        forgetFieldTexts();
      }),
    onError: (error) => toast.error(error.message),
  });
}
