/*
 * Goes through the stored connections once and rewrites those whose configuration still holds
 * readable keys. sealStoredConfigs picks the rows and gives each its own transaction, in which
 * sealRow seals the configuration and masks the same values in stored error texts. If any row
 * changed, the database file is rewritten as well.
 */
import { and, eq, isNotNull } from 'drizzle-orm';
import { connectionLogs, connections, getDb, getSqlite } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ConnectionConfigSchema, type ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { concealConfig, fillConnectionConfig, sealConnectionConfig } from '../bridge/connectionConfig.ts';
import { ConnectionSecrets } from '../bridge/secrets/ConnectionSecrets.ts';
import { updateConnection } from './connectionRow.ts';

const log = createLogger('connection-config');

/** Moves the keys that earlier versions stored in the clear into the vault. Without a keychain they wait. */
export function sealStoredConfigs(): void {
  let count = 0;
  for (const { id, config: stored, lastErrorMessage } of getDb().select().from(connections).all()) {
    const { data: config } = ConnectionConfigSchema.safeParse(stored);
    // Concealing changes nothing in a configuration without readable keys, so equal text means
    // there is nothing to do. This also makes a second run skip finished rows.
    if (!config || JSON.stringify(concealConfig(config)) === JSON.stringify(config)) continue;
    try {
      // One transaction for each row: a failure undoes that row and its log entries, and the loop
      // goes on with the next.
      getDb().transaction(() => sealRow(id, config, lastErrorMessage));
      count++;
    } catch (err) {
      log.warn({ err, connectionId: id }, 'The keys of a connection could not be moved into the vault');
    }
  }
  if (count === 0) return;
  // Every earlier state of those rows may still lie in a free page of the file, or in its journal.
  getSqlite().exec('VACUUM');
  // Has to follow VACUUM, whose rewritten pages pass through the journal too. TRUNCATE moves them
  // into the database file and cuts the journal to zero length.
  getSqlite().pragma('wal_checkpoint(TRUNCATE)');
  log.info({ count }, 'Keys of connections moved into the vault');
}

function sealRow(id: string, config: ConnectionConfig, lastErrorMessage: string | null): void {
  const secrets = new ConnectionSecrets(id);
  // The mask needs the real values, so it is built from the filled configuration and not from the
  // sealed one.
  secrets.addConfig(fillConnectionConfig(id, config));
  const mask = secrets.mask();
  updateConnection(id, {
    config: sealConnectionConfig(id, config),
    lastErrorMessage: mask.value(lastErrorMessage),
  });
  const failed = and(eq(connectionLogs.connectionId, id), isNotNull(connectionLogs.error));
  for (const call of getDb().select().from(connectionLogs).where(failed).all()) {
    const error = mask.value(call.error);
    if (error !== call.error)
      getDb().update(connectionLogs).set({ error }).where(eq(connectionLogs.id, call.id)).run();
  }
}
