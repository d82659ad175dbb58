import { z } from 'zod';
import {
  API_KEY_PROVIDERS,
  deleteApiKey,
  getApiKey,
  readApiKeyCheck,
  storeApiKey,
  testApiKey,
  type ApiKeyProvider,
} from '#main/models/index.ts';
import { searchWeb } from '#main/web/index.ts';
import { procedure, ProcedureError } from './procedure.ts';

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

  setApiKey: procedure
    .input(ofProvider.extend({ key: z.string().trim().min(1, 'Paste the key first') }))
    .mutation(({ input }) => {
      storeApiKey(input.provider, input.key);
      return { success: true };
    }),

  deleteApiKey: procedure.input(ofProvider).mutation(({ input }) => {
    deleteApiKey(input.provider);
    return { success: true };
  }),

  testApiKey: procedure.input(ofProvider).mutation(({ input }) => {
    if (getApiKey(input.provider) === null) {
      throw new ProcedureError({ code: 'BAD_REQUEST', message: 'No API key configured for this provider' });
    }
    return testApiKey(input.provider, searchWeb);
  }),
};
