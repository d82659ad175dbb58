import type { CatalogEntry } from '#shared/integrationTemplate.ts';
import { readSignInClient } from '../authorization/signInClient.ts';
import { isPublicClient, resolveOAuthCredentials } from '../bridge/signIn/oauthClients.ts';
import { INTEGRATION_CATALOG } from '../catalog/integrationCatalog.ts';
import { getConnectionCredential } from '../vault/connectionCredentials.ts';
import { catalogTemplateOf, requireConnection } from './connectionRow.ts';

/** The catalog, with the ways of signing in that work in this installation. */
export const listCatalogEntries = (): CatalogEntry[] =>
  INTEGRATION_CATALOG.map((template) => ({
    ...template,
    hasEmbeddedOAuth: Boolean(template.hasEmbeddedOAuth && resolveOAuthCredentials(template.id)),
    isPublicClient: isPublicClient(template.id),
  }));

export interface StoredSetup {
  /** The settings, which are no secrets. */
  values: Record<string, string>;
  /** Which credentials have a value. The values stay here. */
  storedKeys: string[];
  /** The client of the last sign-in, with which the owner can sign in again. */
  clientId: string | null;
}

/** What the form of a connection starts from. */
export function readStoredSetup(connectionId: string): StoredSetup {
  const { configFields = [], credentialFields = [] } =
    catalogTemplateOf(requireConnection(connectionId).config) ?? {};
  const stored = (key: string) => getConnectionCredential(connectionId, key);
  return {
    values: Object.fromEntries(
      configFields.flatMap(({ key }) => {
        const value = stored(key);
        return value === null ? [] : [[key, value]];
      }),
    ),
    storedKeys: credentialFields.map(({ key }) => key).filter(stored),
    clientId: readSignInClient(connectionId)?.clientId ?? null,
  };
}
