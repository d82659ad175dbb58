import type { Database } from 'better-sqlite3';

const OLD_COORDINATOR_NAME = 'Lisel';
const NEW_COORDINATOR_NAME = 'Tamsin';

/** Mail that has gone out or is on its way. */
const DELIVERED_STATES = ['sending', 'sent', 'unconfirmed'];

/** Gives coordinators today's default name, unless people have had mail signed with the former one. */
export function renamePilotCoordinator(sqlite: Database): number {
  const name = `CASE WHEN json_valid(config) THEN json_extract(config, '$.coordinatorName') END`;
  return sqlite
    .prepare(
      `UPDATE rfp_email_pilots SET config = json_set(config, '$.coordinatorName', ?)
       WHERE trim(${name}) = ? AND NOT EXISTS (
         SELECT 1 FROM rfp_email_outbox
         WHERE pilot_id = rfp_email_pilots.id AND kind <> 'verification'
           AND state IN (${DELIVERED_STATES.map(() => '?').join(', ')}))`,
    )
    .run(NEW_COORDINATOR_NAME, OLD_COORDINATOR_NAME, ...DELIVERED_STATES).changes;
}
