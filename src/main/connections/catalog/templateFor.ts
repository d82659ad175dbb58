/*
 * Leads from a connection's id to its catalog template: the stored config is read from the
 * database, the integration id taken from it, and the catalog searched.
 */
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { findTemplate } from './integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';

/** The catalog entry that a connection was made from, if it was. */
export function getIntegrationId(config: ConnectionConfig | null | undefined): string | null {
  // An empty id counts as none.
  return (config && 'integrationId' in config && config.integrationId) || null;
}

export function templateFor(connectionId: string): IntegrationTemplate | null {
  const row = getDb()
    .select({ config: connections.config })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  // Without a row this passes undefined on, which gives null.
  const integrationId = getIntegrationId(row?.config);
  return integrationId ? findTemplate(integrationId) : null;
}
