/*
 * Offers sign-in, sign-out and consent to the terms as procedures over the connections module.
 * Google takes a single call that lasts until the sign-in settles, while GitHub takes two: one to
 * start and one to poll. Both waiting calls hand on their abort signal and bring the window
 * forward once the owner is signed in.
 */
import { z } from 'zod';
import {
  acceptTerms,
  hasKnownOwner,
  getSignInStatus,
  getTermsConsent,
  loginWithGoogle,
  openTerms,
  pollGithubLogin,
  signOut,
  startGithubLogin,
} from '#main/connections/index.ts';
import { application } from '#main/contracts/application.ts';
import { LegalDocumentSchema, type SignInStatus } from '#shared/schemas/account.ts';
import { procedure, router } from './procedure.ts';

/** The owner has signed in in their browser, which lies over the window by now. */
async function thenShowWindow<T>(signingIn: Promise<T>): Promise<T> {
  // A sign-in that fails or is aborted throws here, so the window is not brought forward for it.
  const signedIn = await signingIn;
  application.showWindow();
  return signedIn;
}

export const authRouter = router({
  getStatus: procedure.query((): SignInStatus => ({
    ...getSignInStatus(),
    isReturning: hasKnownOwner(),
    keychainHold: application.keychainHold(),
  })),
  loginWithGoogle: procedure.mutation(({ signal }) => thenShowWindow(loginWithGoogle({ signal }))),
  startGithubLogin: procedure.mutation(() => startGithubLogin()),
  pollGithubLogin: procedure.mutation(({ signal }) => thenShowWindow(pollGithubLogin({ signal }))),
  logout: procedure.mutation(() => {
    signOut();
    return { success: true };
  }),
  getTermsConsent: procedure.query(() => getTermsConsent()),
  acceptTerms: procedure.input(z.object({ version: z.string() })).mutation(({ input }) => {
    acceptTerms(input.version);
    return { success: true };
  }),
  openTerms: procedure.input(z.object({ page: LegalDocumentSchema })).mutation(async ({ input }) => {
    await openTerms(input.page);
    return { success: true };
  }),
});
