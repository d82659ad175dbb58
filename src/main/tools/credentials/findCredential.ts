import {
  credentialHome,
  getNamedCredential,
  getUseCredentialNameAliasesFor,
} from '#main/connections/index.ts';

const namesToTry = (requestedName: string): string[] => [
  requestedName,
  ...getUseCredentialNameAliasesFor(requestedName),
];

/** The saved credentials that a name may mean: the workspace's own before those that the owner keeps for all. */
export function findCredentials(
  workspaceId: string,
  requestedName: string,
): { home: string; storageName: string }[] {
  return namesToTry(requestedName)
    .flatMap((storageName) => {
      const home = credentialHome(workspaceId, storageName);
      return home === null ? [] : { home, storageName };
    })
    .toSorted((a, b) => Number(b.home === workspaceId) - Number(a.home === workspaceId));
}

/** The value of one field, and the name that the credential is stored under. */
export function resolveCredentialField(
  workspaceId: string,
  requestedName: string,
  field: string,
): { storageName: string; value: string } | null {
  for (const { home, storageName } of findCredentials(workspaceId, requestedName)) {
    const value = getNamedCredential(home, storageName, field);
    if (value) return { storageName, value };
  }
  return null;
}

/** The name that a credential is stored under. */
export function resolveCredentialBucketName(workspaceId: string, requestedName: string): string | null {
  return findCredentials(workspaceId, requestedName)[0]?.storageName ?? null;
}
