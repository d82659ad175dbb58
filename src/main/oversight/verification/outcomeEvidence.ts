import { DELIVERY_RECEIPT_KEYS, DURABLE_OUTPUT_KEYS } from '#main/plans/index.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { shapeBeforeCut } from '../observation/runCalls.ts';
import type { CorrelatableStep } from '../observation/RunCorrelator.ts';
import type { ObservedPlan } from '../observedPlan.ts';

type ToolResult = AgentEventOf<'tool_result'>;
type RequirementKind = 'retrieval' | 'output' | 'delivery';

interface OutcomeRequirement {
  kind: RequirementKind;
  stepId: string;
  label: string;
  matched: boolean;
}

interface OutcomeEvidenceAssessment {
  status: 'not_required' | 'passed' | 'failed';
  requirements: OutcomeRequirement[];
}

/**
 * Our own mail tools answer with a sentence, and succeed only once the service has taken the message. To miss that
 * would send the agent back to deliver it again.
 */
const SUCCESS_IS_RECEIPT: ReadonlySet<string> = new Set(['gmail_send', 'outlook_send_message']);

const IS_EVIDENCE: Record<RequirementKind, (result: ToolResult) => boolean> = {
  retrieval: () => true,
  output: (result) => namesOneOf(result, DURABLE_OUTPUT_KEYS),
  delivery: (result) =>
    SUCCESS_IS_RECEIPT.has(bareToolName(result.tool)) || namesOneOf(result, DELIVERY_RECEIPT_KEYS),
};

const LABELS: Record<RequirementKind, string> = {
  retrieval: 'Required retrieval evidence missing for step ',
  output: 'Required saved output evidence missing for step ',
  delivery: 'Required delivery receipt missing for step ',
};

const requirementLabel = (kind: RequirementKind, stepId: string): string => LABELS[kind] + stepId;

/** Whether the trace shows what the plan demands of its steps: something retrieved, saved, delivered. */
export function assessWorkflowOutcomeEvidence({
  contract,
  steps,
  traceEvents,
}: {
  contract?: ObservedPlan['outcomeEvidence'];
  steps: readonly CorrelatableStep[];
  traceEvents: readonly AgentEvent[];
}): OutcomeEvidenceAssessment {
  if (!contract) return { status: 'not_required', requirements: [] };
  const requirementsFor = (kind: RequirementKind, stepIds: readonly string[] = []) =>
    Array.from(new Set(stepIds), (stepId) => {
      const step = steps.find(({ id }) => id === stepId);
      const results = step ? successfulResultsForStep(step, traceEvents) : [];
      return {
        kind,
        stepId,
        label: requirementLabel(kind, stepId),
        matched: results.some(IS_EVIDENCE[kind]),
      };
    });
  const requirements = [
    ...requirementsFor('retrieval', contract.requiredRetrievalStepIds),
    ...requirementsFor('output', contract.requiredOutputStepIds),
    ...requirementsFor('delivery', contract.requiredDeliveryStepIds),
  ];
  const isMet = requirements.length > 0 && requirements.every(({ matched }) => matched);
  return { status: isMet ? 'passed' : 'failed', requirements };
}

/** A step that names a connection gets the results of that one only; a step that names none, those of any. */
function successfulResultsForStep(step: CorrelatableStep, events: readonly AgentEvent[]): ToolResult[] {
  const declared = new Set([step.toolName, ...(step.allowedTools ?? [])]);
  return events.filter(
    (event): event is ToolResult =>
      event.type === 'tool_result' &&
      event.outcome === 'ok' &&
      (declared.has(event.tool) || declared.has(bareToolName(event.tool))),
  );
}

/** Of a long result the trace keeps only the names and types of its fields. */
function namesOneOf(result: ToolResult, keys: ReadonlySet<string>): boolean {
  const fieldTypes = Object.entries(shapeBeforeCut(result)?.fieldTypes ?? {});
  return (
    hasNamedReference(result.output, keys) ||
    fieldTypes.some(([name, type]) => type === 'string' && keys.has(name.toLowerCase()))
  );
}

/** Whether a text that is not blank stands under one of the names, at any depth. */
function hasNamedReference(value: unknown, keys: ReadonlySet<string>): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return Object.entries(value).some(([name, inner]: [string, unknown]) =>
    typeof inner === 'string'
      ? keys.has(name.toLowerCase()) && inner.trim() !== ''
      : hasNamedReference(inner, keys),
  );
}

/** Missing evidence fails any verdict; evidence that is there only lifts one that had nothing to go by. */
export function mergeOutcomeEvidenceVerdict(
  verdict: VerifierVerdict,
  { status, requirements }: OutcomeEvidenceAssessment,
): VerifierVerdict {
  if (status === 'passed' && verdict.status === 'unverified') {
    const notes = [...verdict.notes, 'Required workflow outcome evidence was observed.'];
    return { ...verdict, status: 'passed', notes };
  }
  if (status !== 'failed') return verdict;
  const unmet = requirements.filter(({ matched }) => !matched);
  const added = unmet.map(({ kind, stepId, label }) => ({
    pattern: `outcome-evidence:${kind}:${stepId}`,
    label,
    blocking: true,
    matched: false,
  }));
  return {
    status: 'failed',
    notes: [...verdict.notes, ...unmet.map(({ label }) => label)],
    criteria: [...verdict.criteria, ...added],
  };
}
