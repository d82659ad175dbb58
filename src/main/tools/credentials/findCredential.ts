import { getNamedCredential, listNamedCredentials } from '#main/connections/index.ts';
import { credentialAliases } from '#main/contracts/credentialAliases.ts';
import { isProvided } from '#main/contracts/service.ts';

const namesToTry = (requestedName: string): string[] => [
  requestedName,
  ...(isProvided(credentialAliases) ? credentialAliases.getUseCredentialNameAliasesFor(requestedName) : []),
];

/** The value of one field, and the name that the credential is stored under. */
export function resolveCredentialField(
  workspaceId: string,
  requestedName: string,
  field: string,
): { storageName: string; value: string } | null {
  for (const storageName of namesToTry(requestedName)) {
    const value = getNamedCredential(workspaceId, storageName, field);
    if (value) return { storageName, value };
  }
  return null;
}

/** The name that a credential is stored under. */
export function resolveCredentialBucketName(workspaceId: string, requestedName: string): string | null {
  const stored = new Set(listNamedCredentials(workspaceId).map(({ name }) => name));
  return namesToTry(requestedName).find((name) => stored.has(name)) ?? null;
}
