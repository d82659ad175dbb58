import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';

export type ConnectionRow = typeof connections.$inferSelect;
type Values = Partial<typeof connections.$inferInsert>;

export function requireConnection(connectionId: string): ConnectionRow {
  const row = getDb().select().from(connections).where(eq(connections.id, connectionId)).get();
  if (!row) throw new Error('Connection not found');
  return row;
}

export function updateConnection(connectionId: string, values: Values): void {
  getDb().update(connections).set(values).where(eq(connections.id, connectionId)).run();
}
