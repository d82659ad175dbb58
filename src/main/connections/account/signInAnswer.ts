import { z } from 'zod';
import { keychain } from '#main/contracts/desktop.ts';
import { AccountUserSchema, type AccountUser } from '#shared/schemas/account.ts';
import { storeTokens } from './session.ts';

/** What the account service answers when a sign-in is complete. */
export const SignInAnswerSchema = z.object({
  accessToken: z.string().min(1),
  refreshToken: z.string().min(1),
  /** Kept as it came, with whatever else the service says of the owner. */
  user: AccountUserSchema.loose(),
  isNewUser: z.boolean().default(false),
});

export interface SignIn {
  user: AccountUser;
  isNewUser: boolean;
}

/** Fails with what to do before the owner goes through a sign-in that could not be kept. */
export function requireKeychain(): void {
  keychain.encryptString('');
}

/** Keeps the session and hands on what the window may know of it. */
export function completeSignIn(answer: z.infer<typeof SignInAnswerSchema>): SignIn {
  storeTokens(answer.accessToken, answer.refreshToken, answer.user);
  return { user: answer.user, isNewUser: answer.isNewUser };
}
