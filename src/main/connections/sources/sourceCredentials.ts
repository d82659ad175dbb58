import { eq } from 'drizzle-orm';
import { connections, getDb, playbookSources } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { catalogTemplateOf } from '../setup/connectionRow.ts';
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

/** The source of a playbook whose own keys stand under this name. */
export function playbookSourceNamed(credentialName: string): { mcpId: string } | undefined {
  const prefix = sourceCredentialName('');
  if (!credentialName.startsWith(prefix)) return undefined;
  return getDb()
    .select({ mcpId: playbookSources.mcpId })
    .from(playbookSources)
    .where(eq(playbookSources.id, credentialName.slice(prefix.length)))
    .get();
}

/** Whether the owner saved the credential for one of the sources that this connection reads. */
export function isCredentialOfConnection(credentialName: string, connectionId: string): boolean {
  const { id, config } = connections;
  const row = getDb().select({ config }).from(connections).where(eq(id, connectionId)).get();
  const template = row && catalogTemplateOf(row.config);
  if (!template) return false;
  return (
    credentialName.startsWith(workspaceCredentialName(template.id, '')) ||
    Object.values(template.sourceCredentialNamedFallbacks ?? {}).some((names) =>
      names.includes(credentialName),
    ) ||
    playbookSourceNamed(credentialName)?.mcpId === template.id
  );
}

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
