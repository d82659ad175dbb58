import { z } from 'zod';
import {
  acceptTerms,
  getSignInStatus,
  getTermsConsent,
  loginWithGoogle,
  openTerms,
  pollGithubLogin,
  signOut,
  startGithubLogin,
} from '#main/connections/index.ts';
import { LegalDocumentSchema } from '#shared/schemas/account.ts';
import { procedure, router } from './procedure.ts';

export const authRouter = router({
  getStatus: procedure.query(() => getSignInStatus()),
  loginWithGoogle: procedure.mutation(({ signal }) => loginWithGoogle({ signal })),
  startGithubLogin: procedure.mutation(() => startGithubLogin()),
  pollGithubLogin: procedure.mutation(({ signal }) => pollGithubLogin({ signal })),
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
