import { isDeepStrictEqual } from 'node:util';
import {
  builtinConfigFor,
  createConnection,
  findTemplate,
  INTEGRATION_CATALOG,
  listConnections,
  scrubConnectionSecrets,
} from '#main/connections/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import type { ConnectionFile, PackageItems } from '../format/items.ts';
import { collectMcpKeys, slugsOf } from '../references.ts';

/**
 * Finds or adds a connection for each that the package names. One that is added is not connected, has no keys and
 * no approvals: its program starts only when the owner connects it and has agreed to its command.
 */
export function installConnections(items: PackageItems): { ids: Map<string, string>; createdIds: string[] } {
  const own = listConnections();
  const ids = new Map<string, string>();
  const createdIds: string[] = [];

  // The sender left these out: the owner's own connection of that name stands in.
  const named = collectMcpKeys(items);
  for (const [id, slug] of slugsOf(own, ({ name }) => name)) if (named.has(slug)) ids.set(slug, id);

  for (const file of items.connections) {
    const wanted = trusted(file);
    if (!wanted) continue;
    const same = own.filter(({ config }) => isDeepStrictEqual(serverOf(config), serverOf(wanted.config)));
    let connection =
      same.find(({ name }) => name === file.name) ??
      same.find(({ status }) => status === 'connected') ??
      same[0];
    if (!connection) {
      connection = createConnection({ ...wanted, status: 'disconnected' });
      createdIds.push(connection.id);
    }
    ids.set(file.slug, connection.id);
  }
  return { ids, createdIds };
}

/** What a server is, is for the catalog to say and not for the file. Null for an entry that this version lacks. */
function trusted({ name, type, description, config }: ConnectionFile) {
  const template =
    'integrationId' in config && config.integrationId ? findTemplate(config.integrationId) : null;
  const catalogConfig = template && builtinConfigFor(template.id);
  if (catalogConfig && isDeepStrictEqual(serverOf(catalogConfig), serverOf(config))) {
    return { name, type: template.name, description, config: catalogConfig };
  }
  if (config.transport === 'builtin') return null;
  return {
    name,
    type: INTEGRATION_CATALOG.some((entry) => entry.name === type) ? 'Imported' : type,
    description,
    config: scrubConnectionSecrets(
      config.transport === 'remote' ? { transport: 'remote', url: config.url } : config,
    ),
  };
}

function serverOf(config: ConnectionConfig): string[] {
  const blank = scrubConnectionSecrets(config);
  if (blank.transport === 'builtin') return [blank.transport, blank.integrationId];
  return blank.transport === 'stdio'
    ? [blank.transport, blank.command, ...blank.args]
    : [blank.transport, blank.url];
}
