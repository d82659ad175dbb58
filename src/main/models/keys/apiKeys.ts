import { credentialVault } from '#main/contracts/credentials.ts';
import { keychain } from '#main/contracts/desktop.ts';

/** Where the owner's own key for a provider stands in the vault. */
export const API_KEY_KEYS = {
  anthropic: 'apikey:anthropic',
  openai: 'apikey:openai',
  google: 'apikey:google',
  tavily: 'apikey:tavily',
} as const;

export type ApiKeyProvider = keyof typeof API_KEY_KEYS;

export const API_KEY_PROVIDERS = Object.keys(API_KEY_KEYS) as ApiKeyProvider[];

export function storeApiKey(provider: ApiKeyProvider, key: string): void {
  if (!keychain.isEncryptionAvailable()) {
    throw new Error('OS-level encryption is not available on this system');
  }
  credentialVault.upsertCredentialRow(API_KEY_KEYS[provider], key.trim());
}

/** Read anew each time, so that a saved key holds for the next call. Null when none can be read. */
export function getApiKey(provider: ApiKeyProvider): string | null {
  return credentialVault.readCredentialRow(API_KEY_KEYS[provider])?.trim() || null;
}

export function deleteApiKey(provider: ApiKeyProvider): void {
  credentialVault.deleteCredentialRow(API_KEY_KEYS[provider]);
}
