import { auditTrail, getDb } from '#main/db/index.ts';
import {
  credentialKeysUnder,
  deleteCredentialRow,
  readCredentialRow,
  upsertCredentialRow,
} from './credentialRows.ts';
import { revokeHostBindings } from './hostApprovals.ts';

/** Shorter texts turn up by chance, so they could not be masked in what a run shows and stores. */
export const MIN_SECRET_LENGTH = 8;

export class SecretTooShortError extends Error {
  override readonly name = 'SecretTooShortError';

  constructor() {
    super(`Credential value must be at least ${MIN_SECRET_LENGTH} characters`);
  }
}

export interface NamedCredential {
  name: string;
  /** Sorted. */
  fields: string[];
}

/** A name may hold colons, a field never does: the last colon of a key parts them. */
const workspacePrefix = (workspaceId: string) => `named:${workspaceId}:` as const;
const credentialPrefix = (workspaceId: string, name: string) =>
  `${workspacePrefix(workspaceId)}${name}:` as const;

export function storeNamedCredential(workspaceId: string, name: string, field: string, value: string): void {
  if (value.length < MIN_SECRET_LENGTH) throw new SecretTooShortError();
  getDb().transaction(() => {
    upsertCredentialRow(credentialPrefix(workspaceId, name) + field, value);
    record('credential.store', workspaceId, name, [field]);
  });
}

/** Null when absent or when it cannot be decrypted any more. */
export function getNamedCredential(workspaceId: string, name: string, field: string): string | null {
  return readCredentialRow(credentialPrefix(workspaceId, name) + field);
}

export function deleteNamedCredentialField(workspaceId: string, name: string, field: string): void {
  deleteFields(workspaceId, name, (stored) => stored === field);
}

export function deleteNamedCredential(workspaceId: string, name: string): void {
  deleteFields(workspaceId, name, () => true);
}

/** With the last field go the hosts approved for it: a later credential of that name starts with none. */
function deleteFields(workspaceId: string, name: string, isChosen: (field: string) => boolean): void {
  getDb().transaction(() => {
    const stored = fieldsOf(workspaceId, name);
    const chosen = stored.filter(isChosen);
    if (chosen.length > 0) record('credential.delete', workspaceId, name, chosen);
    for (const field of chosen) deleteCredentialRow(credentialPrefix(workspaceId, name) + field);
    if (chosen.length === stored.length) revokeHostBindings(workspaceId, name);
  });
}

/** In the transaction of the change itself: there is none without its record. Names only, never values. */
function record(
  action: 'credential.store' | 'credential.delete',
  workspaceId: string,
  name: string,
  fields: string[],
): void {
  auditTrail.auditStrict(workspaceId, {
    action,
    outcome: 'success',
    objectType: 'credential',
    objectId: name,
    objectName: name,
    details: { fields },
  });
}

/** Without the fields of credentials whose names only begin with this one and a colon. */
function fieldsOf(workspaceId: string, name: string): string[] {
  const prefix = credentialPrefix(workspaceId, name);
  return credentialKeysUnder(prefix)
    .map((key) => key.slice(prefix.length))
    .filter((rest) => !rest.includes(':'));
}

export function listNamedCredentials(workspaceId: string): NamedCredential[] {
  const prefix = workspacePrefix(workspaceId);
  const byName = new Map<string, string[]>();
  for (const key of credentialKeysUnder(prefix)) {
    const rest = key.slice(prefix.length);
    const colon = rest.lastIndexOf(':');
    if (colon === -1) continue;
    const name = rest.slice(0, colon);
    const fields = byName.get(name) ?? [];
    fields.push(rest.slice(colon + 1));
    byName.set(name, fields);
  }
  return [...byName]
    .map(([name, fields]) => ({ name, fields: fields.toSorted() }))
    .toSorted((a, b) => a.name.localeCompare(b.name));
}
