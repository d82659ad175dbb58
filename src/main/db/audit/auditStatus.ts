/*
 * Sums up the audit log for one workspace: how many events it holds and which times they span. The
 * log is queried only while it is available, so an answer comes back either way.
 */
import { unrecordedComplianceCount, unrecordedOperationalCount } from '../unrecordedEvents.ts';
import { getAuditConnection, isAuditAvailable } from './auditDatabase.ts';

export interface AuditStatus {
  available: boolean;
  eventCount: number;
  /**
   * Null without events, since `min` and `max` over no rows give null while `count` gives 0.
   */
  earliest: string | null;
  latest: string | null;
  /**
   * Read without the workspace's id, unlike the three values above.
   */
  unrecordedComplianceActions: number;
  unrecordedOperationalEvents: number;
}

/** The health of the audit log and the size of a workspace's part of it. */
export function getAuditStatus(workspaceId: string): AuditStatus {
  const available = isAuditAvailable();
  const events = available
    ? (getAuditConnection()
        .prepare(
          `SELECT count(*) AS eventCount, min(occurred_at) AS earliest, max(occurred_at) AS latest
           FROM audit.audit_events WHERE workspace_id = ?`,
        )
        .get(workspaceId) as Pick<AuditStatus, 'eventCount' | 'earliest' | 'latest'>)
    : { eventCount: 0, earliest: null, latest: null };
  return {
    available,
    ...events,
    unrecordedComplianceActions: unrecordedComplianceCount(),
    unrecordedOperationalEvents: unrecordedOperationalCount(),
  };
}
