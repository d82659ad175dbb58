import { beforeEach } from 'vitest';
import type { AuditEvent } from './auditEvent.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getSqlite } from '../connection/current.ts';
import { initAuditDb } from './auditDatabase.ts';
import { withAuditTriggersDropped } from './chain/triggers.ts';
import { auditTrail } from './events/auditTrail.ts';

/** Gives each test a database of its own with an empty audit log, both in memory. */
export function useAuditLog(): void {
  useTestDatabase();
  beforeEach(() => {
    initAuditDb(getSqlite(), ':memory:', { path: ':memory:' });
  });
}

const event: AuditEvent = { action: 'run.start', outcome: 'success' };

/** Records one event for each time given. */
export function recordEvents(workspaceId: string, times: readonly string[]): void {
  for (const occurredAt of times) auditTrail.auditStrict(workspaceId, { ...event, occurredAt });
}

/** Changes the log as somebody would who got around its protection. */
export function tamper(sql: string): void {
  withAuditTriggersDropped(getSqlite(), () => getSqlite().exec(sql));
}
