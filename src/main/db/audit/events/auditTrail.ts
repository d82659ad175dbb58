/*
 * Records audit events in two tiers that differ in what a failed write does to the caller: the
 * strict one lets the error through, the lenient one logs it and returns null. When the log is
 * unavailable, both count the loss and return null. Otherwise `record` settles who acted and
 * appends to the chain.
 */
import type { Database } from 'better-sqlite3';
import type { AuditActor, AuditEvent, AuditTrail, RecordedAuditEvent } from '../auditEvent.ts';
import { createLogger } from '#main/log/index.ts';
import { countUnrecorded } from '../../unrecordedEvents.ts';
import { getAuditConnection, isAuditAvailable } from '../auditDatabase.ts';
import { recordAuditEvent } from '../chain/recordAuditEvent.ts';
import { resolveActor } from './actor.ts';

const log = createLogger('audit');

/** Both tiers of the audit log. */
export const auditTrail: AuditTrail = {
  auditStrict(workspaceId, event) {
    if (isAuditAvailable()) return record(workspaceId, event);
    log.error(
      { action: event.action, objectId: event.objectId, unrecorded: countUnrecorded('compliance') },
      'Audit spine unavailable — compliance action proceeding UNRECORDED',
    );
    return null;
  },

  auditLenient(workspaceId, event) {
    if (!isAuditAvailable()) {
      countUnrecorded('operational');
      return null;
    }
    try {
      // Inside a caller's transaction a failed write undoes only its own savepoint, so the
      // caller's changes can still be committed.
      return record(workspaceId, event);
    } catch (err) {
      log.warn({ err, action: event.action }, 'Lenient audit write failed — event dropped');
      return null;
    }
  },
};

/** In the caller's transaction, or in one of its own when there is none. */
function record(workspaceId: string, event: AuditEvent): RecordedAuditEvent {
  const sqlite = getAuditConnection();
  return sqlite
    .transaction(() => recordAuditEvent(sqlite, workspaceId, { ...event, ...actorOf(event, sqlite) }))
    .immediate();
}

function actorOf(
  { actorType, actorId, actorDisplay, onBehalfOfId }: AuditEvent,
  sqlite: Database,
): AuditActor {
  // Half an actor does not count: without both type and id, `resolveActor` decides.
  return actorType && actorId ? { actorType, actorId, actorDisplay, onBehalfOfId } : resolveActor(sqlite);
}
