import { z } from 'zod';

/** The signed-in owner, as the account service describes them. */
export const AccountUserSchema = z.object({
  id: z.string(),
  email: z.string(),
  name: z.string().nullish(),
  emailVerified: z.boolean().default(false),
  avatarUrl: z.string().nullish(),
});
export type AccountUser = z.infer<typeof AccountUserSchema>;

/** The keychain has not answered yet, or has refused to give the key out. */
export type KeychainHold = 'waiting' | 'locked';

/** What the window needs to decide between the sign-in screen and the rest. */
export interface SignInStatus {
  tier: 'anonymous' | 'registered';
  user: AccountUser | null;
  /** The ways to sign in that are configured; `thisComputer` when the service runs here. */
  methods: { google: boolean; github: boolean; thisComputer: boolean };
  /** Somebody has signed in here before, and his work is here. */
  isReturning?: boolean | undefined;
  /** While this is set, the rest says nothing about who is signed in. */
  keychainHold?: KeychainHold | undefined;
}

/** What the owner needs to approve a device login. The page has been opened in their browser already. */
export interface DeviceLogin {
  verificationUri: string;
  userCode: string;
  /** In seconds. */
  expiresIn: number;
}

/** Whether the signed-in owner has agreed to the current terms. `auth.openTerms` shows the documents. */
export interface TermsConsent {
  accepted: boolean;
  currentVersion: string;
}

export const LegalDocumentSchema = z.enum(['terms', 'privacy']);
export type LegalDocument = z.infer<typeof LegalDocumentSchema>;
