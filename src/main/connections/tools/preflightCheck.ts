/*
 * Combines each stored connection's row with the live bridge state into one health status, and
 * turns the poor ones into warning texts. `healthOf` decides the status for a row, then
 * `preflightCheck` filters by skill and builds the report. Nothing is written, so the result is a
 * snapshot of that moment.
 */
import { connections, getDb } from '#main/db/index.ts';
import type { BridgeState } from '../bridge/bridgeState.ts';

export type ConnectionHealth =
  | 'needs_reauth'
  | 'error'
  | 'degraded'
  | 'healthy'
  | 'connecting'
  | 'disconnected';

export interface PreflightReport {
  /** Nothing to warn of. */
  ok: boolean;
  connections: { id: string; name: string; skill: string; status: ConnectionHealth; toolCount: number }[];
  warnings: string[];
}

/** Each stands behind the connection's name. */
const WARNINGS: Partial<Record<ConnectionHealth, string>> = {
  needs_reauth: ' needs re-authentication — reconnect in Settings',
  error: ' is in error state — check connection in Settings',
  degraded: ' is degraded — backing API is not responding reliably',
  disconnected: ' is disconnected',
};

/** How the stored connections are doing. It stops nothing: callers decide. */
export function preflightCheck(state: BridgeState, enabledSkills: readonly string[] = []): PreflightReport {
  const { id, name, skill, status, toolCount } = connections;
  // The filter runs after a null skill has become 'custom', so a non-empty `enabledSkills` must
  // list 'custom' to keep such rows.
  const report = getDb()
    .select({ id, name, skill, status, toolCount })
    .from(connections)
    .all()
    .map((row) => ({ ...row, skill: row.skill ?? 'custom', status: healthOf(state, row.id, row.status) }))
    .filter((row) => enabledSkills.length === 0 || enabledSkills.includes(row.skill));
  // `healthy` and `connecting` have no warning text, so a connection that is still connecting
  // leaves `ok` true.
  const warnings = report.flatMap((row) => {
    const warning = WARNINGS[row.status];
    return warning ? row.name + warning : [];
  });
  return { ok: warnings.length === 0, connections: report, warnings };
}

function healthOf(state: BridgeState, connectionId: string, storedStatus: string): ConnectionHealth {
  // These two win even while a client exists, so a live client can't hide them.
  if (storedStatus === 'needs_reauth' || storedStatus === 'error') return storedStatus;
  if (state.clients.has(connectionId)) {
    return state.serviceDegradedSince.has(connectionId) ? 'degraded' : 'healthy';
  }
  return state.connectingIds.has(connectionId) ? 'connecting' : 'disconnected';
}
