import {
  deleteCredentialRow,
  deleteCredentialRowsUnder,
  readCredentialRow,
  upsertCredentialRow,
} from './credentialRows.ts';

/** Fields that the OAuth client of a remote connection keeps; no integration names a field like these. */
export const CLIENT_INFO_KEY = '__oauth_client_info__';
export const TOKENS_KEY = '__oauth_tokens__';
export const CODE_VERIFIER_KEY = '__oauth_code_verifier__';
/** Where the server describes who signs its owners in, as far as it named a place of its own. */
export const RESOURCE_METADATA_KEY = '__oauth_resource_metadata__';

const prefixOf = (connectionId: string) => `connection:${connectionId}:` as const;

export function storeConnectionCredential(connectionId: string, field: string, value: string): void {
  upsertCredentialRow(prefixOf(connectionId) + field, value);
}

/** Null when absent or when it cannot be decrypted any more. */
export function getConnectionCredential(connectionId: string, field: string): string | null {
  return readCredentialRow(prefixOf(connectionId) + field);
}

export function deleteConnectionCredential(connectionId: string, field: string): void {
  deleteCredentialRow(prefixOf(connectionId) + field);
}

export function deleteConnectionCredentials(connectionId: string): void {
  deleteCredentialRowsUnder(prefixOf(connectionId));
}
