import { localAccountService } from '#main/contracts/accountService.ts';
import type { LegalDocument, SignInStatus } from '#shared/schemas/account.ts';

/** Without one, the account service that runs on this computer is used. */
const configuredServiceUrl = () => process.env.TAVRIN_AUTH_URL?.trim().replace(/\/+$/, '') || null;

export const googleClientId = () => process.env.TAVRIN_GOOGLE_CLIENT_ID?.trim() || null;

/** Starts the service on this computer when it is needed. Its address carries a secret: never log or show it. */
export async function authServiceUrl(): Promise<string> {
  return configuredServiceUrl() ?? (await localAccountService.baseUrl()).replace(/\/+$/, '');
}

/** Where the owner reads the terms or the privacy policy. */
export async function legalDocumentUrl(page: LegalDocument): Promise<string> {
  const configured = page === 'terms' ? process.env.TAVRIN_TERMS_URL : process.env.TAVRIN_PRIVACY_URL;
  return configured?.trim() || localAccountService.documentUrl(page);
}

export function signInMethods(): SignInStatus['methods'] {
  const online = configuredServiceUrl() !== null;
  return { google: online && googleClientId() !== null, github: online, thisComputer: !online };
}
