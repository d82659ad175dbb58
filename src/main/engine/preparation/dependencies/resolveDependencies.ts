/*
 * Checks a whole dependency manifest against the probes and sums the findings up in a report that
 * expires. Every tool, connection, credential and input goes through its resolver, and the worst
 * severity among the findings decides the overall status. The resolvers do not throw for something
 * missing; they describe it, and leave it to the caller what a blocked report means for the run.
 */
import { timestamp } from '#main/db/index.ts';
import { REPORT_LIFETIME_MS } from '../../constants.ts';
import type { ExecutionMode } from '../request.ts';
import type { DependencyReport, Resolution, ResolutionSeverity } from './dependencyReport.ts';
import type {
  CredentialDependency,
  DependencyManifest,
  InputDependency,
  ToolDependency,
} from './manifest.ts';
import type { DependencyProbes } from './probes.ts';
import { resolveConnection } from './resolveConnection.ts';

export interface ResolveOptions {
  /**
   * Decides how severe a finding is: a rehearsal forgives most of what is missing, and an
   * interactive run can still ask for inputs.
   */
  mode: ExecutionMode;
  /**
   * Copied into the report unchanged; nothing here compares it with the manifest.
   */
  manifestHash: string;
  /**
   * Both times in the report come from this one moment, so a fixed date makes them predictable.
   */
  now?: Date;
  /**
   * In seconds, though the default is derived from a constant in milliseconds.
   */
  ttlSeconds?: number;
}

/** Looks at everything that the manifest names. */
export function resolveDependencies(
  manifest: DependencyManifest,
  probes: DependencyProbes,
  { mode, manifestHash, now = new Date(), ttlSeconds = REPORT_LIFETIME_MS / 1000 }: ResolveOptions,
): DependencyReport {
  // The findings stay in this order: tools, connections, credentials, inputs. Tools and inputs may
  // yield nothing, hence flatMap; connections and credentials give exactly one finding each.
  const resolutions = [
    ...manifest.tools.flatMap((tool) => resolveTool(tool, probes, mode)),
    ...manifest.connections.map((connection) => resolveConnection(connection, probes, mode)),
    ...manifest.credentials.map((credential) => resolveCredential(credential, probes, mode)),
    ...manifest.inputs.flatMap((input) => resolveInput(input, probes, mode)),
  ];
  const severities = new Set(resolutions.map(({ severity }) => severity));
  // One blocking finding outweighs any number of others: info, degrading and blocking give
  // "blocked", info and degrading give "degraded". Info alone, or an empty manifest, gives
  // "ready". With a ttlSeconds of 60 the report expires 60,000 ms after checkedAt.
  return {
    status: severities.has('blocking') ? 'blocked' : severities.has('degrading') ? 'degraded' : 'ready',
    mode,
    checkedAt: timestamp(now),
    expiresAt: timestamp(now.getTime() + ttlSeconds * 1000),
    manifestHash,
    resolutions,
  };
}

/** Nothing for a step without a tool. */
function resolveTool(
  { stepId, toolName, required, contractHash: pinned, compatibleAlternatives }: ToolDependency,
  probes: DependencyProbes,
  mode: ExecutionMode,
): Resolution[] {
  if (!toolName) return [];
  // A probe that names no hash source is taken to have used the tool definition. That is the case
  // for custom tools, which bring no hash either, so the drift checks pass them by.
  const {
    available,
    contractHash,
    hashSource = 'tool_definition',
    freshness,
  } = probes.toolAvailability(toolName);
  // Fills in what the findings on this tool have in common. The given fields are spread last, so a
  // finding can replace the default remediation of "none".
  const resolution = (
    fields: Pick<Resolution, 'status' | 'severity' | 'reasonCode' | 'message'> & Partial<Resolution>,
  ): Resolution[] => [
    {
      dependencyId: `tool:${stepId}`,
      kind: 'tool',
      subject: toolName,
      remediation: { action: 'none' },
      evidenceFreshness: freshness,
      ...fields,
    },
  ];

  if (!available) {
    // The first available alternative in the manifest's order wins; the rest are not probed.
    const alternative = compatibleAlternatives.find((name) => probes.toolAvailability(name).available);
    if (alternative !== undefined) {
      // The finding is degraded but its severity is only info, so a replaced tool does not by
      // itself keep the report from being ready.
      return resolution({
        status: 'degraded',
        severity: 'info',
        reasonCode: 'tool_alternate_in_use',
        message: `"${toolName}" is unavailable; the step can use "${alternative}" instead.`,
      });
    }
    return resolution({
      status: 'missing',
      severity: missingSeverity(required, mode),
      reasonCode: 'tool_unavailable',
      message: `Tool "${toolName}" is not available.`,
      remediation: { action: 'connect', target: toolName },
    });
  }
  // Has to come before the comparison: a hash from the bridge and a pin from a definition can
  // differ although nothing has changed, and would be reported as drift.
  if (pinned && contractHash && hashSource !== 'tool_definition') {
    return resolution({
      status: 'ready',
      severity: 'info',
      reasonCode: 'tool_drift_uncheckable',
      message: `Tool "${toolName}" is available; contract drift cannot be checked because the live hash is computed differently from the compiled pin.`,
    });
  }
  // Reached only with comparable hashes. A pin "a1" against a live "b2" is drift; if either is
  // absent, the tool simply counts as available. Drift of a required tool blocks a rehearsal as
  // well.
  if (pinned && contractHash && pinned !== contractHash) {
    return resolution({
      status: 'contract_drift',
      severity: required ? 'blocking' : 'degrading',
      reasonCode: 'tool_contract_drift',
      message: `Tool "${toolName}" has changed since this plan was compiled.`,
      remediation: { action: 'recompile', target: stepId },
    });
  }
  // Also the outcome when nothing was pinned or the probe had no hash, so "ready" does not prove
  // that the contract was compared.
  return resolution({
    status: 'ready',
    severity: 'info',
    reasonCode: 'tool_available',
    message: `Tool "${toolName}" is available.`,
  });
}

function resolveCredential(
  dependency: CredentialDependency,
  probes: DependencyProbes,
  mode: ExecutionMode,
): Resolution {
  const { ref, requiredFields, required, discoveredVia } = dependency;
  // The evidence covers all required fields together, so the finding cannot say which of them is
  // at fault.
  const { present, decryptable, checkable, freshness } = probes.credentialEvidence(dependency);
  const about = {
    dependencyId: `credential:${ref}`,
    kind: 'credential',
    subject: ref,
    evidenceFreshness: freshness,
  } as const;
  const add = { action: 'add_credential', target: ref } as const;

  // Such a credential never blocks, even when required, because nothing is known against it. The
  // check stands first since present is false here as well.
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
  // A rehearsal or an optional credential lowers this to degrading. The separate reason code marks
  // a credential that was only inferred from prose.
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
  // Unlike a missing credential, an unreadable one that is required blocks in every mode.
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
  // Undefined decryptable gives the "unverified" reason, while true gives "verified"; the severity
  // is info for both.
  return {
    ...about,
    status: 'ready',
    severity: 'info',
    reasonCode: decryptable ? 'credential_verified' : 'credential_present_unverified',
    message: `Credential "${ref}" is configured.`,
    remediation: { action: 'none' },
  };
}

/** Nothing for an input that the run can do without, or that has its value. */
function resolveInput(
  { name, required, hasDefault }: InputDependency,
  probes: DependencyProbes,
  mode: ExecutionMode,
): Resolution[] {
  // Zero or false given for the input counts as its value; null and an empty string do not.
  if (!required || hasDefault || probes.inputSupplied(name)) return [];
  // Only an interactive run can still ask somebody, so there the gap is degrading. Every other
  // mode blocks, rehearsal included, and gets the unattended wording.
  const isAsked = mode === 'interactive';
  return [
    {
      dependencyId: `input:${name}`,
      kind: 'input',
      subject: name,
      status: 'missing',
      severity: isAsked ? 'degrading' : 'blocking',
      reasonCode: isAsked ? 'input_required_will_prompt' : 'input_required_unattended',
      message: isAsked
        ? `"${name}" is required and will be requested before the run starts.`
        : `"${name}" is required, has no default, and nobody can supply it on an unattended run.`,
      remediation: { action: 'supply_input', target: name },
    },
  ];
}

/** Of a tool or a credential that is not there. A rehearsal only pretends to use it. */
const missingSeverity = (required: boolean, mode: ExecutionMode): ResolutionSeverity =>
  required && mode !== 'rehearsal' ? 'blocking' : 'degrading';
