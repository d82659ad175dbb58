import { getApiKey, storeApiKey, type ApiKeyProvider } from './apiKeys.ts';

/** The names under which the vendors' own libraries look for their keys. */
const KEY_VARIABLES = {
  anthropic: 'ANTHROPIC_API_KEY',
  openai: 'OPENAI_API_KEY',
  google: 'GEMINI_API_KEY',
} as const satisfies Partial<Record<ApiKeyProvider, string>>;

/** Gives Tavrin the keys of the stood-in models that it was started with. Keys of the owner's own stay. */
export function storeOfflineKeys(env: NodeJS.ProcessEnv): void {
  for (const provider of ['anthropic', 'openai', 'google'] as const) {
    const key = env[KEY_VARIABLES[provider]];
    if (key && getApiKey(provider) === null) storeApiKey(provider, key);
  }
}
