import { isRecord } from '#shared/isRecord.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { PlaybookStep } from '#shared/schemas/playbookStep.ts';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import { normalizeCriterion } from '#shared/schemas/successCriterion.ts';
import { bareToolName } from '#shared/toolNames.ts';

const MAX_TITLE_CHARS = 60;
const MAX_VALUE_CHARS = 120;
const DESTINATIONS = { workspace: 'Documents', slack: 'Slack', email: 'Email', next_step: 'Next step' };

/** A step of a compiled plan or of a playbook, as it is drawn. */
export interface PlanStepView {
  id: string;
  /** From 1. */
  ordinal: number;
  title: string;
  description?: string;
  descriptionIsGoal: boolean;
  toolName?: string;
  /** It names no tool of its own, and ends by saving something. */
  saves?: boolean;
  actionType?: string;
  riskLevel?: string;
  approvalRequired: boolean;
  /** Does this step in place of the playbook's own agent. */
  agentOverride?: { name: string };
  staticInputs: { key: string; value: string }[];
  /** The ordinal is 0 for a step that is not in the plan. */
  inputsFrom: { ordinal: number; field: string }[];
  output?: { key?: string; destination?: string; format?: string };
  successCriteria: { label: string; blocking: boolean }[];
}

export function fromPhysical(steps: readonly Partial<PhysicalStep>[]): PlanStepView[] {
  const ordinals = new Map(steps.map(({ id }, index) => [id ?? String(index), index + 1]));
  return steps.map((step, index) => {
    const goal = step.goal ?? '';
    const concise = step.title || summaryOf(goal);
    return {
      id: step.id ?? `step-${index}`,
      ordinal: index + 1,
      title: concise || goal || `Step ${index + 1}`,
      description: (concise ? goal : step.rationale || step.judgmentScope) || undefined,
      descriptionIsGoal: Boolean(concise && goal),
      toolName: step.toolName || undefined,
      saves: !step.toolName && step.allowedTools?.includes('output'),
      actionType: step.actionType,
      riskLevel: step.riskLevel,
      approvalRequired: Boolean(step.approvalRequired),
      staticInputs: Object.entries(isRecord(step.staticInputs) ? step.staticInputs : {}).map(
        ([key, value]) => ({
          key,
          value: cut(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''), MAX_VALUE_CHARS),
        }),
      ),
      inputsFrom: (step.inputSources ?? []).map(({ fromStepId, fromField }) => ({
        ordinal: ordinals.get(fromStepId) ?? 0,
        field: fromField,
      })),
      output: step.outputKey ? { key: step.outputKey } : undefined,
      // A bare pattern says nothing to the owner.
      successCriteria: (step.successCriteria ?? [])
        .map(normalizeCriterion)
        .map(({ label, pattern, blocking }) => ({
          label: label ?? (pattern.startsWith('/') ? '' : pattern),
          blocking,
        }))
        .filter(({ label }) => label !== ''),
    };
  });
}

/** Nothing for a goal that is short enough to be the heading itself. */
function summaryOf(goal: string): string {
  if (goal.length <= MAX_TITLE_CHARS) return '';
  const [firstClause = goal] = goal.split(/[.:;]\s|\n/);
  return cut(firstClause, MAX_TITLE_CHARS);
}

const cut = (text: string, chars: number): string =>
  text.length > chars ? `${text.slice(0, chars).replace(/\s+\S*$/, '')}…` : text;

export function fromPlaybookSteps(
  steps: readonly Partial<PlaybookStep>[],
  agentsMap: ReadonlyMap<string, { name: string }>,
  defaultAgentId?: string | null,
): PlanStepView[] {
  return steps.map((step, index) => {
    const { agentId, approvalMode = 'auto', deliveryDestination: to, outputFormat: format } = step;
    return {
      id: step.id ?? `step-${index}`,
      ordinal: index + 1,
      title: step.name || step.goal || `Step ${index + 1}`,
      description: step.description || step.instructions || undefined,
      descriptionIsGoal: false,
      toolName: step.tool ?? undefined,
      actionType: step.actionType ?? step.type,
      approvalRequired: approvalMode !== 'auto' || step.autoApprove === false,
      agentOverride: agentId && agentId !== defaultAgentId ? agentsMap.get(agentId) : undefined,
      staticInputs: [],
      inputsFrom: [],
      output:
        (to && to !== 'next_step') || format ? { destination: to && DESTINATIONS[to], format } : undefined,
      successCriteria: (step.acceptanceCriteria ?? []).map((label) => ({ label, blocking: false })),
    };
  });
}

export type StepProgress = 'done' | 'active' | 'pending';
type WithTool = Pick<PlanStepView, 'toolName' | 'saves'>;

/** The last step whose tool was called after those of the steps before it; -1 when there is none. */
function findFrontier(calledToolNames: readonly string[], steps: readonly WithTool[]): number {
  let [position, frontier] = [0, -1];
  for (const [index, { saves, toolName = saves ? 'output' : undefined }] of steps.entries()) {
    // A plan may name a connection's tool without the connection.
    const found = calledToolNames.findIndex(
      (called, at) => at >= position && (called === toolName || bareToolName(called) === toolName),
    );
    if (found !== -1) [position, frontier] = [found + 1, index];
  }
  return frontier;
}

const DONE: ReadonlySet<string> = new Set(['completed', 'skipped', 'repaired']);

/** How far a run has come that carries out its plan's steps one by one; nothing for any other run. */
export function recordedProgress(
  planSteps: readonly { id: string }[],
  runSteps: RunState['steps'],
): StepProgress[] | undefined {
  const statuses = new Map(runSteps.map(({ planStepId, status }) => [planStepId, status]));
  if (!planSteps.every(({ id }) => statuses.has(id))) return undefined;
  return planSteps.map(({ id }) => {
    const status = statuses.get(id) ?? 'pending';
    if (DONE.has(status)) return 'done';
    return status === 'running' || status === 'awaiting_approval' ? 'active' : 'pending';
  });
}

/** What the agent weighs or writes in its own answer, and what Tavrin notes once the result is there. */
const leavesNoCall = ({ toolName, saves }: WithTool): boolean =>
  !saves && (!toolName || toolName === 'llm_judgment' || toolName === 'mark_seen');

/** How far a run has come in its plan, as far as its calls tell. */
export function correlateToolCallsToPlan(run: {
  calledToolNames: readonly string[];
  steps: readonly WithTool[];
  runTerminal: boolean;
  /** It has reached all that it owed. */
  isCompleted?: boolean;
}): { statusByIndex: StepProgress[]; frontierIndex: number } {
  const called = findFrontier(run.calledToolNames, run.steps);
  const next = run.steps.findIndex((step, index) => index > called && !leavesNoCall(step));
  const frontierIndex = run.isCompleted ? (next === -1 ? run.steps.length : next) - 1 : called;
  const statusByIndex = run.steps.map((_step, index): StepProgress => {
    if (index > frontierIndex) return 'pending';
    return index < frontierIndex || run.runTerminal ? 'done' : 'active';
  });
  return { statusByIndex, frontierIndex };
}
