import {
  DELIVERY_RECEIPT_KEYS,
  DURABLE_OUTPUT_KEYS,
  isRecipientField,
  isTodoStep,
} from '#main/plans/index.ts';
import { parseAddressList } from '#shared/emailAddresses.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import { shapeBeforeCut } from '../observation/runCalls.ts';
import type { ObservedPlan, ObservedStep } from '../observedPlan.ts';

type ToolResult = AgentEventOf<'tool_result'>;
export type RequirementKind = 'retrieval' | 'output' | 'delivery';
export type ProvenStep = Partial<ObservedStep> & Pick<ObservedStep, 'id'>;

interface OutcomeRequirement {
  kind: RequirementKind;
  stepId: string;
  label: string;
  matched: boolean;
  /** It is not there, and need not be. */
  waived: boolean;
}

export interface OutcomeEvidenceAssessment {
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

/**
 * Whether the trace shows what the plan demands of its steps: something retrieved, saved, delivered. A run that
 * `foundNothing` owes no document and no message, and what waits for the owner or was declined is not missing.
 */
export function assessWorkflowOutcomeEvidence({
  contract,
  steps,
  traceEvents,
  foundNothing = false,
  wasDoneBefore = () => false,
}: {
  contract?: ObservedPlan['outcomeEvidence'];
  steps: readonly ProvenStep[];
  traceEvents: readonly AgentEvent[];
  foundNothing?: boolean;
  /** By an earlier attempt, whose trace is gone. */
  wasDoneBefore?: (kind: RequirementKind, step: ProvenStep) => boolean;
}): OutcomeEvidenceAssessment {
  if (!contract) return { status: 'not_required', requirements: [] };
  // A rehearsal only pretends to send and to save.
  const pretended = new Set(
    traceEvents.flatMap((event) => (event.type === 'tool_rehearsal_mock' ? (event.id ?? []) : [])),
  );
  const requirementsFor = (kind: RequirementKind, stepIds: readonly string[] = []) =>
    Array.from(new Set(stepIds), (stepId): OutcomeRequirement => {
      const step = steps.find(({ id }) => id === stepId);
      const results = step ? resultsForStep(step, kind, traceEvents) : [];
      const proofs = results.filter(
        (result) => result.outcome === 'ok' && (pretended.has(result.id) || IS_EVIDENCE[kind](result)),
      );
      return {
        kind,
        stepId,
        label: requirementLabel(kind, stepId),
        matched:
          step !== undefined &&
          ((proofs.length > 0 && reachAll(step, proofs, traceEvents)) || wasDoneBefore(kind, step)),
        waived: kind !== 'retrieval' && (foundNothing || results.some(isLeftToOwner)),
      };
    });
  const retrievals = requirementsFor('retrieval', contract.requiredRetrievalStepIds);
  // Whoever has looked and found nothing need not look anywhere else.
  const hasLooked = foundNothing && retrievals.some(({ matched }) => matched);
  const requirements = [
    ...retrievals.map((retrieval) => ({ ...retrieval, waived: hasLooked })),
    ...requirementsFor('output', contract.requiredOutputStepIds),
    ...requirementsFor('delivery', contract.requiredDeliveryStepIds),
  ];
  if (requirements.length === 0 || requirements.some(isUnmet)) return { status: 'failed', requirements };
  return { status: requirements.every(({ matched }) => matched) ? 'passed' : 'not_required', requirements };
}

const isUnmet = ({ matched, waived }: OutcomeRequirement): boolean => !matched && !waived;

const isLeftToOwner = ({ declined, output }: ToolResult): boolean =>
  declined === true || (isRecord(output) && output.heldBack === true);

const isTodo = ({ output }: ToolResult): boolean => isRecord(output) && output.entityType === 'todo';

/** A step that names a connection gets the results of that one only; a step that names none, those of any. */
function resultsForStep(
  step: ProvenStep,
  kind: RequirementKind,
  events: readonly AgentEvent[],
): ToolResult[] {
  const { toolName, allowedTools = [] } = step;
  const named = [toolName, ...allowedTools];
  // The others of a step that writes only find something out for it.
  const declared = new Set(kind === 'output' && named.includes('output') ? ['output'] : named);
  // What a search has found can also be read with another tool of the same account.
  const account = kind === 'retrieval' ? connectionIdOfTool(toolName ?? '') : undefined;
  return events.filter(
    (event): event is ToolResult =>
      event.type === 'tool_result' &&
      (kind !== 'output' || isTodo(event) === isTodoStep(step)) &&
      (declared.has(event.tool) ||
        declared.has(bareToolName(event.tool)) ||
        (account !== undefined && connectionIdOfTool(event.tool) === account)),
  );
}

/** Those whom the plan names, as addresses. */
export const plannedRecipients = ({ staticInputs = {} }: Pick<ProvenStep, 'staticInputs'>): string[] =>
  Object.entries(staticInputs).flatMap(([name, value]) =>
    isRecipientField(name) && typeof value === 'string'
      ? (parseAddressList(value) ?? []).map(({ address }) => address.toLowerCase())
      : [],
  );

/** Whether everybody whom the step names got something. Whom the owner has chosen instead counts as well. */
function reachAll(step: ProvenStep, proofs: readonly ToolResult[], events: readonly AgentEvent[]): boolean {
  const ids = new Set(proofs.map(({ id }) => id));
  const calls = events.filter((event) => event.type === 'tool_call' && ids.has(event.id));
  if (calls.length === 0 || calls.some((call) => 'changes' in call && call.changes)) return true;
  const told = JSON.stringify(calls).toLowerCase();
  return plannedRecipients(step).every((address) => told.includes(address));
}

/** What is missing, in words for the owner. */
export const missingInWords = (
  { requirements }: OutcomeEvidenceAssessment,
  steps: readonly ProvenStep[],
): string[] =>
  requirements.filter(isUnmet).map(({ kind, stepId }) => {
    const step = steps.find(({ id }) => id === stepId);
    const what = step?.title || step?.goal || stepId;
    const people = step ? plannedRecipients(step).join(', ') : '';
    switch (kind) {
      case 'retrieval':
        return `“${what}” was not done: nothing was read there.`;
      case 'output':
        return `“${what}” was not done: nothing was saved.`;
      case 'delivery':
        return people
          ? `The message to ${people} was not sent.`
          : `“${what}” was not done: nothing was sent.`;
    }
  });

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
  const unmet = requirements.filter(isUnmet);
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
