/*
 * Translates the finding codes of the playbook check into the terms of the dependency report, so
 * that the two can be compared. A code falls into one of three groups: it has a counterpart in the
 * report, the report can't know of it, or it concerns the playbook's content or plan and not a
 * dependency. `signalClass` tells the groups apart and decides which other fields are there.
 */
import type { RemediationAction, Resolution } from '../dependencies/dependencyReport.ts';
import { CONNECTION_HEALTH } from '../dependencies/resolveConnection.ts';
import type { ProbedHealth } from '../dependencies/probes.ts';

/**
 * `kind` and `status` take their types from `Resolution`, so a value that the report doesn't know
 * fails to compile. `reasonCode` is a plain string and has no such guard.
 */
export interface DependencyCode {
  signalClass: 'dependency';
  kind: Resolution['kind'];
  status: Resolution['status'];
  reasonCode: string;
  remediation: RemediationAction;
}

type CodeClass =
  | DependencyCode
  /** A check that the dependency report can't make. */
  | { signalClass: 'uncovered'; gapReason: string }
  | { signalClass: 'content' | 'plan' };

/**
 * Reads the answer from the table of the connection resolver and does not repeat it here, so a
 * change there reaches these codes too. Only the name differs: its `action` becomes `remediation`.
 */
const connection = (health: ProbedHealth): DependencyCode => {
  const { status, reasonCode, action } = CONNECTION_HEALTH[health];
  return { signalClass: 'dependency', kind: 'connection', status, reasonCode, remediation: action };
};

/**
 * Several findings may share one answer: 'tool-unresolved', 'tool-connection-missing' and
 * 'tool-withdrawn' all give a missing tool with 'tool_unavailable' and 'connect'. The way back
 * from an answer to a single finding is therefore not possible.
 */
const dependency = (
  kind: Resolution['kind'],
  status: Resolution['status'],
  reasonCode: string,
  remediation: RemediationAction,
): DependencyCode => ({ signalClass: 'dependency', kind, status, reasonCode, remediation });

/**
 * Without `as const`, `signalClass` would widen to string and the result would no longer fit
 * `CodeClass`.
 */
const uncovered = (gapReason: string) => ({ signalClass: 'uncovered', gapReason }) as const;

/** What each finding of the playbook check says in the words of the dependency report. */
export const VALIDATOR_CODES: Readonly<Record<string, CodeClass>> = {
  'agent-not-found': uncovered('The manifest names no agent.'),
  'no-agent-resolvable': uncovered('The manifest names no agent.'),
  'connection-healthy': connection('healthy'),
  'connection-needs-reauth': connection('needs_reauth'),
  'connection-error': connection('error'),
  'connection-disconnected': connection('disconnected'),
  'connection-degraded': connection('degraded'),
  'tool-unresolved': dependency('tool', 'missing', 'tool_unavailable', 'connect'),
  'tool-connection-missing': dependency('tool', 'missing', 'tool_unavailable', 'connect'),
  'tool-withdrawn': dependency('tool', 'missing', 'tool_unavailable', 'connect'),
  'tool-switched-off': uncovered('The probes do not read which tools the owner has switched off.'),
  'credential-missing': dependency('credential', 'missing', 'credential_missing', 'add_credential'),
  'credential-unreadable': dependency('credential', 'invalid', 'credential_undecryptable', 'add_credential'),
  'input-value-missing': dependency('input', 'missing', 'input_required_unattended', 'supply_input'),
  'input-needs-owner': dependency('input', 'missing', 'input_required_unattended', 'supply_input'),
  'input-name-repeated': { signalClass: 'content' },
  'playbook-empty': { signalClass: 'content' },
  'plan-outdated': { signalClass: 'plan' },
};
