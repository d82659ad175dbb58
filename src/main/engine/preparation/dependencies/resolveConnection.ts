/*
 * Turns one connection that the plan depends on into a finding with a severity and a remedy. It
 * first settles whether exactly one account is meant, and only then asks the probes for its
 * health, which a table maps to status, reason and action. The mode enters last: a rehearsal
 * softens what would otherwise block, except for an ambiguous account whose identity matters.
 */
import type { ExecutionMode } from '../request.ts';
import type { RemediationAction, Resolution, ResolutionStatus } from './dependencyReport.ts';
import type { ConnectionDependency } from './manifest.ts';
import type { DependencyProbes, ProbedHealth } from './probes.ts';

/**
 * What one health value means for the report. Here blocks holds for real runs only; the resolver
 * lowers it to degrading in a rehearsal.
 */
interface HealthRule {
  status: ResolutionStatus;
  reasonCode: string;
  action: RemediationAction;
  blocks: boolean;
}

/**
 * A run may act on every connection that does not block. So one that can come back by itself, still as the same
 * account, does not; after a new sign-in it may be another account.
 */
export const CONNECTION_HEALTH: Readonly<Record<ProbedHealth, HealthRule>> = {
  healthy: { status: 'ready', reasonCode: 'connection_healthy', action: 'none', blocks: false },
  needs_reauth: {
    status: 'needs_reauth',
    reasonCode: 'connection_needs_reauth',
    action: 'reauthenticate',
    blocks: true,
  },
  error: { status: 'error', reasonCode: 'connection_error', action: 'reconnect', blocks: true },
  disconnected: {
    status: 'disconnected',
    reasonCode: 'connection_disconnected',
    action: 'connect',
    blocks: false,
  },
  degraded: { status: 'degraded', reasonCode: 'connection_degraded', action: 'none', blocks: false },
  unknown: { status: 'unknown', reasonCode: 'connection_health_unknown', action: 'none', blocks: false },
};

export function resolveConnection(
  dependency: ConnectionDependency,
  probes: DependencyProbes,
  mode: ExecutionMode,
): Resolution {
  const { connectionId, integrationId, accountIdentityConsequential: isConsequential } = dependency;
  // Falls back from connection to integration to a fixed word, so two dependencies that know
  // neither share the id "connection:unknown".
  const dependencyId = `connection:${connectionId ?? integrationId ?? 'unknown'}`;
  const subject = connectionId ?? integrationId ?? dependencyId;
  const about = { dependencyId, kind: 'connection', subject } as const;

  // Comes before the other checks, because with several candidates there is no single connection
  // whose health could be asked.
  if (dependency.identityConfidence === 'ambiguous') {
    // A consequential account blocks in every mode, rehearsal included. Otherwise only an
    // unattended run is blocked, and the reason code still tells the two cases apart.
    return {
      ...about,
      status: 'ambiguous',
      severity: isConsequential || mode === 'unattended' ? 'blocking' : 'degrading',
      reasonCode: isConsequential ? 'account_ambiguous_consequential' : 'account_ambiguous',
      message: `${dependency.candidateConnectionIds.length} connections provide these tools; pick the account to use.`,
      remediation: { action: 'select_account', target: integrationId ?? dependencyId },
    };
  }
  // The severity for whatever would stop a real run; used both for a missing connection and for
  // the blocking rows of the table.
  const blocking = mode === 'rehearsal' ? 'degrading' : 'blocking';
  // Without an id there is nothing to probe, so this finding carries no evidence freshness.
  if (connectionId === undefined) {
    return {
      ...about,
      status: 'missing',
      severity: blocking,
      reasonCode: 'connection_unresolved',
      message: `No connected integration provides ${toolList(dependency)}.`,
      remediation: { action: 'connect', target: integrationId },
    };
  }
  const { health, freshness } = probes.connectionEvidence(connectionId);
  const { status, reasonCode, action, blocks } = CONNECTION_HEALTH[health];
  // For example, needs_reauth is blocking in an unattended run and degrading in a rehearsal,
  // healthy is info, and disconnected is degrading in every mode.
  return {
    ...about,
    status,
    severity: blocks ? blocking : status === 'ready' ? 'info' : 'degrading',
    reasonCode,
    message: connectionMessage(health, dependency),
    remediation: { action, target: connectionId },
    evidenceFreshness: freshness,
  };
}

const toolList = ({ requiredTools }: ConnectionDependency): string =>
  requiredTools.map(({ toolName }) => toolName).join(', ');

/**
 * There is no default case: with strict null checks, a health value added to the type without a
 * message here fails to compile.
 */
function connectionMessage(health: ProbedHealth, dependency: ConnectionDependency): string {
  const tools = toolList(dependency);
  switch (health) {
    case 'healthy':
      return 'Connection is healthy.';
    case 'needs_reauth':
      return `Connection needs re-authentication before ${tools} can run.`;
    case 'error':
      return `Connection is in an error state; ${tools} will fail.`;
    case 'disconnected':
      return `Connection is disconnected; ${tools} are unavailable.`;
    case 'degraded':
      return `Connection is degraded — ${tools} may be slow or fail intermittently.`;
    case 'unknown':
      return `Connection health is unknown for ${tools}.`;
  }
}
