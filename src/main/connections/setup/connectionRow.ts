import { eq } from 'drizzle-orm';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { configOf, type IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { catalogColumns } from './catalogColumns.ts';

export type ConnectionRow = typeof connections.$inferSelect;
type Values = Partial<typeof connections.$inferInsert>;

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

export function updateConnection(connectionId: string, values: Values): void {
  getDb().update(connections).set(values).where(eq(connections.id, connectionId)).run();
}
