/*
 * Writes the stored connections, apart from database connections, as indented JSON in one of two
 * forms. Secrets are filled in or taken out before the form is chosen, so both forms obey
 * `withSecrets` alike. The application's own form keeps columns such as trust and categories,
 * while the common form reduces each connection to a command or an address and leaves out those
 * that have neither.
 */
import { connections, getDb } from '#main/db/index.ts';
import { type ConnectionConfig, isDatabaseConnection } from '#shared/schemas/connectionConfig.ts';
import { fillConnectionConfig, withoutSecrets } from '../bridge/connectionConfig.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';

export const TAVRIN_CONFIG_FORMAT = 'tavrin';

type ServerEntry =
  | { command: string; args: string[]; env?: Record<string, string> }
  | { url: string; headers: Record<string, string> };

export interface ExportedConfig {
  /** The form that other MCP clients read; empty for the application's own. */
  mcpServers: Record<string, ServerEntry>;
  json: string;
}

export interface ExportOptions {
  format?: string | undefined;
  /** Without it the values of environment and headers are left empty, and the keys in arguments and addresses. */
  withSecrets?: boolean | undefined;
}

/** All connections as text that another computer can read. */
export function exportConfig({ format, withSecrets = false }: ExportOptions = {}): ExportedConfig {
  const rows = getDb()
    .select()
    .from(connections)
    .all()
    .filter((row) => !isDatabaseConnection(row))
    .map((row) => ({
      ...row,
      config: withSecrets ? fillConnectionConfig(row.id, row.config) : withoutSecrets(row.config),
    }));

  if (format === TAVRIN_CONFIG_FORMAT) {
    const servers = rows.map((row) => ({
      name: row.name,
      description: row.description,
      config: row.config,
      trust: row.trust,
      permissions: row.permissions,
      provenance: row.provenance,
      categories: row.categories,
      activationMode: row.activationMode,
      skill: row.skill,
      icon: row.icon,
    }));
    return { mcpServers: {}, json: print({ format: TAVRIN_CONFIG_FORMAT, version: 1, servers }) };
  }

  // An empty array makes `flatMap` drop the connection. Entries are keyed by name, so of two
  // connections with the same name the later one remains.
  const entries = rows.flatMap(({ name, config }): [string, ServerEntry][] => {
    const entry = commonEntry(config);
    return entry ? [[name, entry]] : [];
  });
  // Not by assignment: a connection may be called "__proto__".
  const mcpServers = Object.fromEntries(entries);
  return { mcpServers, json: print({ mcpServers }) };
}

const print = (document: object): string => JSON.stringify(document, null, 2);

function commonEntry(config: ConnectionConfig): ServerEntry | null {
  switch (config.transport) {
    case 'stdio':
      return { command: config.command, args: config.args, env: config.env };
    case 'http':
      return { url: config.url, headers: config.headers };
    case 'builtin': {
      // A builtin connection stores just its catalog id, so the command comes from the template.
      // An id that the catalog no longer has, or a template without a command, gives null.
      const { command, args = [] } = findTemplate(config.integrationId) ?? {};
      return command ? { command, args } : null;
    }
    // Has no counterpart in the common form; the application's own form does carry it.
    case 'remote':
      return null;
  }
}
