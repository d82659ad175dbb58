/*
 * Reports a required input that has neither a default nor a supplied value, and otherwise returns
 * an empty list, which callers can flatten away.
 */
import type { ExecutionMode } from '../request.ts';
import type { Resolution } from './dependencyReport.ts';
import type { InputDependency } from './manifest.ts';
import type { DependencyProbes } from './probes.ts';

/** Nothing for an input that the run can do without, or that has its value. */
export function resolveInput(
  { name, required, hasDefault }: InputDependency,
  probes: DependencyProbes,
  mode: ExecutionMode,
): Resolution[] {
  // The probe is asked last, only for a required input without a default.
  if (!required || hasDefault || probes.inputSupplied(name)) return [];
  // In interactive mode the value can still be requested, so the finding merely degrades the
  // report; in any other mode, a rehearsal too, it blocks.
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
