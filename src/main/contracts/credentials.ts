import { service } from './service.ts';

/** The encrypted credential vault and the account session, for areas below the connections. */
export interface CredentialVault {
  /** Null when the secret is missing or can't be decrypted now. */
  readCredentialRow(key: string): string | null;
  /** Fails with a plain sentence, and writes nothing, while no keychain answers. */
  upsertCredentialRow(key: string, value: string): void;
  deleteCredentialRow(key: string): void;
  isSignedIn(): boolean;
  /** The account's access token; null when signed out. */
  ensureFreshAccessToken(skewSeconds?: number): Promise<string | null>;
  refreshAccessToken(): Promise<string | null>;
}

export const credentialVault = service<CredentialVault>('the credential vault');
