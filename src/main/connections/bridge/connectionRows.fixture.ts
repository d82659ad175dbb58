/*
 * Inserts a connection row for tests, named after its id; `values` is spread last and so overrides
 * the defaults.
 */
import { connections, getDb, timestamp } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';

export function addConnection(
  id: string,
  config: ConnectionConfig,
  values: Partial<typeof connections.$inferInsert> = {},
): void {
  getDb()
    .insert(connections)
    .values({ id, workspaceId: 'default', name: id, type: 'Test', config, createdAt: timestamp(), ...values })
    .run();
}
