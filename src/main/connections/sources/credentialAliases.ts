import { INTEGRATION_CATALOG } from '../catalog/integrationCatalog.ts';
import { workspaceCredentialName } from './sourceCredentials.ts';

/** The sources whose keys were once kept under other names, in the order of the catalog. */
const renamedSources = () =>
  INTEGRATION_CATALOG.flatMap(({ id: mcpId, sourceCredentialNamedFallbacks = {} }) =>
    Object.entries(sourceCredentialNamedFallbacks).map(([sourceTypeId, names]) => ({
      mcpId,
      sourceTypeId,
      names,
    })),
  );

/** The former names of each source's credential, by source type. */
function getUseCredentialNameAliases(): Map<string, string[]> {
  const aliases = new Map<string, string[]>();
  for (const { sourceTypeId, names } of renamedSources()) {
    aliases.set(sourceTypeId, [...new Set([...(aliases.get(sourceTypeId) ?? []), ...names])]);
  }
  return aliases;
}

function canonicalWorkspaceCredentialNamesForUseCredential(requestedName: string): string[] {
  const requested = requestedName.toLowerCase();
  return renamedSources()
    .filter(({ sourceTypeId, names }) => [sourceTypeId, ...names].some((n) => n.toLowerCase() === requested))
    .map(({ mcpId, sourceTypeId }) => workspaceCredentialName(mcpId, sourceTypeId));
}

/** The other names under which a credential may be stored, in the order to try them. */
export function getUseCredentialNameAliasesFor(requestedName: string): string[] {
  const aliases = getUseCredentialNameAliases();
  return [
    ...new Set([
      ...canonicalWorkspaceCredentialNamesForUseCredential(requestedName),
      ...(aliases.get(requestedName) ?? []),
      ...(aliases.get(requestedName.toLowerCase()) ?? []),
    ]),
  ];
}
