import { desc, eq } from 'drizzle-orm';
import { type AuditAction, auditTrail, auditLog, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const log = createLogger('connection-events');

/** What happens to connections, with its name in the audit log. */
const ACTIONS = {
  install: 'connection.install',
  connect: 'connection.connect',
  update: 'connection.update',
  revoke: 'connection.revoke',
  uninstall: 'connection.uninstall',
  'config.import': 'config.import',
  /** A server package was not started because of what is known about it. */
  'package.refused': 'connection.install',
} as const satisfies Record<string, AuditAction>;

export type ConnectionEventType = keyof typeof ACTIONS;

const FAILURES: ReadonlySet<string> = new Set<ConnectionEventType>(['package.refused']);

/** Keeps an event of a connection for the owner and for the audit log. Details are a short sentence. Never fails. */
export function logAuditEvent(
  connectionId: string | null,
  eventType: ConnectionEventType,
  details?: string,
): void {
  try {
    getDb()
      .insert(auditLog)
      .values({ id: generateId(), connectionId, eventType, details, createdAt: timestamp() })
      .run();
  } catch (err) {
    log.debug({ err, eventType }, 'Connection event was not kept');
  }
  const failed = FAILURES.has(eventType);
  auditTrail.auditLenient(DEFAULT_WORKSPACE_ID, {
    action: ACTIONS[eventType],
    outcome: failed ? 'failure' : 'success',
    reason: failed ? (details ?? 'Integrity check failed') : null,
    objectType: 'connection',
    objectId: connectionId,
    objectName: details ?? null,
    trigger: 'manual',
    details: { legacyEventType: eventType },
  });
}

export interface ConnectionEvent {
  id: string;
  eventType: string;
  details: string | null;
  createdAt: string;
}

/** The newest comes first. */
export function listConnectionEvents(connectionId: string, limit: number): ConnectionEvent[] {
  const { id, eventType, details, createdAt } = auditLog;
  return getDb()
    .select({ id, eventType, details, createdAt })
    .from(auditLog)
    .where(eq(auditLog.connectionId, connectionId))
    .orderBy(desc(createdAt))
    .limit(limit)
    .all();
}
