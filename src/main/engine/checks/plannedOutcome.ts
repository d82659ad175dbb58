import { eq } from 'drizzle-orm';
import { getDb, todos } from '#main/db/index.ts';
import { hasFoundNothing } from '#main/feed/index.ts';
import {
  assessWorkflowOutcomeEvidence,
  missingInWords,
  plannedRecipients,
  readObservedPlan,
  type ObservedPlan,
  type OutcomeEvidenceAssessment,
  type ProvenStep,
  type RequirementKind,
} from '#main/oversight/index.ts';
import { isArtifactStep, isTodoStep } from '#main/plans/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import { listCommittedSends } from '../outward/sendRecords.ts';
import { keepsDocuments } from '#main/tools/index.ts';
import { documentsOf } from '../results/documentsOf.ts';
import type { RunRow } from '../runs.ts';

type Step = ObservedPlan['steps'][number];

const writesDocument = (step: Step): boolean =>
  !isTodoStep(step) && (isArtifactStep(step) || Boolean(step.allowedTools?.includes('output')));

/** A list that came back empty, whatever it is called. */
function isEmptyList(output: unknown): boolean {
  const lists = (isRecord(output) ? Object.values(output) : [output]).filter(Array.isArray);
  return lists.length > 0 && lists.every((list) => list.length === 0);
}

/** Whether the run has ended where its plan lets it: an earlier run has handled all, or there was nothing to find. */
function foundNothingNew(steps: readonly Step[], events: readonly AgentEvent[]): boolean {
  const ending = new Set(
    steps.flatMap(({ toolName = '', onEmpty }) =>
      toolName === 'filter_unseen' || onEmpty === 'skip_downstream' ? bareToolName(toolName) : [],
    ),
  );
  const last = new Map(
    events
      .filter((event): event is AgentEventOf<'tool_result'> => event.type === 'tool_result')
      .filter(({ tool, outcome }) => outcome === 'ok' && ending.has(bareToolName(tool)))
      .map(({ tool, output }) => [tool, output]),
  );
  return last.values().some(isEmptyList);
}

const hasTodos = (runId: string): boolean =>
  getDb().select({ id: todos.id }).from(todos).where(eq(todos.createdByRunId, runId)).get() !== undefined;

/** What earlier attempts of the run have left: they are not in its trace, and its agent is told not to repeat them. */
function leftByEarlierAttempts({ workspaceId, id }: RunRow) {
  return (kind: RequirementKind, step: ProvenStep): boolean => {
    if (kind === 'output') return isTodoStep(step) ? hasTodos(id) : documentsOf(id).length > 0;
    const tool = bareToolName(step.toolName ?? '');
    const people = plannedRecipients(step);
    return (
      kind === 'delivery' &&
      listCommittedSends(workspaceId, id).some(
        (send) =>
          bareToolName(send.tool) === tool &&
          people.every((person) => `${send.addressee} ${send.call}`.toLowerCase().includes(person)),
      )
    );
  };
}

/** Whether there is at the end of a run what its plan is for. `missing` says it to the owner. */
export function plannedOutcome(
  run: RunRow,
  { planData, outputDestination }: PreparedPlaybook,
  traceEvents: readonly AgentEvent[],
  answer: string,
): { assessment: OutcomeEvidenceAssessment; missing: string[] } {
  const { steps, outcomeEvidence } = readObservedPlan(planData);
  const isKept = keepsDocuments(run, { outputDestination });
  // A text that no document keeps is the answer itself.
  const isText = (id: string) => !isKept && steps.some((step) => step.id === id && writesDocument(step));
  const { requiredOutputStepIds: outputs = [], ...others } = outcomeEvidence ?? {};
  const owed = { ...others, requiredOutputStepIds: outputs.filter((id) => !isText(id)) };
  const owesOnlyTexts = outputs.some(isText) && Object.values(owed).every((ids) => ids.length === 0);
  const contract = outcomeEvidence && !owesOnlyTexts ? owed : undefined;
  const foundNothing = hasFoundNothing(run.id, answer) || foundNothingNew(steps, traceEvents);
  const assessment = assessWorkflowOutcomeEvidence({
    contract,
    steps,
    traceEvents,
    foundNothing,
    wasDoneBefore: leftByEarlierAttempts(run),
  });
  return { assessment, missing: missingInWords(assessment, steps) };
}
