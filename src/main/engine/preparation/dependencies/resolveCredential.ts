/*
 * Turns the evidence on one credential into a single finding. The checks run from the least to the
 * most that is known: not checkable, absent, stored but unreadable, usable. Their order matters,
 * since each later check relies on the earlier ones having been ruled out.
 */
import type { ExecutionMode } from '../request.ts';
import type { Resolution } from './dependencyReport.ts';
import type { CredentialDependency } from './manifest.ts';
import { missingSeverity } from './missingSeverity.ts';
import type { DependencyProbes } from './probes.ts';

export function resolveCredential(
  dependency: CredentialDependency,
  probes: DependencyProbes,
  mode: ExecutionMode,
): Resolution {
  const { ref, requiredFields, required, discoveredVia } = dependency;
  const { present, decryptable, checkable, freshness } = probes.credentialEvidence(dependency);
  const about = {
    dependencyId: `credential:${ref}`,
    kind: 'credential',
    subject: ref,
    evidenceFreshness: freshness,
  } as const;
  const add = { action: 'add_credential', target: ref } as const;

  // Must precede the check for presence: the probe also reports such a credential as not present,
  // and it would otherwise be called missing and could block the run.
  if (checkable === false) {
    return {
      ...about,
      status: 'unsupported',
      severity: 'degrading',
      reasonCode: 'credential_check_unsupported',
      message: `Credential "${ref}" cannot be verified yet — its readiness is unknown.`,
      remediation: { action: 'none' },
    };
  }
  if (!present) {
    return {
      ...about,
      status: 'missing',
      severity: missingSeverity(required, mode),
      reasonCode: discoveredVia === 'prose_scan' ? 'credential_missing_prose_hint' : 'credential_missing',
      message: `Credential "${ref}" (${requiredFields.join(', ')}) is not configured.`,
      remediation: add,
    };
  }
  // Only an explicit false counts; undefined passes on and ends as present but unverified. The
  // mode is not consulted, so a required credential that cannot be read blocks a rehearsal too,
  // while a missing one does not.
  if (decryptable === false) {
    return {
      ...about,
      status: 'invalid',
      severity: required ? 'blocking' : 'degrading',
      reasonCode: 'credential_undecryptable',
      message: `Credential "${ref}" is stored but cannot be decrypted — re-enter it.`,
      remediation: add,
    };
  }
  return {
    ...about,
    status: 'ready',
    severity: 'info',
    reasonCode: decryptable ? 'credential_verified' : 'credential_present_unverified',
    message: `Credential "${ref}" is configured.`,
    remediation: { action: 'none' },
  };
}
