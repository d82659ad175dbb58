/*
 * Holds back its children until the query says that the terms are accepted. Agreeing sends the
 * version that the query named and then invalidates the query, so its fresh answer, not a local
 * flag, opens the gate.
 */
import type { ReactNode } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import type { LegalDocument } from '#shared/schemas/account.ts';
import { GatePage } from './GatePage.tsx';

/** Asks once for each version of the terms. */
export function LegalConsentGate({ children }: { children: ReactNode }) {
  const utils = api.useUtils();
  const { data: consent, isPending, refetch } = api.auth.getTermsConsent.useQuery();
  const showError = (error: { message: string }) => toast.error(error.message);
  const openTerms = api.auth.openTerms.useMutation({ onError: showError });
  const acceptTerms = api.auth.acceptTerms.useMutation({
    onSuccess: () => utils.auth.getTermsConsent.invalidate(),
    onError: showError,
  });

  // Drawing nothing keeps the consent page from flashing up for an owner who has already agreed.
  if (isPending) return null;
  if (consent?.accepted) return children;
  // No longer pending and still without data means that the query failed. The children stay held
  // back, and a retry asks again.
  if (!consent) {
    return (
      <GatePage>
        <ErrorState onRetry={() => void refetch()} />
      </GatePage>
    );
  }
  // A button, not an anchor: the page is opened by a mutation, whose failure shows as a toast.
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
