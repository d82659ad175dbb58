import { z } from 'zod';
import { ServiceError } from '#main/lib/index.ts';
import {
  API_KEY_PROVIDER_NAMES,
  API_KEY_PROVIDERS,
  deleteApiKey,
  getApiKey,
  readApiKeyCheck,
  storeApiKey,
  testApiKey,
  type ApiKeyProvider,
} from '#main/models/index.ts';
import { searchWeb } from '#main/web/index.ts';
import { withoutBlanks } from '#shared/withoutBlanks.ts';
import { procedure } from './procedure.ts';

const ofProvider = z.object({ provider: z.enum(API_KEY_PROVIDERS) });

/** Keys shorter than this would be half given away by their preview. */
const MIN_PREVIEWED_CHARS = 16;

const forEachProvider = <Value>(read: (provider: ApiKeyProvider) => Value) =>
  Object.fromEntries(API_KEY_PROVIDERS.map((provider) => [provider, read(provider)])) as Record<
    ApiKeyProvider,
    Value
  >;

/** Enough to tell two keys apart. */
function previewOf(key: string | null): string | null {
  if (key === null) return null;
  return key.length < MIN_PREVIEWED_CHARS ? '••••' : `${key.slice(0, 3)}…${key.slice(-4)}`;
}

/** The owner's own keys, in the group of settings. They go in and never come out. */
export const apiKeyProcedures = {
  getApiKeyStatus: procedure.query(() => forEachProvider((provider) => getApiKey(provider) !== null)),
  getApiKeyPreviews: procedure.query(() => forEachProvider((provider) => previewOf(getApiKey(provider)))),
  getApiKeyChecks: procedure.query(() => forEachProvider(readApiKeyCheck)),

  /** Saves a key unless its provider refuses it: the one before it goes on working. */
  tryApiKey: procedure
    .input(
      ofProvider.extend({
        key: z.string().transform(withoutBlanks).pipe(z.string().min(1, 'Paste the key first')),
      }),
    )
    .mutation(async ({ input: { provider, key } }) => {
      const test = await testApiKey(provider, searchWeb, key);
      if (test.rejected) {
        const message = `${API_KEY_PROVIDER_NAMES[provider]} did not accept this key. Copy it again, all of it, from your account there.`;
        throw new ServiceError('BAD_REQUEST', message);
      }
      storeApiKey(provider, key);
      return test;
    }),

  deleteApiKey: procedure.input(ofProvider).mutation(({ input }) => {
    deleteApiKey(input.provider);
    return { success: true };
  }),

  testApiKey: procedure.input(ofProvider).mutation(({ input }) => {
    if (getApiKey(input.provider) === null) {
      throw new ServiceError('BAD_REQUEST', 'No API key configured for this provider');
    }
    return testApiKey(input.provider, searchWeb);
  }),
};
