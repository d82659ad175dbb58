import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { provideLocalAccountService } from '#account-service/host.ts';
import { track } from '#main/analytics/index.ts';
import { appVersion, getAppConfig } from '#main/config/index.ts';
import {
  acceptTerms,
  getTermsConsent,
  pollGithubLogin,
  provideConnections,
  startGithubLogin,
} from '#main/connections/index.ts';
import { desktop, keychain, type Desktop, type Keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { closeDb, markAllPageToursSeen, openWorkspaceDatabase } from '#main/db/index.ts';
import { approveDeviceLogin } from './approveDeviceLogin.ts';

export interface Person {
  name: string;
  email: string;
}

export const ada: Person = { name: 'Ada Lindqvist', email: 'ada@signworks.example' };

/** The files of an owner who has signed in and done nothing else yet. */
let kept: { path: string; content: Buffer }[] | undefined;

/**
 * Leaves in the data folder what signing in leaves there, by the same calls as the window's, before Tavrin starts on it.
 * A process signs in once and hands out copies, so `secrets` must have the same key each time.
 */
export async function signInBeforehand(secrets: Keychain, before?: () => void): Promise<void> {
  const { userDataDir, dbPath } = getAppConfig();
  provide(keychain, secrets);
  provide(desktop, { openExternal: async () => {} } as Partial<Desktop> as Desktop);
  provideConnections();
  const withDatabase = async (work: () => void | Promise<void>) => {
    openWorkspaceDatabase(dbPath, { appVersion });
    try {
      await work();
    } finally {
      closeDb();
    }
  };

  if (kept) {
    for (const { path, content } of kept) {
      const file = join(userDataDir, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, content, { mode: 0o600 });
    }
  } else {
    await withDatabase(signIn);
    kept = readdirSync(userDataDir, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .map((file) => ({ path: relative(userDataDir, file), content: readFileSync(file) }));
  }
  if (before) await withDatabase(before);
}

async function signIn(): Promise<void> {
  const stopAccountService = provideLocalAccountService(getAppConfig().userDataDir);
  try {
    const { verificationUri } = await startGithubLogin();
    await approveDeviceLogin(verificationUri, ada);
    await pollGithubLogin();
  } finally {
    await stopAccountService();
  }
  track('onboarding', 'auth.signup_completed', {});
  acceptTerms(getTermsConsent().currentVersion);
  markAllPageToursSeen();
}
