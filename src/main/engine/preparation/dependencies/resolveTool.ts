/*
 * Judges whether the tool of one plan step can be used, and whether its contract is still the one
 * that the plan was compiled against. Availability comes first, with a look for alternatives; only
 * an available tool is checked for drift. A step yields at most one finding.
 */
import type { ExecutionMode } from '../request.ts';
import type { Resolution } from './dependencyReport.ts';
import type { ToolDependency } from './manifest.ts';
import { missingSeverity } from './missingSeverity.ts';
import type { DependencyProbes } from './probes.ts';

/** Nothing for a step without a tool. */
export function resolveTool(
  { stepId, toolName, required, contractHash: pinned, compatibleAlternatives }: ToolDependency,
  probes: DependencyProbes,
  mode: ExecutionMode,
): Resolution[] {
  if (!toolName) return [];
  const {
    available,
    contractHash,
    hashSource = 'tool_definition',
    freshness,
  } = probes.toolAvailability(toolName);
  // Base of each finding below. Since the fields come last in the spread, they override the
  // default remediation.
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
    // Alternatives are probed for availability only; their contracts are not compared with the
    // pin.
    const alternative = compatibleAlternatives.find((name) => probes.toolAvailability(name).available);
    if (alternative !== undefined) {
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
  // Hashes from different sources differ even for an unchanged tool, so this case must be taken
  // out before the two are compared.
  if (pinned && contractHash && hashSource !== 'tool_definition') {
    return resolution({
      status: 'ready',
      severity: 'info',
      reasonCode: 'tool_drift_uncheckable',
      message: `Tool "${toolName}" is available; contract drift cannot be checked because the live hash is computed differently from the compiled pin.`,
    });
  }
  // Both hashes are needed: without a pin or a live hash the step falls through to "available".
  // The mode plays no part, so a required tool that drifted blocks a rehearsal too.
  if (pinned && contractHash && pinned !== contractHash) {
    return resolution({
      status: 'contract_drift',
      severity: required ? 'blocking' : 'degrading',
      reasonCode: 'tool_contract_drift',
      message: `Tool "${toolName}" has changed since this plan was compiled.`,
      remediation: { action: 'recompile', target: stepId },
    });
  }
  return resolution({
    status: 'ready',
    severity: 'info',
    reasonCode: 'tool_available',
    message: `Tool "${toolName}" is available.`,
  });
}
