import { credentialVault } from '#main/contracts/credentials.ts';
import { keychain } from '#main/contracts/desktop.ts';

/** The names under which the vendors' own libraries look for their keys. */
const KEY_VARIABLES = {
  anthropic: 'ANTHROPIC_API_KEY',
  openai: 'OPENAI_API_KEY',
  google: 'GEMINI_API_KEY',
} as const satisfies Partial<Record<ApiKeyProvider, string>>;

/** Where the owner's own key for a provider stands in the vault. */
export const API_KEY_KEYS = {
  anthropic: 'apikey:anthropic',
  openai: 'apikey:openai',
  google: 'apikey:google',
  tavily: 'apikey:tavily',
} as const;

export type ApiKeyProvider = keyof typeof API_KEY_KEYS;

export const API_KEY_PROVIDER_NAMES: Readonly<Record<ApiKeyProvider, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  google: 'Google',
  tavily: 'Tavily',
};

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

/** Gives Tavrin the keys of the stood-in models that it was started with. Keys of the owner's own stay. */
export function storeOfflineKeys(env: NodeJS.ProcessEnv): void {
  for (const provider of ['anthropic', 'openai', 'google'] as const) {
    const key = env[KEY_VARIABLES[provider]];
    if (key && getApiKey(provider) === null) storeApiKey(provider, key);
  }
}
