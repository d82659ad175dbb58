import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { credentialVault } from '#main/contracts/credentials.ts';
import { provide } from '#main/contracts/service.ts';
import { isLateWork } from '#tests/support/lateWork.ts';
import { startModelStandIns, type ModelStandIns } from '#tests/support/standIns/modelStandIns.ts';

interface Credentials {
  /** Provider to the owner's own key. */
  keys: Record<string, string>;
  accessToken: string | null;
}

/** Model vendors on loopback for the tests of a file, and the credentials that each test starts with. */
export function useModelStandIns(options?: Parameters<typeof startModelStandIns>[0]): {
  models: ModelStandIns;
  credentials: Credentials;
} {
  const models = {} as ModelStandIns;
  const credentials: Credentials = { keys: {}, accessToken: null };
  let takeBack: () => void;

  beforeAll(async () => {
    Object.assign(models, await startModelStandIns(options));
    for (const [name, value] of Object.entries(models.env)) {
      if (name.endsWith('_BASE_URL')) vi.stubEnv(name, value);
    }
    takeBack = provide(credentialVault, {
      // Late work of another file would take the replies that were scripted for this one.
      readCredentialRow: (key) =>
        isLateWork() ? null : (credentials.keys[key.replace('apikey:', '')] ?? null),
      upsertCredentialRow: () => {},
      deleteCredentialRow: () => {},
      isSignedIn: () => credentials.accessToken !== null,
      ensureFreshAccessToken: async () => credentials.accessToken,
      refreshAccessToken: async () => credentials.accessToken,
    });
  });

  beforeEach(() => {
    models.forget();
    credentials.keys = { anthropic: 'key-a', openai: 'key-o', google: 'key-g' };
    credentials.accessToken = null;
  });

  afterAll(async () => {
    takeBack();
    vi.unstubAllEnvs();
    await models.stop();
  });

  return { models, credentials };
}
