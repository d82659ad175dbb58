import { and, gte, lt } from 'drizzle-orm';
import { z } from 'zod';
import { desktop } from '#main/contracts/desktop.ts';
import { appSettings, getAppSetting, rowCount, setAppSetting, timestamp } from '#main/db/index.ts';
import type { LegalDocument, TermsConsent } from '#shared/schemas/account.ts';
import { legalDocumentUrl } from './accountSettings.ts';
import { signedInUser } from './session.ts';

/** With a newer version every owner is asked again. */
export const CURRENT_TERMS_VERSION = '2026-07-11';

const ConsentSchema = z.object({ version: z.string(), accountId: z.string(), acceptedAt: z.string() });

const consentKey = (accountId: string) => `terms_consent:${accountId}`;

export function getTermsConsent(): TermsConsent {
  const user = signedInUser();
  return {
    accepted: user !== null && acceptedVersion(user.id) === CURRENT_TERMS_VERSION,
    currentVersion: CURRENT_TERMS_VERSION,
  };
}

/** `version` is the one that the owner was shown. */
export function acceptTerms(version: string): void {
  const user = signedInUser();
  if (!user) throw new Error('Sign in first, then accept the terms.');
  if (version !== CURRENT_TERMS_VERSION) {
    throw new Error('The terms have changed. Please read the current version and accept it.');
  }
  const consent: z.infer<typeof ConsentSchema> = { version, accountId: user.id, acceptedAt: timestamp() };
  setAppSetting(consentKey(user.id), JSON.stringify(consent));
}

/** Shows a document in the owner's browser. The window never learns the address, which can carry a secret. */
export async function openTerms(page: LegalDocument): Promise<void> {
  const address = await legalDocumentUrl(page);
  try {
    await desktop.openExternal(address);
  } catch {
    // Without a cause: it may quote the address.
    throw new Error(
      'Tavrin could not open your browser. Check that your system has a default browser, then try again.',
    );
  }
}

/** Whether somebody has signed in here before, whose work is still here. */
export const hasKnownOwner = (): boolean =>
  rowCount(appSettings, and(gte(appSettings.key, 'terms_consent:'), lt(appSettings.key, 'terms_consent;'))) >
  0;

function acceptedVersion(accountId: string): string | null {
  const stored = getAppSetting(consentKey(accountId));
  if (!stored) return null;
  try {
    return ConsentSchema.parse(JSON.parse(stored)).version;
  } catch {
    return null;
  }
}
