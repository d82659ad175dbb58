/*
 * Reads and writes the rows of connections and works out which columns follow from the catalog.
 * insertCatalogConnection takes the configuration from a catalog entry and spreads catalogColumns
 * into the new row, then hands the configuration back for connecting. catalogTemplateOf goes the
 * other way, from a stored configuration to its entry, and its result, null included, can be fed
 * to catalogColumns.
 */
import { eq } from 'drizzle-orm';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { configOf, type IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { packageOf } from '../packages/packageRegistries.ts';

export type ConnectionRow = typeof connections.$inferSelect;
type Values = Partial<typeof connections.$inferInsert>;

/**
 * For callers that cannot go on without the row: a missing one throws instead of coming back
 * undefined.
 */
export function requireConnection(connectionId: string): ConnectionRow {
  const row = getDb().select().from(connections).where(eq(connections.id, connectionId)).get();
  if (!row) throw new Error('Connection not found');
  return row;
}

/** Stores a connection of a catalog entry, about to be connected with the configuration that is answered. */
export function insertCatalogConnection(id: string, template: IntegrationTemplate): ConnectionConfig {
  const config = configOf(template);
  getDb()
    .insert(connections)
    .values({
      id,
      workspaceId: DEFAULT_WORKSPACE_ID,
      name: template.name,
      type: template.name,
      status: 'connecting',
      description: template.description,
      config,
      ...catalogColumns(template),
      grantedPermissions: template.permissions,
      activationMode: template.activationDefault ?? 'when_relevant',
      createdAt: timestamp(),
    })
    .run();
  return config;
}

/**
 * Columns that are not named keep their value, while null clears one. An id without a row changes
 * nothing and raises no error.
 */
export function updateConnection(connectionId: string, values: Values): void {
  getDb().update(connections).set(values).where(eq(connections.id, connectionId)).run();
}

/**
 * The catalog entry behind a configuration. One that only borrows the name of an entry and leads somewhere
 * else has none.
 */
export function catalogTemplateOf(config: ConnectionConfig): IntegrationTemplate | null {
  if (config.transport === 'builtin') return findTemplate(config.integrationId);
  if (config.transport !== 'remote' || !config.integrationId) return null;
  const template = findTemplate(config.integrationId);
  return template?.remoteUrl === config.url ? template : null;
}

/** What a connection takes over from its catalog entry, or has without one. */
export function catalogColumns(template: IntegrationTemplate | null) {
  // Every column is present in the result, also without an entry. Spread into an update, it
  // therefore overwrites what an earlier entry left behind.
  const serverPackage = template && packageOf(template);
  return {
    skill: template?.skill ?? 'custom',
    trust: template?.trust ?? 'community',
    permissions: template?.permissions ?? null,
    provenance: template?.provenance ? { ...template.provenance } : null,
    publisher: template?.provenance?.publisher ?? null,
    categories: template?.categories ?? null,
    icon: template?.icon ?? null,
    npmPackage: serverPackage?.registry === 'npm' ? serverPackage.name : null,
  };
}
