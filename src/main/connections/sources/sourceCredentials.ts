import { createLogger } from '#main/log/index.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import {
  deleteNamedCredential,
  getNamedCredential,
  listNamedCredentials,
} from '../vault/namedCredentials.ts';

const log = createLogger('source-credentials');

/** Under this name stand the keys that one source of a playbook has for itself. */
export const sourceCredentialName = (playbookSourceId: string): string => `source-${playbookSourceId}`;

/** Under this name stand the keys that a source has for the whole workspace. */
export const workspaceCredentialName = (mcpId: string, sourceTypeId: string): string =>
  `mcp:${mcpId}:${sourceTypeId}`;

/** All names under which a workspace may keep a source's keys, in the order to try them. */
export const workspaceSourceCredentialNames = (mcpId: string, sourceTypeId: string): string[] => [
  workspaceCredentialName(mcpId, sourceTypeId),
  ...(findTemplate(mcpId)?.sourceCredentialNamedFallbacks?.[sourceTypeId] ?? []),
];

export function getWorkspaceLevelSourceCredential(
  workspaceId: string,
  mcpId: string,
  sourceTypeId: string,
  field: string,
): string | null {
  for (const name of workspaceSourceCredentialNames(mcpId, sourceTypeId)) {
    const value = getNamedCredential(workspaceId, name, field);
    if (value) return value;
  }
  return null;
}

/** The fields that are stored under any of these names, each once, in the order found. */
export function storedFields(workspaceId: string, names: readonly string[]): string[] {
  const stored = new Map(listNamedCredentials(workspaceId).map(({ name, fields }) => [name, fields]));
  return [...new Set(names.flatMap((name) => stored.get(name) ?? []))];
}

/** Removes the keys that a playbook's source has for itself: nothing else reaches them. Never fails. */
export function deleteSourceCredentials(workspaceId: string, playbookSourceId: string): void {
  const name = sourceCredentialName(playbookSourceId);
  try {
    deleteNamedCredential(workspaceId, name);
  } catch (err) {
    log.warn({ err, name }, 'The keys of a deleted source could not be removed');
  }
}
