import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { playbookSourceNamed } from '../sources/sourceCredentials.ts';
import { listNamedCredentials, storeNamedCredential, type NamedCredential } from './namedCredentials.ts';

/** Data sources keep theirs under names of this family; the owner edits those with the source. */
const SOURCE_PREFIX = 'mcp:';

/** Two names that differ only in case and separators would be mistaken for each other. */
export class CredentialNameTakenError extends Error {
  override readonly name = 'CredentialNameTakenError';

  constructor(name: string, existing: string) {
    super(
      `Credential name "${name}" collides with existing credential "${existing}" (case- and separator-insensitive match). Pick the existing name or rename it first.`,
    );
  }
}

export function canonicalCredentialName(name: string): string {
  return name.toLowerCase().replace(/[_.-]/g, '');
}

/** The credentials that the owner keeps by hand, without their values. */
export function listWebsiteCredentials(): NamedCredential[] {
  return listNamedCredentials(DEFAULT_WORKSPACE_ID).filter(({ name }) => !name.startsWith(SOURCE_PREFIX));
}

/**
 * The workspace that keeps the credential which work in `workspaceId` means by this name, with its approvals: its
 * own, or else the one where the owner's are saved. Null when there is no such credential.
 */
export function credentialHome(workspaceId: string, name: string): string | null {
  const isNamed = (credential: NamedCredential) => credential.name === name;
  if (listNamedCredentials(workspaceId).some(isNamed)) return workspaceId;
  return listWebsiteCredentials().some(isNamed) && !playbookSourceNamed(name) ? DEFAULT_WORKSPACE_ID : null;
}

/** Adds a credential or sets one field of an existing one. */
export function saveWebsiteCredential({
  name,
  field,
  value,
}: {
  name: string;
  field: string;
  value: string;
}) {
  const existing = listWebsiteCredentials();
  if (!existing.some((credential) => credential.name === name)) {
    const canonical = canonicalCredentialName(name);
    const taken = existing.find((credential) => canonicalCredentialName(credential.name) === canonical);
    if (taken) throw new CredentialNameTakenError(name, taken.name);
  }
  storeNamedCredential(DEFAULT_WORKSPACE_ID, name, field, value);
}
