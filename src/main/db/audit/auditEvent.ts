/** Everything that an event of the audit log can be about. */
export const AUDIT_ACTIONS = [
  'run.delete',
  'playbook.delete',
  'project.delete',
  'artifact.delete',
  'session.delete',
  'permission.denied',
  'approval.requested',
  'approval.granted',
  'approval.auto_granted',
  'approval.denied',
  'trust_grant.issued',
  'trust_grant.revoked',
  'credential.access',
  'credential.store',
  'credential.delete',
  'run.start',
  'run.complete',
  'run.fail',
  'run.cancel',
  'external.send',
  'external.write',
  'data.export',
  'tool.invoke',
  'connection.install',
  'connection.uninstall',
  'connection.connect',
  'connection.disconnect',
  'connection.update',
  'connection.revoke',
  'connection.unrevoke',
  'connection.dry_run',
  'config.import',
  'auth.login',
  'auth.logout',
  'auth.session_expired',
  'setting.change',
  'model.change',
  'retention.change',
  'log.export',
  'data.purge',
  'data.integrity',
] as const;

export type AuditAction = (typeof AUDIT_ACTIONS)[number];

export interface AuditActor {
  actorType: 'user' | 'system' | 'agent';
  actorId: string;
  actorDisplay?: string | null;
  /** The principal an agent acts for. */
  onBehalfOfId?: string | null;
}

/** What a writer says about an event. Without an actor it is the signed-in owner, or this device. */
export interface AuditEvent extends Partial<AuditActor> {
  action: AuditAction;
  outcome: 'success' | 'failure' | 'denied';
  reason?: string | null;
  objectType?: string | null;
  objectId?: string | null;
  objectName?: string | null;
  objectSnapshot?: Record<string, unknown> | null;
  runId?: string | null;
  sessionId?: string | null;
  stepId?: string | null;
  trigger?: 'manual' | 'schedule' | 'hook' | 'webhook' | 'agent' | null;
  /** ISO-8601; the time of the write when it is left out. */
  occurredAt?: string;
  /** Never message bodies, contents of documents or values of credentials. */
  details?: Record<string, unknown> | null;
}

export interface RecordedAuditEvent {
  eventId: string;
  seq: number;
  hash: Uint8Array;
}

export interface AuditTrail {
  /**
   * For what must not happen without a record: deletions, credentials, whatever leaves the machine.
   * Joins the caller's transaction and throws when the event cannot be written. Null when there is no
   * audit log; the action then goes on, unrecorded but counted.
   */
  auditStrict(workspaceId: string, event: AuditEvent): RecordedAuditEvent | null;
  /** For everything else. Never throws; null when the event was not written. */
  auditLenient(workspaceId: string, event: AuditEvent): RecordedAuditEvent | null;
}
