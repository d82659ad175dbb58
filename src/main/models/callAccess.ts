import { localAccountService } from '#main/contracts/accountService.ts';
import { credentialVault } from '#main/contracts/credentials.ts';

/** What a model call on the owner's account needs. */

/** Null when the owner is signed out. */
export async function accountAccessToken(): Promise<string | null> {
  return credentialVault.ensureFreshAccessToken();
}

/** The service that works for the owner's account with keys of its own; undefined when there is none. */
export const onlineServiceUrl = (): string | undefined =>
  (process.env.TAVRIN_PROXY_URL?.trim() || process.env.TAVRIN_AUTH_URL?.trim())?.replace(/\/+$/, '') ||
  undefined;

/** Whether the owner's account reaches models. The account service on this computer offers none. */
export const isManagedRouteAvailable = (): boolean =>
  onlineServiceUrl() !== undefined && credentialVault.isSignedIn();

/** Where models are reached through the owner's account. May carry a secret: never log or show it. */
export async function managedProxyUrl(): Promise<string> {
  return onlineServiceUrl() ?? (await localAccountService.baseUrl()).replace(/\/+$/, '');
}
