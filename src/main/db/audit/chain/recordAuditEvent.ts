import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { z } from 'zod';
import { AUDIT_ACTIONS, type AuditActor, type AuditEvent, type RecordedAuditEvent } from '../auditEvent.ts';
import { timestamp } from '../../timestamp.ts';
import {
  computeRowHash,
  GENESIS_PREV_HASH,
  HASHED_COLUMNS,
  hashedColumnsInSql,
  type HashedRow,
} from './rowHash.ts';

const Text = z.string().nullish();
const Details = z.record(z.string(), z.unknown()).nullish();

const AuditEventInputSchema = z.object({
  actorType: z.enum(['user', 'system', 'agent']),
  actorId: z.string().min(1),
  actorDisplay: Text,
  onBehalfOfId: Text,
  action: z.enum(AUDIT_ACTIONS),
  outcome: z.enum(['success', 'failure', 'denied']),
  reason: Text,
  objectType: Text,
  objectId: Text,
  objectName: Text,
  objectSnapshot: Details,
  runId: Text,
  sessionId: Text,
  stepId: Text,
  trigger: z.enum(['manual', 'schedule', 'hook', 'webhook', 'agent']).nullish(),
  // Times are compared as text, so all of them have to be in one form.
  occurredAt: z.iso
    .datetime({ offset: true })
    .transform((time) => timestamp(new Date(time)))
    .optional(),
  details: Details,
}) satisfies z.ZodType<AuditEvent & AuditActor>;

let appVersion = '0.0.0';

/** The running application's version, as events and exports carry it. */
export const getAuditAppVersion = (): string => appVersion;

export function setAuditAppVersion(version: string): void {
  appVersion = version || '0.0.0';
}

/** Compiled once for each connection: that takes longer than everything else about an event. */
const statements = new WeakMap<Database, ReturnType<typeof prepareStatements>>();

const prepareStatements = (sqlite: Database) => ({
  last: sqlite.prepare<[string], { seq: number; hash: Uint8Array }>(
    'SELECT seq, hash FROM audit.audit_events WHERE workspace_id = ? ORDER BY seq DESC LIMIT 1',
  ),
  insert: sqlite.prepare(
    `INSERT INTO audit.audit_events (${hashedColumnsInSql}, hash)
     VALUES (${HASHED_COLUMNS.map(() => '?').join(', ')}, ?)`,
  ),
});

function statementsFor(sqlite: Database): ReturnType<typeof prepareStatements> {
  const prepared = statements.get(sqlite) ?? prepareStatements(sqlite);
  statements.set(sqlite, prepared);
  return prepared;
}

const toJson = (record: Record<string, unknown> | null | undefined): string | null =>
  record ? JSON.stringify(record) : null;

/**
 * Appends one event to the workspace's chain. The caller holds a transaction, so that nobody else takes
 * the same place in the chain.
 */
export function recordAuditEvent(
  sqlite: Database,
  workspaceId: string,
  input: AuditEvent & AuditActor,
): RecordedAuditEvent {
  if (!sqlite.inTransaction) throw new Error('An audit event can only be recorded inside a transaction');
  const event = AuditEventInputSchema.parse(input);
  const { last: lastEvent, insert } = statementsFor(sqlite);
  const last = lastEvent.get(workspaceId);
  const now = timestamp();
  const eventId = randomUUID();
  const seq = (last?.seq ?? 0) + 1;
  const row: HashedRow = {
    event_id: eventId,
    seq,
    workspace_id: workspaceId,
    occurred_at: event.occurredAt ?? now,
    recorded_at: now,
    actor_type: event.actorType,
    actor_id: event.actorId,
    actor_display: event.actorDisplay ?? null,
    on_behalf_of_id: event.onBehalfOfId ?? null,
    action: event.action,
    outcome: event.outcome,
    reason: event.reason ?? null,
    object_type: event.objectType ?? null,
    object_id: event.objectId ?? null,
    object_name: event.objectName ?? null,
    object_snapshot: toJson(event.objectSnapshot),
    run_id: event.runId ?? null,
    session_id: event.sessionId ?? null,
    step_id: event.stepId ?? null,
    trigger: event.trigger ?? null,
    app_version: appVersion,
    details: toJson(event.details),
    prev_hash: last?.hash ?? GENESIS_PREV_HASH,
  };
  const values = HASHED_COLUMNS.map((column) => {
    const value = row[column];
    // Half a character, as a shortened text may end in one, would be read back as another.
    return typeof value === 'string' ? value.toWellFormed() : value;
  });
  const hash = Buffer.from(computeRowHash(values), 'hex');
  insert.run(...values, hash);
  return { eventId, seq, hash };
}
