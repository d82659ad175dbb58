/*
 * Keeps the statuses of a plan's steps in memory. createCompiledPlanTracker makes its own records
 * from the compiled steps, each pending at first, and the methods it returns share them: setStatus
 * and restoreStatuses write through one checking helper, the others read. Nothing is stored here,
 * so a caller that wants to keep the progress takes a snapshot.
 */
import type { CompiledTurnStep } from '#main/contracts/agents.ts';
import { bareToolName } from '#shared/toolNames.ts';

const STATUSES = ['pending', 'done', 'skip'] as const;
export type PlanStepStatus = (typeof STATUSES)[number];

export interface TrackedStep {
  stepId: string;
  /** From 0, in the order of the plan. */
  index: number;
  displayLabel: string;
  status: PlanStepStatus;
  toolName?: string;
  outputKey?: string;
}

/** The progress of a turn on the steps of its compiled plan. */
export interface CompiledPlanTracker {
  readonly seeded: true;
  readonly steps: readonly Readonly<TrackedStep>[];
  displayLabels(): string[];
  /** Numbered from 1, as people count. */
  statusLines(): string[];
  /** False, and nothing changes, for a step or a status that does not exist. */
  setStatus(index: number, status: string): boolean;
  restoreStatuses(statuses: readonly { stepId: string; status?: string }[]): void;
  snapshot(): Pick<TrackedStep, 'stepId' | 'index' | 'displayLabel' | 'status'>[];
}

/**
 * A blank title falls through to the tool: 'mcp_c1_send_mail' becomes 'send mail'. Without a tool
 * the id is shown.
 */
export const displayLabelForStep = ({ id, title, toolName }: CompiledTurnStep): string =>
  title.trim() || (toolName && bareToolName(toolName).replaceAll('_', ' ')) || id;

const isStatus = (status: string): status is PlanStepStatus =>
  (STATUSES as readonly string[]).includes(status);

export function createCompiledPlanTracker(
  compiledSteps: readonly CompiledTurnStep[],
): CompiledPlanTracker | undefined {
  if (compiledSteps.length === 0) return undefined;
  const steps = compiledSteps.map((step, index): TrackedStep => {
    const { id: stepId, toolName, outputKey } = step;
    // Leaves out a key whose value is missing or empty, instead of setting it to undefined.
    const tool = { ...(toolName && { toolName }), ...(outputKey && { outputKey }) };
    return { stepId, index, displayLabel: displayLabelForStep(step), status: 'pending', ...tool };
  });
  // An index of -1, 1.5 or past the end reads undefined from the array, so one check refuses them
  // all.
  const setStatus = (step: TrackedStep | undefined, status: string): boolean => {
    if (!step || !isStatus(status)) return false;
    step.status = status;
    return true;
  };
  return {
    seeded: true,
    steps,
    displayLabels: () => steps.map(({ displayLabel }) => displayLabel),
    statusLines: () =>
      steps.map(({ status, displayLabel }, index) => `${index + 1}. [${status}] ${displayLabel}`),
    setStatus: (index, status) => setStatus(steps[index], status),
    restoreStatuses(statuses) {
      for (const { stepId, status } of statuses) {
        // An entry without a status leaves its step alone, and an id that is not in the plan is
        // ignored.
        if (status)
          setStatus(
            steps.find((step) => step.stepId === stepId),
            status,
          );
      }
    },
    // Fresh objects, so a later status does not alter a snapshot already taken.
    snapshot: () =>
      steps.map(({ stepId, index, displayLabel, status }) => ({ stepId, index, displayLabel, status })),
  };
}
