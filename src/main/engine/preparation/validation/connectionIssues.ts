/*
 * Words the issues about connections: a table gives each health state its code, severity and text,
 * and `buildConnectionIssue` fills in the connection. The label function serves messages about
 * tools and reads the name from the database, so it also copes with an id that has no row.
 */
import { eq } from 'drizzle-orm';
import type { PlaybookIssue } from '#main/contracts/playbookChecks.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionHealth } from '../toolSurvey.ts';

interface HealthNote {
  code: string;
  severity: PlaybookIssue['severity'];
  /** Stands behind the connection's name. */
  says: string;
  /**
   * Decides whether the issue carries a link to the connection's settings.
   */
  isFixable: boolean;
}

/**
 * Typed by the full set of states, so a new state doesn't compile until it has an entry here.
 * "connecting" and "degraded" share a code and differ in severity and fix.
 */
const HEALTH_NOTES: Readonly<Record<ConnectionHealth, HealthNote>> = {
  connecting: {
    code: 'connection-degraded',
    severity: 'info',
    says: 'is still connecting; availability is not confirmed yet.',
    isFixable: false,
  },
  needs_reauth: {
    code: 'connection-needs-reauth',
    severity: 'error',
    says: 'needs to be re-authenticated before it can be used.',
    isFixable: true,
  },
  error: {
    code: 'connection-error',
    severity: 'error',
    says: 'is in an error state — reconnect it in Settings.',
    isFixable: true,
  },
  disconnected: {
    code: 'connection-disconnected',
    severity: 'warning',
    says: 'is disconnected — the agent will not have access to its tools.',
    isFixable: true,
  },
  degraded: {
    code: 'connection-degraded',
    severity: 'warning',
    says: 'is degraded — the backing service is not responding reliably.',
    isFixable: true,
  },
  healthy: { code: 'connection-healthy', severity: 'info', says: 'is healthy.', isFixable: false },
};

export function buildConnectionIssue(id: string, name: string, health: ConnectionHealth): PlaybookIssue {
  const { code, severity, says, isFixable } = HEALTH_NOTES[health];
  return {
    code,
    severity,
    message: `Connection "${name}" ${says}`,
    target: { type: 'connection', id },
    ...(isFixable && { fix: { view: 'connections', focus: id } }),
  };
}

/** How the owner knows a connection that a tool's name refers to. It may be gone. */
export function resolveDeletedConnectionLabel(connectionId: string): string {
  const { name, type, id } = connections;
  // Without a row, only the first eight characters of the id are shown. The type is added only if
  // it says more than the name.
  const row = getDb().select({ name, type }).from(connections).where(eq(id, connectionId)).get();
  if (!row) return `unknown connection (${connectionId.slice(0, 8)}…)`;
  return row.type && row.type !== row.name ? `${row.name} (${row.type})` : row.name;
}
