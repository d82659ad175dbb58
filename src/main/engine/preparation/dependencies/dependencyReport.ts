import type { ExecutionMode } from '../request.ts';
import type { EvidenceFreshness, ProbedHealth } from './probes.ts';

export type ResolutionStatus =
  | 'ready'
  | 'degraded'
  | 'missing'
  | 'ambiguous'
  | 'contract_drift'
  | 'unsupported'
  | 'invalid'
  | Exclude<ProbedHealth, 'healthy'>;

export type ResolutionSeverity = 'info' | 'degrading' | 'blocking';

/** Whether one thing that a run needs is there. */
export interface Resolution {
  dependencyId: string;
  kind: 'tool' | 'connection' | 'credential' | 'input';
  subject: string;
  status: ResolutionStatus;
  severity: ResolutionSeverity;
  /** In snake case; the rule that decided. */
  reasonCode: string;
  /** For the owner. */
  message: string;
  remediation: { action: RemediationAction; target?: string | undefined };
  evidenceFreshness?: EvidenceFreshness;
}

export type RemediationAction =
  | 'none'
  | 'connect'
  | 'reconnect'
  | 'reauthenticate'
  | 'recompile'
  | 'select_account'
  | 'add_credential'
  | 'supply_input';

export interface DependencyReport {
  status: 'ready' | 'degraded' | 'blocked';
  mode: ExecutionMode;
  /** Both ISO-8601. After the expiry whoever relies on the report looks again. */
  checkedAt: string;
  expiresAt: string;
  manifestHash: string;
  resolutions: Resolution[];
}
