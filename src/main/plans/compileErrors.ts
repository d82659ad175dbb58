/*
 * Makes the error records of the compiler and sums a list of them up as one verdict. Severity
 * comes first: it is looked up by code or policy reason, and whether the owner may override the
 * error follows from it. The id is a hash of what identifies the error, so compiling the same plan
 * again yields the same id. The verdict reads severities alone, and so can be derived again after
 * they have changed.
 */
import { createHash } from 'node:crypto';
import type {
  CompilationError,
  CompilationErrorCode,
  CompilationErrorSeverity,
} from '#shared/schemas/compilationError.ts';
import type { PlanArchetype } from '#shared/schemas/planVocabulary.ts';
import { CONSEQUENCE_BY_CODE, POLICY_SEVERITIES, SEVERITY_BY_CODE } from './rules/errorRules.ts';

type Locator = 'stepId' | 'policyReason' | 'field' | 'toolName' | 'fromStepId';

/**
 * A policy violation is as grave as its reason says; without a reason it falls back to the
 * severity of its code, like any other error.
 */
export function severityForError({
  code,
  policyReason,
}: Pick<CompilationError, 'code' | 'policyReason'>): CompilationErrorSeverity {
  return code === 'side_effect_policy_violation' && policyReason
    ? POLICY_SEVERITIES[policyReason]
    : SEVERITY_BY_CODE[code];
}

/** Acknowledgements are stored under the id, so neither its recipe nor a message may change lightly. */
const computeErrorId = (code: string, message: string, stepId = '', policyReason = ''): string =>
  createHash('sha1').update([code, stepId, message, policyReason].join('|')).digest('hex');

export function makeError(
  code: CompilationErrorCode,
  message: string,
  { stepId, policyReason, field, toolName, fromStepId }: Pick<CompilationError, Locator> = {},
): CompilationError {
  // `field`, `toolName` and `fromStepId` do not enter the id. Errors that differ in nothing else
  // share one, so the message has to tell them apart.
  const severity = severityForError({ code, policyReason });
  return {
    code,
    message,
    severity,
    predictedConsequence: CONSEQUENCE_BY_CODE[code],
    overridable: severity === 'likely_fail',
    ...(stepId !== undefined && { stepId }),
    ...(policyReason && { policyReason }),
    ...(field !== undefined && { field }),
    ...(toolName !== undefined && { toolName }),
    ...(fromStepId !== undefined && { fromStepId }),
    errorId: computeErrorId(code, message, stepId, policyReason),
  };
}

/** The archetypes that have a binder. */
export const SUPPORTED_ARCHETYPES = [
  'record_pipeline',
  'fanout_aggregate',
  'monitoring_watcher',
  'single_call_delivery',
  'document_update',
  'human_approval',
  'evidence_document',
] as const satisfies readonly PlanArchetype[];

export function makeFallbackError(archetype: PlanArchetype): CompilationError {
  // The id is built from the archetype instead of being hashed, so rewording this message leaves
  // it unchanged.
  return {
    code: 'compile_llm_failed',
    message: `Archetype "${archetype}" is not yet supported by semantic compiler v1. Supported: ${SUPPORTED_ARCHETYPES.join(', ')}.`,
    severity: 'hard',
    predictedConsequence: 'Cannot compile — unsupported archetype.',
    overridable: false,
    forceEscalated: false,
    errorId: `unsupported:${archetype}`,
  };
}

export type CompileVerdict = 'blocked' | 'needs_override' | 'with_warnings' | 'clean';

/** By the gravest error, as it stands after any demotion. */
export function deriveCompileVerdict(errors: readonly Pick<CompilationError, 'severity'>[]): CompileVerdict {
  // An empty list falls through to 'clean'. One advisory and one likely_fail give
  // 'needs_override', since the graver severity is tested first.
  const severities = new Set(errors.map(({ severity }) => severity));
  if (severities.has('hard')) return 'blocked';
  if (severities.has('likely_fail')) return 'needs_override';
  return severities.has('advisory') ? 'with_warnings' : 'clean';
}
