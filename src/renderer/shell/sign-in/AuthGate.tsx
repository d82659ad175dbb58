import { useEffect, useState, type ReactNode } from 'react';
import { toast } from 'sonner';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import mark from '#renderer/ui/mark.svg';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { LegalDocument } from '#shared/schemas/account.ts';
import { api } from '../procedures/index.ts';
import { useActiveProjectId } from '../uiStore.ts';
import { useQuit } from '../workspaces/useQuit.ts';
import { LoginForm } from './LoginForm.tsx';
import { useSignInStatus } from './useSignIn.ts';
import { WelcomeCeremony } from './WelcomeCeremony.tsx';

/** Lets only a signed-in owner through to the screens. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { data: status, isFetched } = useSignInStatus();
  if (!isFetched) return <Opening />;
  if (status?.keychainHold) return <KeychainGate isLocked={status.keychainHold === 'locked'} />;
  if (!status?.user || status.tier === 'anonymous') return <LoginWall />;
  return (
    <LegalConsentGate>
      <WelcomeCeremony>{children}</WelcomeCeremony>
    </LegalConsentGate>
  );
}

/** Far more than a usual start takes. */
const SLOW_MS = 3_000;

/** Nothing is answered while a large data file is repaired, unpacked or brought up to date. Who ends Tavrin then begins anew. */
function Opening() {
  const [isSlow, setIsSlow] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsSlow(true), SLOW_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isSlow) return null;
  return (
    <GatePage>
      <h1 className="text-page">Opening your data</h1>
      <p role="status" className="mt-3 text-ink-2">
        After an update or a repair this can take a few minutes. Leave Tavrin open: it goes on by itself.
      </p>
      <Spinner className="mt-6 text-running-ink" />
    </GatePage>
  );
}

function LoginWall() {
  return (
    <GatePage>
      <h1 className="text-page">Get Great Work Done</h1>
      <p className="kind mt-2">Welcome to Tavrin</p>
      <LoginForm />
    </GatePage>
  );
}

/** Stands in for the screens while the keychain has not given out what tells who is signed in. */
function KeychainGate({ isLocked }: { isLocked: boolean }) {
  const { confirm: quit } = useQuit();
  if (isLocked) {
    return (
      <GatePage>
        <h1 className="text-page">Your keychain is locked</h1>
        <p className="mt-3 text-ink-2">
          Tavrin keeps your sign-in and your keys there. Unlock it, then start Tavrin again.
        </p>
        <Button className="mt-6" onClick={quit}>
          Quit Tavrin
        </Button>
      </GatePage>
    );
  }
  return (
    <GatePage>
      <h1 className="text-page">Waiting for your keychain</h1>
      <p role="status" className="mt-3 text-ink-2">
        If your system asks you to unlock it, answer there. Tavrin then goes on by itself.
      </p>
      <Spinner className="mt-6 text-running-ink" />
    </GatePage>
  );
}

/** Asks once for each version of the terms. */
function LegalConsentGate({ children }: { children: ReactNode }) {
  const utils = api.useUtils();
  // What follows would ask for these one after another, and the start would wait for each.
  api.onboarding.getStatus.usePrefetchQuery({ workspaceId: useActiveProjectId() });
  api.projects.list.usePrefetchQuery();
  const { data: consent, isPending, refetch } = api.auth.getTermsConsent.useQuery();
  const showError = (error: { message: string }) => toast.error(error.message);
  const openTerms = api.auth.openTerms.useMutation({ onError: showError });
  const acceptTerms = api.auth.acceptTerms.useMutation({
    onSuccess: () => utils.auth.getTermsConsent.invalidate(),
    onError: showError,
  });

  if (isPending) return null;
  if (consent?.accepted) return children;
  if (!consent) {
    return (
      <GatePage>
        <ErrorState onRetry={() => void refetch()} />
      </GatePage>
    );
  }
  const link = (page: LegalDocument, text: string) => (
    <button
      type="button"
      className="rounded-1 font-medium text-accent-ink underline decoration-line-2 underline-offset-3 hover:decoration-accent-ink"
      onClick={() => openTerms.mutate({ page })}
    >
      {text}
    </button>
  );
  return (
    <GatePage>
      <h1 className="text-page">Before you start</h1>
      <p className="mt-2 text-ink-2">By continuing you agree to the {link('terms', 'terms of service')}.</p>
      <p className="text-ink-2">The {link('privacy', 'privacy policy')} says what happens to your data.</p>
      <Button
        variant="accent"
        className="mt-8 w-full"
        pending={acceptTerms.isPending}
        onClick={() => acceptTerms.mutate({ version: consent.currentVersion })}
      >
        Agree and continue
      </Button>
    </GatePage>
  );
}

/** A page that stands before the screens: the mark and one column in the middle of the window. */
function GatePage({ children }: { children: ReactNode }) {
  return (
    <main className="h-full overflow-auto px-8">
      <div className="mx-auto grid min-h-full w-full max-w-96 content-center justify-items-center py-4 text-center text-balance">
        <img src={mark} alt="Tavrin" className="mb-6 size-14" />
        {children}
      </div>
    </main>
  );
}
