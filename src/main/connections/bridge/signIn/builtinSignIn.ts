import { findTemplate } from '../../catalog/integrationCatalog.ts';
import { isRemoteIntegration } from '#shared/integrationTemplate.ts';
import { getConnectionCredential, TOKENS_KEY } from '../../vault/connectionCredentials.ts';

/** The stored values without which an integration has nobody to act for. */
function signInFields(integrationId: string): string[] {
  const template = findTemplate(integrationId);
  if (!template) return [];
  if (isRemoteIntegration(template)) return [TOKENS_KEY];
  const keys = (template.credentialFields ?? []).filter((field) => field.required).map((field) => field.key);
  return template.oauth ? [template.oauth.tokenField, ...keys] : keys;
}

/** Whether an integration can't connect before the owner has signed in to its service or entered its key. */
export const builtinNeedsSignIn = (integrationId: string): boolean => signInFields(integrationId).length > 0;

/** Whether a connection lacks that sign-in, so that connecting again can't succeed without the owner. */
export const builtinSignInMissing = (connectionId: string, integrationId: string): boolean =>
  signInFields(integrationId).some((field) => !getConnectionCredential(connectionId, field));
